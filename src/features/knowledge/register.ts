// What pages ask of the knowledge.

import { open, stat } from 'node:fs/promises';
import { CodedError } from '../../base/codedError.ts';
import { pickFiles } from '../../base/dialogs/dialogParent.ts';
import { decodeTextBytes } from '../../base/documents/textDecoding.ts';
import { localMediaAddress } from '../../base/localMedia.ts';
import { list, number, present, text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import { oneOf } from '../../bridge/payloadChecks.ts';
import type { Sent } from '../../bridge/requests/index.ts';
import type { FactInput, KnowledgePreview } from '../../bridge/requests/knowledge.ts';
import type { System, Window } from '../../host/index.ts';
import { embedderSpecFor } from './embedders.ts';
import type { KnowledgeFolder } from './folder.ts';
import { unbuild } from './graphs/builds.ts';
import { deleteFact, saveFact } from './graphs/facts.ts';
import { createGraph, deleteGraph, setCurrentGraph, updateGraph } from './graphs/graphs.ts';
import { importAssets, removeAsset, updateAsset } from './library/assets.ts';
import { importDocs, removeDoc, renameDoc } from './library/documents.ts';
import { IMAGE_EXTS, isImage } from './library/files.ts';
import type { AssetRecord, DocumentRecord } from './library/library.ts';
import { removeLink, saveLink } from './library/links.ts';
import { modesFor } from './library/root.ts';
import { suggestForLabels } from './search/suggestions.ts';
import type { KnowledgeService } from './service.ts';
import { assetRow, factRow, graphDetail, graphRow, insertable, isUnread } from './views.ts';

export interface KnowledgeCommandNeeds {
  readonly service: KnowledgeService;
  readonly system: Pick<System, 'revealPath'>;
}

const done = { ok: true } as const;
/**
 * Used by the search alone, when the page names no number of hits.
 */
const USUAL_HITS = 10;
/**
 * The infinite fallback stands for no limit, and the floor of 1 lifts a zero or negative number:
 * -5 gives 1.
 */
const atMost = (wanted: unknown): number => Math.max(1, number(wanted, Number.POSITIVE_INFINITY));

/**
 * Payloads come from pages and are taken as unknown values, so each handler turns fields into
 * text, numbers or exact booleans before use. Handlers that write into the folder run inside
 * `changing`; those that only read open the folder themselves and tell no window.
 */
export function registerKnowledgeBaseHandlers({ handle }: Registrar, { service, system }: KnowledgeCommandNeeds): void {
  const { store, builder } = service;
  // An empty or missing id becomes undefined, which `folder.graph` takes as the current graph.
  // Handlers that need the graph twice keep the id from here, so both steps mean the same graph.
  const graphIn = (folder: KnowledgeFolder, sent: { readonly graphId?: unknown }) =>
    folder.graph(text(sent.graphId) || undefined);

  /** Every window hears of a change that is on disk. */
  async function changing<Answer>(work: (folder: KnowledgeFolder) => Answer | Promise<Answer>): Promise<Answer> {
    const folder = await service.open();
    // The answer is built before the save is awaited, so it shows the folder as the work left it.
    // When the work or the save fails, the error goes to the page and `tellChange` isn't reached.
    const answer = await work(folder);
    await folder.saved();
    service.tellChange();
    return answer;
  }
  // Also the check for unknown ids: a handler that ends with this row fails with NO_DOC instead of
  // answering with nothing.
  const documentIn = (folder: KnowledgeFolder, docId: string, graphId?: string) => {
    const row = service.documentRow(folder, docId, graphId);
    if (!row) throw new CodedError('NO_DOC', t('文档不存在'));
    return row;
  };

  handle('KNOWLEDGE_OVERVIEW', ({ refresh, find, most }) =>
    service.overview({ refresh: refresh === true, find: text(find), most: atMost(most) }),
  );
  handle('KNOWLEDGE_GRAPH_DETAIL', async (sent) => {
    const folder = await service.open();
    return graphDetail(folder, graphIn(folder, sent), atMost(sent.most));
  });
  handle('KNOWLEDGE_SETTINGS_SET', ({ autoReference, defaultEmbedder }) => {
    // A field that wasn't sent, or has the wrong type, spreads as false or an empty string and
    // adds no key, so the patch holds only what the page gave. The embedder is stored by the id of
    // its resolved spec, not by the text that was sent.
    const settings = store.updateSettings({
      ...(typeof autoReference === 'boolean' && { autoReference }),
      ...(text(defaultEmbedder) && { defaultEmbedder: embedderSpecFor(text(defaultEmbedder)).id }),
    });
    service.tellChange();
    return settings;
  });

  handle('KNOWLEDGE_PICK_ROOT', async (_, parent) => {
    // Taken before the dialog opens, since account or folder may change while it stands open. A
    // canceled dialog returns before the check, so it never ends in an error.
    const assertSame = store.captureTarget();
    const [target] = await pickFiles({ kind: 'folder', title: t('选择知识库文件夹'), parent });
    if (!target) return { ok: false, canceled: true };
    assertSame();
    return { ok: true, target, modes: modesFor(target) };
  });
  handle('KNOWLEDGE_SET_ROOT', async ({ target, mode }) => {
    await service.setRoot(text(target), oneOf(['move', 'open', 'fresh'], mode));
    return service.overview();
  });

  handle('KNOWLEDGE_DOC_IMPORT', async ({ paths }, parent) => {
    // The files are chosen outside of `changing`, so the folder is opened only once the dialog has
    // closed.
    const chosen = await chosenFiles(service, paths, parent, t('选择要放进知识库的文件'));
    return changing(async (folder) => {
      const { imported, asAssets, ...rest } = await importDocs(folder, chosen);
      // Rows are looked up after the import has finished; pictures among the files come back
      // apart, as assets, and the remaining fields of the result pass through as they are.
      const documents = imported.map(({ id }) => documentIn(folder, id));
      return { ...rest, imported: documents, asAssets: asAssets.map((asset) => assetRow(folder, asset)) };
    });
  });
  handle('KNOWLEDGE_DOC_RENAME', ({ docId, name }) =>
    changing(async (folder) => {
      // A blank name renames nothing and answers with the row as it stands; an unknown id still
      // fails below.
      if (text(name).trim()) await renameDoc(folder, text(docId), text(name));
      return documentIn(folder, text(docId));
    }),
  );
  handle('KNOWLEDGE_DOC_REMOVE', ({ docId }) =>
    changing(async (folder) => {
      // Builds are cancelled by graph and document, so one document takes a call for each graph,
      // before `removeDoc` begins.
      for (const { id } of folder.lib().graphs) builder.cancel(id, text(docId));
      await removeDoc(folder, text(docId));
      return done;
    }),
  );
  handle('KNOWLEDGE_ASSET_IMPORT', async ({ paths }, parent) => {
    const chosen = await chosenFiles(service, paths, parent, t('选择图片'), true);
    return changing(async (folder) => {
      const { imported, failed } = await importAssets(folder, chosen);
      return { imported: imported.map((asset) => assetRow(folder, asset)), failed };
    });
  });
  handle('KNOWLEDGE_ASSET_UPDATE', ({ assetId, name, tags, isDefaultLogo }) =>
    changing((folder) => {
      // Undefined marks what wasn't sent, while an empty list or false is a value of its own.
      // Empty tags drop out: ['logo', ''] becomes ['logo'].
      const patch = {
        name: text(name),
        tags: Array.isArray(tags) ? tags.map((tag) => text(tag)).filter(Boolean) : undefined,
        isDefaultLogo: typeof isDefaultLogo === 'boolean' ? isDefaultLogo : undefined,
      };
      return assetRow(folder, updateAsset(folder, text(assetId), patch));
    }),
  );
  handle('KNOWLEDGE_ASSET_REMOVE', ({ assetId }) =>
    changing(async (folder) => {
      await removeAsset(folder, text(assetId));
      return done;
    }),
  );
  handle('KNOWLEDGE_LINK_SAVE', ({ from, to, label }) =>
    changing((folder) => {
      saveLink(folder, text(from), text(to), text(label));
      // The whole list, also when the relation was there already and `saveLink` added nothing.
      return folder.lib().links;
    }),
  );
  handle('KNOWLEDGE_LINK_REMOVE', ({ id }) =>
    changing((folder) => {
      removeLink(folder, text(id));
      return folder.lib().links;
    }),
  );
  handle('KNOWLEDGE_REVEAL', async (item) => {
    // `fileOf` has already failed with its own code if the record or its file is missing, so
    // NOT_OPENED is left for a file that exists but can't be revealed.
    const { path } = await fileOf(await service.open(), item);
    if (await system.revealPath(path)) return done;
    throw new CodedError('NOT_OPENED', t('打不开文件所在的文件夹'));
  });
  handle('KNOWLEDGE_PREVIEW', async (item) => previewOf(await service.open(), item));

  handle('KNOWLEDGE_BUILD', async (sent) => {
    const folder = await service.open();
    const { id: graphId } = graphIn(folder, sent);
    const viewed = service.viewed(folder);
    // A function, so that documents are compared with their builds only if the page names none. An
    // empty `docIds` is still a list: it queues nothing and doesn't fall back to the unread ones.
    const unread = () => folder.docs().filter((doc) => isUnread(viewed, graphId, doc));
    const docIds = Array.isArray(sent.docIds) ? sent.docIds.map((id) => text(id)) : unread().map(({ id }) => id);
    return { queued: builder.enqueue(folder, graphId, docIds, sent.force === true) };
  });
  handle('KNOWLEDGE_BUILD_CANCEL', (sent) => {
    // Without a document everything stops, in whichever graph; a `graphId` sent along isn't looked
    // at. The answer doesn't wait for `cancelAll` to finish.
    if (!text(sent.docId)) void builder.cancelAll();
    else builder.cancel(graphIn(store.folder(), sent).id, text(sent.docId));
    return done;
  });
  handle('KNOWLEDGE_UNBUILD', (sent) =>
    changing(async (folder) => {
      const { id } = graphIn(folder, sent);
      // Cancelled before `unbuild` takes the result away; the other order would leave a build
      // running over a document that is being unbuilt.
      builder.cancel(id, text(sent.docId));
      await unbuild(folder, id, text(sent.docId));
      return documentIn(folder, text(sent.docId), id);
    }),
  );

  handle('KNOWLEDGE_SEARCH', async (sent) => {
    const folder = await service.open();
    const most = number(sent.most, USUAL_HITS);
    return service.search.searchGraph(folder, graphIn(folder, sent).id, text(sent.query), most);
  });
  handle('KNOWLEDGE_SUGGEST', async (sent) => {
    const folder = await service.open();
    const labels = list(sent.labels).map((label) => text(label));
    return suggestForLabels(folder, graphIn(folder, sent).id, labels);
  });
  handle('KNOWLEDGE_INSERTABLE', async (sent) => {
    const folder = await service.open();
    return { ...insertable(folder, graphIn(folder, sent)), autoReference: store.settings().autoReference };
  });

  handle('KNOWLEDGE_GRAPH_CREATE', ({ name, embedderId, makeCurrent }) =>
    changing((folder) => {
      // An empty id falls back to the default of the settings, whereas an update of a graph passes
      // undefined instead and never brings in that default.
      const embedder = embedderSpecFor(text(embedderId) || store.settings().defaultEmbedder);
      return graphRow(folder, createGraph(folder, text(name), embedder, makeCurrent === true));
    }),
  );
  handle('KNOWLEDGE_GRAPH_UPDATE', ({ graphId, name, embedderId }) =>
    changing((folder) => {
      const embedder = text(embedderId) ? embedderSpecFor(text(embedderId)) : undefined;
      return graphRow(folder, updateGraph(folder, text(graphId), { name: text(name), embedder }));
    }),
  );
  handle('KNOWLEDGE_GRAPH_DELETE', ({ graphId }) =>
    changing(async (folder) => {
      // The same pairs of graph and document as when a document is removed, walked the other way:
      // one graph, each of its possible documents.
      for (const { id } of folder.docs()) builder.cancel(text(graphId), id);
      await deleteGraph(folder, text(graphId));
      // Asked after the deletion, because the current graph may be another one by now.
      return { currentGraphId: folder.currentGraphId() };
    }),
  );
  handle('KNOWLEDGE_GRAPH_SET_CURRENT', ({ graphId }) =>
    changing((folder) => {
      setCurrentGraph(folder, text(graphId));
      return { currentGraphId: folder.currentGraphId() };
    }),
  );
  handle('KNOWLEDGE_FACT_SAVE', (sent) =>
    changing((folder) => {
      const { id } = graphIn(folder, sent);
      return factRow(folder, id, saveFact(folder, id, factInput(sent)));
    }),
  );
  handle('KNOWLEDGE_FACT_DELETE', (sent) =>
    changing((folder) => {
      deleteFact(folder, graphIn(folder, sent).id, text(sent.factId));
      return done;
    }),
  );
}

/** Those that the page names, else those that the user chooses; while they choose, account and folder may change. */
async function chosenFiles(
  { store }: KnowledgeService,
  paths: unknown,
  parent: Window,
  title: string,
  onlyImages = false,
): Promise<readonly string[]> {
  // A list from the page wins even when it is empty: then nothing is chosen and no dialog opens.
  if (Array.isArray(paths)) return paths.map((path) => text(path)).filter(Boolean);
  const assertSame = store.captureTarget();
  // The filter gets extensions without their dot: '.png' becomes 'png'.
  const extensions = IMAGE_EXTS.map((ext) => ext.slice(1));
  const filters = onlyImages ? { filters: [{ name: t('图片文件'), extensions }] } : {};
  const chosen = await pickFiles({ kind: 'open', many: true, title, parent, ...filters });
  // A canceled dialog gives an empty list, which changes nothing, so a switch of account or folder
  // matters only when there are files.
  if (chosen.length > 0) assertSame();
  return chosen;
}

function factInput({ id, field, label, value, confirmed }: Sent<'KNOWLEDGE_FACT_SAVE'>): FactInput {
  // Unlike `text`, this keeps an empty string apart from a missing field: '' stays '', while a
  // number or nothing becomes undefined.
  const given = (one: unknown) => (typeof one === 'string' ? one : undefined);
  return present({
    ...{ id: given(id), field: given(field), label: given(label), value: given(value) },
    confirmed: typeof confirmed === 'boolean' ? confirmed : undefined,
  }) as FactInput;
}

type SentItem = { readonly docId?: unknown; readonly assetId?: unknown };

async function fileOf(
  folder: KnowledgeFolder,
  sent: SentItem,
): Promise<{ readonly item: DocumentRecord | AssetRecord; readonly path: string; readonly size: number }> {
  // The document is tried first, so an asset id counts only when no document matches.
  const item = folder.doc(text(sent.docId)) ?? folder.asset(text(sent.assetId));
  if (!item) throw new CodedError('NO_ITEM', t('资料不存在'));
  // A record that leads out of the root gives an empty path, on which `stat` fails, so it ends in
  // FILE_GONE just like a deleted file. A folder in the file's place is refused too.
  const path = folder.absPath(item.file) ?? '';
  const file = await stat(path).catch(() => undefined);
  if (!file?.isFile()) throw new CodedError('FILE_GONE', t('文件已不在存储目录里'));
  // The size comes from the disk, not from the record, which may lag behind a change made by hand.
  return { item, path, size: file.size };
}

const TEXT_EXTS = new Set(['.txt', '.md', '.markdown', '.csv', '.json', '.log', '.html', '.htm', '.eml']);
const MOST_SHOWN_BYTES = 1024 * 1024;

/**
 * Pictures go out as an address, short texts as content; anything else, or a text above 1 MiB,
 * gets only id, name and size.
 */
async function previewOf(folder: KnowledgeFolder, sent: SentItem): Promise<KnowledgePreview> {
  const { item, path, size } = await fileOf(folder, sent);
  const preview = { id: item.id, name: item.name, size };
  if (isImage(item.file)) return { ...preview, image: localMediaAddress(path) };
  if (!TEXT_EXTS.has(item.ext) || size > MOST_SHOWN_BYTES) return preview;
  // `await using` closes the file on every way out, also when reading or decoding throws.
  await using file = await open(path);
  // The buffer has a fixed size, so a file that has grown since `stat` still can't bring in more
  // than 1 MiB.
  const { buffer, bytesRead } = await file.read(Buffer.alloc(MOST_SHOWN_BYTES), 0, MOST_SHOWN_BYTES, 0);
  // Only the bytes read are decoded: of a 300-byte file the first 300, without the zeros behind
  // them. A full buffer counts as cut off, since its last character may be incomplete; this
  // includes a file of exactly 1,048,576 bytes.
  return {
    ...preview,
    content: decodeTextBytes(buffer.subarray(0, bytesRead), { truncated: bytesRead === MOST_SHOWN_BYTES }).text,
  };
}
