// Reads one document and puts into a graph what it says.

import type { CallThread } from '../../../base/callThread.ts';
import { CodedError } from '../../../base/codedError.ts';
import type { ExtractedDocument } from '../../../base/documents/extract/document.ts';
import { extractDocument } from '../../../base/documents/extract/extract.ts';
import { mergeOcrPages } from '../../../base/documents/scans/scannedPages.ts';
import { ocrAvailable, ocrPdfPages } from '../../../base/documents/scans/systemOcr.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { LOCAL_EMBEDDER_DIM, LOCAL_EMBEDDER_ID } from '../../../base/textAnalysis/embedding.ts';
import { t } from '../../../base/texts/translate.ts';
import { untilAborted } from '../../../base/untilAborted.ts';
import type { BuildStage, EmbedderSpec } from '../../../bridge/requests/knowledge.ts';
import type { KnowledgeFolder } from '../folder.ts';
import { commitBuild } from '../graphs/builds.ts';
import type { NewFact } from '../graphs/facts.ts';
import { addAssetBuffer, LOGO } from '../library/assets.ts';
import { hashOf } from '../library/documents.ts';
import type { DocumentText } from './documentText.ts';

/**
 * Recognition stops after this many scanned pages: of 100 scanned pages, the last 60 get no
 * recognised text.
 */
const MOST_OCR_PAGES = 40;
/**
 * Chunks sent to the embedding service in one request: 40 chunks go out as 16, 16 and 8.
 */
export const EMBED_BATCH = 16;

export interface BuildNeeds {
  readonly log: Log;
  /** One question to an inexpensive model. Fails where there is none: then rules find what they can. */
  readonly askModel: (prompt: string, signal: AbortSignal) => Promise<string>;
  /** Vectors of a service, one for each text. */
  readonly embed: (
    spec: EmbedderSpec,
    texts: readonly string[],
    signal: AbortSignal,
  ) => Promise<readonly (readonly number[])[]>;
}

export interface DocumentBuild {
  /** Where the build began, whatever the account uses by now. */
  readonly folder: KnowledgeFolder;
  readonly graphId: string;
  readonly docId: string;
  readonly signal: AbortSignal;
  /**
   * Keeps the text, chunks and vectors of one document between calls. `open` has to come first,
   * since the later questions work on what it stored, and the next `open` replaces it. Two builds
   * must therefore not share a thread at the same time.
   */
  readonly thread: CallThread<DocumentText>;
  readonly onProgress: (stage: BuildStage, percent: number) => void;
}

/** A cancelled build fails with the signal's reason and has changed nothing. */
export async function buildDocument(needs: BuildNeeds, build: DocumentBuild): Promise<void> {
  const { folder, graphId, docId, signal, thread, onProgress } = build;
  const doc = folder.doc(docId);
  const path = doc && folder.absPath(doc.file);
  if (!doc || !path) throw new CodedError('NO_DOC', t('文档不存在'));
  onProgress('reading', 5);
  // The same hash goes to the staged files and to `commitBuild`, so both speak of the same state
  // of the paper.
  const hash = await hashOf(folder, docId);
  // Extraction takes no signal. `untilAborted` ends the waiting when someone cancels.
  const { kind, text, truncated, warning } = await untilAborted(defaultExtract(path, doc.name), signal);
  // Text of nothing but white space counts as none. The extractor's own warning is the better
  // reason where it gives one.
  if (text.trim() === '') throw new CodedError('NO_TEXT', warning ?? t('这个文件里没有读到文字'));
  onProgress('analysing', 40);
  const found = await thread.ask(signal, 'open', docId, text, kind);
  onProgress('facts', 50);
  const read = await factsByModel(needs, build);
  onProgress('embedding', 75);
  const embedder = await embedChunks(needs, build, found.chunkCount);
  onProgress('saving', 95);
  await thread.ask(signal, 'stage', folder.graphFolder(graphId), hash);
  const logos = await thread.ask(signal, 'logosIn', path, doc.ext);
  // The last moment at which cancelling has an effect. `commitBuild` follows without a pause, and
  // nothing after it looks at the signal.
  signal.throwIfAborted();
  // Of a whole Word document it only says that it has no pages to cite.
  const message = kind === 'docx' && !truncated ? undefined : warning;
  commitBuild(folder, graphId, docId, {
    ...{ hash, embedder, charCount: text.length, chunkCount: found.chunkCount, keywords: found.keywords },
    ...{ facts: [...found.facts, ...read.facts], summary: read.summary, message },
  });
  for (const { name, data } of logos) await addAssetBuffer(folder, name, data, { tags: [LOGO], sourceDocId: docId });
}

/** The text of scanned pages too, where the system can recognise it. */
export async function defaultExtract(path: string, name: string): Promise<ExtractedDocument> {
  const document = await extractDocument(path, name);
  const scanned = document.scannedPages ?? [];
  // Recognition is only tried for a PDF that has scanned pages, on a system that can do it.
  // Otherwise the document goes back as it was extracted.
  if (document.kind !== 'pdf' || scanned.length === 0 || !ocrAvailable()) return document;
  const recognised = await ocrPdfPages(path, scanned.slice(0, MOST_OCR_PAGES));
  return mergeOcrPages(
    document,
    Array.from(recognised, ([page, text]) => ({ page, text })),
  );
}

async function factsByModel(
  { askModel, log }: BuildNeeds,
  { signal, thread }: DocumentBuild,
): Promise<{ readonly facts: readonly NewFact[]; readonly summary?: string }> {
  // Asked outside the `try`: a failure of the thread fails the build, while a failure of the model
  // only costs its facts and summary.
  const question = await thread.ask(signal, 'question');
  let reply: string;
  try {
    reply = await untilAborted(askModel(question, signal), signal);
  } catch (error) {
    // An abort also lands in this `catch`. Without this line a cancelled build would go on with
    // the facts of the rules, as if no model were there.
    signal.throwIfAborted();
    log.info('knowledge-base', '没有模型可用，只按规则提取资料', { error: messageOf(error) });
    return { facts: [] };
  }
  return thread.ask(signal, 'readReply', reply);
}

/** Gives the embedder with the length of its vectors. */
async function embedChunks(
  { embed }: BuildNeeds,
  { folder, graphId, signal, thread, onProgress }: DocumentBuild,
  chunkCount: number,
): Promise<EmbedderSpec> {
  const { embedder } = folder.graph(graphId);
  if (embedder.id === LOCAL_EMBEDDER_ID) {
    // A length of 0 means that none is set yet, so the default is taken. The spec that is returned
    // carries the length really used.
    const dim = embedder.dim || LOCAL_EMBEDDER_DIM;
    await thread.ask(signal, 'embedLocally', dim);
    return { ...embedder, dim };
  }
  let dim = 0;
  for (let first = 0; first < chunkCount; first += EMBED_BATCH) {
    const texts = await thread.ask(signal, 'textsFrom', first, EMBED_BATCH);
    const vectors = await untilAborted(embed(embedder, texts, signal), signal);
    // The first vector fixes the length for the whole document. If it has 3 numbers and a later
    // one has 4, or a batch brings fewer vectors than texts, the build fails before anything is
    // staged.
    dim ||= vectors[0]?.length ?? 0;
    if (dim === 0 || vectors.length !== texts.length || vectors.some(({ length }) => length !== dim)) {
      throw new CodedError('NO_VECTORS', t('向量模型没有返回结果'));
    }
    // Vectors are appended and belong to the chunks by position alone, so the batches have to be
    // asked for one after the other.
    await thread.ask(signal, 'addVectors', vectors);
    // Moves from 75 to 95, where saving begins. With 40 chunks the three batches report 83, 91 and
    // 95.
    onProgress('embedding', 75 + Math.floor((20 * (first + texts.length)) / chunkCount));
  }
  return { ...embedder, dim };
}
