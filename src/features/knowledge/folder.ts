// One knowledge folder on disk with all that is known of its papers. Whoever works on it for long keeps this object: should
// the account choose another folder meanwhile, nothing gets into the wrong one.

import { existsSync, readdirSync } from 'node:fs';
import { access } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { CodedError } from '../../base/codedError.ts';
import { isPathInside } from '../../base/files/insideRoot.ts';
import { t } from '../../base/texts/translate.ts';
import { type DocumentState, type GraphState, graphStateLayout } from './graphs/builds.ts';
import { type Fact, type FactList, factLayout } from './graphs/facts.ts';
import { IndexFile } from './library/indexFile.ts';
import {
  type AssetRecord,
  type DocumentRecord,
  type GraphRecord,
  type Library,
  libraryLayout,
} from './library/library.ts';
import type { KnowledgeReading } from './reading.ts';

/** What the user may also fill by hand. */
export const DOCS_DIR = 'documents';
export const ASSETS_DIR = 'assets';
/** The library, and a folder for each graph. */
export const INDEX_DIR = '.knowledge';
export const LIBRARY_FILE = 'library.json';

interface GraphFiles {
  readonly state: IndexFile<GraphState>;
  readonly facts: IndexFile<FactList>;
}

export interface KnowledgeFolderOptions {
  readonly root: string;
  /** Somebody chose it, for example on a disk that may be unplugged: it isn't made anew. */
  readonly isChosen: boolean;
  readonly defaultEmbedder: string;
}

export class KnowledgeFolder implements KnowledgeReading {
  readonly root: string;
  readonly #library: IndexFile<Library>;
  readonly #graphs = new Map<string, GraphFiles>();
  readonly #isChosen: boolean;
  #isThere: boolean;
  #closedWith: string | undefined;

  constructor({ root, isChosen, defaultEmbedder }: KnowledgeFolderOptions) {
    this.root = root;
    this.#isChosen = isChosen;
    this.#isThere = !isChosen;
    this.#library = new IndexFile(
      join(root, INDEX_DIR, LIBRARY_FILE),
      libraryLayout(defaultEmbedder, () => foldersIn(join(root, INDEX_DIR))),
    );
  }

  /** Reads all of it, a little at a time; afterwards everything is answered at once. Fails when the folder is gone since. */
  async open(): Promise<this> {
    if (this.#isChosen)
      this.#isThere = await access(this.root).then(
        () => true,
        () => false,
      );
    await this.#library.open();
    for (const { id } of this.lib().graphs) {
      const { state, facts } = this.#filesOf(id);
      await state.open();
      await facts.open();
    }
    return this;
  }

  lib(): Library {
    if (!this.#isThere && !existsSync(this.root)) {
      const message = t('找不到知识库文件夹 {path}，请接上它所在的磁盘，或在知识库里另选一个位置', { path: this.root });
      throw new CodedError('ROOT_MISSING', message);
    }
    this.#isThere = true;
    return this.#library.read();
  }

  changeLib(make: (now: Library) => Library): Library {
    this.#assertOpen();
    this.lib();
    return this.#library.change(make);
  }

  docs = (): readonly DocumentRecord[] => this.lib().docs;
  assets = (): readonly AssetRecord[] => this.lib().assets;
  currentGraphId = (): string => this.lib().currentGraphId;
  doc = (id: string): DocumentRecord | undefined => byId(this.lib().docs).get(id);
  asset = (id: string): AssetRecord | undefined => byId(this.lib().assets).get(id);
  defaultLogo = (): AssetRecord | undefined => this.assets().find(({ isDefaultLogo }) => isDefaultLogo);

  graph(id = this.currentGraphId()): GraphRecord {
    const graph = this.lib().graphs.find((one) => one.id === id);
    if (!graph) throw new CodedError('NO_GRAPH', t('这个知识图谱不存在'));
    return graph;
  }

  absPath(file: string): string | undefined {
    const path = join(this.root, file);
    return file && !isAbsolute(file) && isPathInside(this.root, path) ? path : undefined;
  }

  graphFolder = (graphId: string): string => join(this.root, INDEX_DIR, graphId);

  graphState = (graphId: string): GraphState => this.#filesOf(graphId).state.read();
  facts = (graphId: string): readonly Fact[] => this.#filesOf(graphId).facts.read().facts;

  /** Nothing takes a document's state away. */
  changeState(graphId: string, docId: string, state: DocumentState | undefined): void {
    this.#assertOpen();
    this.#filesOf(graphId).state.change(({ docs, ...rest }) => {
      const changed = new Map(docs);
      if (state) changed.set(docId, state);
      else changed.delete(docId);
      return { ...rest, docs: changed };
    });
    this.changeGraph(graphId, {});
  }

  changeFacts(graphId: string, make: (now: readonly Fact[]) => readonly Fact[]): void {
    this.#assertOpen();
    this.#filesOf(graphId).facts.change((now) => {
      const facts = make(now.facts);
      return facts === now.facts ? now : { facts };
    });
    this.changeGraph(graphId, {});
  }

  changeGraph(id: string, fields: Partial<GraphRecord>): GraphRecord {
    const changed = { ...this.graph(id), ...fields, updatedAt: Date.now() };
    this.changeLib((lib) => ({ ...lib, graphs: lib.graphs.map((one) => (one.id === id ? changed : one)) }));
    return changed;
  }

  /** What still waits for a graph's files would bring its folder back. */
  forgetGraph(graphId: string): void {
    const files = this.#filesOf(graphId);
    files.state.discard();
    files.facts.discard();
    this.#graphs.delete(graphId);
  }

  /** All changes are on disk. */
  async saved(): Promise<void> {
    const files = [...this.#graphs.values()].flatMap(({ state, facts }) => [state, facts]);
    await Promise.all([this.#library, ...files].map((file) => file.saved()));
  }

  /** From here on every change is refused with this sentence; an empty one opens it again. */
  close(reason: string): void {
    this.#closedWith = reason;
  }

  #assertOpen(): void {
    if (this.#closedWith) throw new CodedError('KNOWLEDGE_CLOSED', this.#closedWith);
    // Writing would make a new folder where the old one was.
    if (this.#isChosen) this.#isThere = existsSync(this.root);
  }

  #filesOf(graphId: string): GraphFiles {
    const { id } = this.graph(graphId);
    const known = this.#graphs.get(id);
    if (known) return known;
    const folder = this.graphFolder(id);
    const files = {
      state: new IndexFile(join(folder, 'graph.json'), graphStateLayout),
      facts: new IndexFile(join(folder, 'facts.json'), factLayout),
    };
    this.#graphs.set(id, files);
    return files;
  }
}

const foldersIn = (folder: string): readonly string[] =>
  existsSync(folder)
    ? readdirSync(folder, { withFileTypes: true })
        .filter((entry) => entry.isDirectory() && /^g[\w-]+$/.test(entry.name))
        .map(({ name }) => name)
    : [];

const indexes = new WeakMap<readonly object[], ReadonlyMap<string, unknown>>();

/** Lists never change, so each is put in order once. */
function byId<Item extends { readonly id: string }>(items: readonly Item[]): ReadonlyMap<string, Item> {
  const known = indexes.get(items) ?? new Map(items.map((item) => [item.id, item]));
  indexes.set(items, known);
  return known as ReadonlyMap<string, Item>;
}
