// The account's knowledge for the rest of the application: kept in step with its folder, shown to windows, asked by turns.

import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { present } from '../../base/loose.ts';
import type {
  KnowledgeDocument,
  KnowledgeEvent,
  KnowledgeOverview,
  RootMode,
} from '../../bridge/requests/knowledge.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';
import type { BuildNeeds } from './building/buildDocument.ts';
import { type BuildEvent, KnowledgeBuilder } from './building/queue.ts';
import { embedderOptions, type RemoteEmbedders } from './embedders.ts';
import type { KnowledgeFolder } from './folder.ts';
import { fillMissingHashes } from './library/documents.ts';
import { reconcile } from './library/reconcile.ts';
import { PassageSearch } from './search/search.ts';
import { buildTurnReference } from './search/turnReference.ts';
import { KnowledgeBaseStore } from './store.ts';
import { documentRow, graphRow, overviewOf, type Viewed, type Wanted } from './views.ts';
import { RootWatcher } from './watcher.ts';

/** A turn doesn't wait longer for what the papers say. */
const TURN_REFERENCE_TIMEOUT_MS = 4000;

export interface KnowledgeServiceNeeds {
  readonly scope: Pick<AccountScope, 'accountPath' | 'beforeAccountKeyChange' | 'onAccountKeyChange'>;
  readonly log: Log;
  readonly askModel: BuildNeeds['askModel'];
  readonly embedders: RemoteEmbedders;
  readonly onEvent: (event: KnowledgeEvent) => void;
}

/** The last look at a folder. */
interface Look {
  readonly folder: KnowledgeFolder;
  readonly missing: ReadonlySet<string>;
}

export class KnowledgeService implements Disposable {
  readonly store: KnowledgeBaseStore;
  readonly builder: KnowledgeBuilder;
  readonly search: PassageSearch;
  readonly #needs: KnowledgeServiceNeeds;
  readonly #watcher: RootWatcher;
  #look: Look | undefined;
  /** Something has changed since the last look began. */
  #isOutdated = true;
  #looking: { readonly folder: KnowledgeFolder; readonly end: Promise<void> } | undefined;
  /** Whose files are being hashed. */
  #hashed: KnowledgeFolder | undefined;

  constructor(needs: KnowledgeServiceNeeds) {
    const { scope, log, askModel, embedders } = needs;
    this.#needs = needs;
    this.store = new KnowledgeBaseStore(scope);
    this.builder = new KnowledgeBuilder({
      ...{ log, askModel, embed: embedders.embed },
      onEvent: (event) => needs.onEvent(this.#withRows(event)),
    });
    this.search = new PassageSearch(embedders.embedQuery);
    // Somebody changed the folder by hand: whoever shows it asks again, and that looks at it.
    this.#watcher = new RootWatcher(() => {
      this.#isOutdated = true;
      this.tellChange();
    });
    scope.beforeAccountKeyChange(() => void this.builder.cancelAll());
    scope.onAccountKeyChange(() => this.#forget());
  }

  [Symbol.dispose](): void {
    this.#watcher[Symbol.dispose]();
    this.search[Symbol.dispose]();
  }

  /** Shows at once what is known; what lies in the folder since then follows as a change, unless `refresh` waits for it. */
  async overview({
    refresh = false,
    ...wanted
  }: Wanted & { readonly refresh?: boolean } = {}): Promise<KnowledgeOverview> {
    const folder = await this.open();
    const looking = refresh || this.#isOutdated || this.#look?.folder !== folder ? this.#lookAt(folder) : undefined;
    if (refresh) await looking;
    const [root, defaultRoot] = [folder.root, this.store.defaultRoot()];
    return {
      ...{ root, defaultRoot, isDefaultRoot: root === defaultRoot },
      ...overviewOf(this.viewed(folder), wanted),
      ...{ settings: this.store.settings(), embedders: embedderOptions() },
    };
  }

  /** The folder in use, with all that is known in memory. */
  open = (): Promise<KnowledgeFolder> => this.store.folder().open();

  /** What the papers say to a message, for the agent that answers it. Nothing rather than late; never fails. */
  async turnReference(message: string): Promise<string | undefined> {
    const late = Promise.withResolvers<undefined>();
    const timer = setTimeout(() => late.resolve(undefined), TURN_REFERENCE_TIMEOUT_MS);
    try {
      if (!this.store.settings().autoReference) return undefined;
      const found = this.open().then((folder) => buildTurnReference(folder, this.search, message));
      return await Promise.race([found, late.promise]);
    } catch (error) {
      this.#needs.log.warn('knowledge-base', '本轮没有带上知识库资料', { detail: messageOf(error) });
      return undefined;
    } finally {
      clearTimeout(timer);
    }
  }

  /** Makes the first turn's reference as quick as the later ones. */
  async prepare(): Promise<void> {
    const folder = await this.open();
    if (this.store.settings().autoReference) await this.search.prepare(folder, folder.currentGraphId());
  }

  viewed(folder = this.store.folder()): Viewed {
    const missing = this.#look?.folder === folder ? this.#look.missing : new Set<string>();
    return { folder, builder: this.builder, missing };
  }

  documentRow(
    folder: KnowledgeFolder,
    docId: string,
    graphId = folder.currentGraphId(),
  ): KnowledgeDocument | undefined {
    const doc = folder.doc(docId);
    return doc && documentRow(this.viewed(folder), graphId, doc);
  }

  /** Builds end first: they belong to the folder that is left. */
  async setRoot(target: string, mode: RootMode): Promise<void> {
    await this.builder.cancelAll();
    this.#watcher[Symbol.dispose]();
    this.#isOutdated = true;
    await this.store.setRoot(target, mode);
    this.tellChange();
  }

  /** Anything may have changed. */
  tellChange(): void {
    this.#needs.onEvent({ type: 'changed' });
  }

  #forget(): void {
    this.#watcher[Symbol.dispose]();
    this.#look = undefined;
    this.store.resetCaches();
  }

  /** One look at a time; it never fails. */
  #lookAt(folder: KnowledgeFolder): Promise<void> {
    if (this.#looking?.folder === folder) return this.#looking.end;
    const end = this.#lookOnce(folder)
      .catch((error) => this.#needs.log.warn('knowledge-base', '知识库文件夹没能核对', { detail: messageOf(error) }))
      .finally(() => {
        if (this.#looking?.folder === folder) this.#looking = undefined;
      });
    this.#looking = { folder, end };
    return end;
  }

  async #lookOnce(folder: KnowledgeFolder): Promise<void> {
    const isWanted = () => this.store.folder() === folder;
    this.#isOutdated = false;
    const [before, missingBefore] = [folder.lib(), this.viewed(folder).missing];
    const missing = await reconcile(folder);
    if (!isWanted()) return;
    this.#look = { folder, missing };
    this.#watcher.watchRoot(folder.root);
    if (folder.lib() !== before || missing.symmetricDifference(missingBefore).size > 0) this.tellChange();
    void this.#fillHashes(folder, isWanted);
  }

  /** Goes on until nothing is open, also of what later looks find. */
  async #fillHashes(folder: KnowledgeFolder, isWanted: () => boolean): Promise<void> {
    if (this.#hashed === folder) return;
    this.#hashed = folder;
    try {
      while (await fillMissingHashes(folder, isWanted)) this.tellChange();
    } catch (error) {
      this.#needs.log.warn('knowledge-base', '知识库文件夹没能核对', { detail: messageOf(error) });
    } finally {
      if (this.#hashed === folder) this.#hashed = undefined;
    }
  }

  /** Windows need not ask for what a build has changed. */
  #withRows(event: BuildEvent): KnowledgeEvent {
    if (event.type !== 'changed') return event;
    try {
      const folder = this.store.folder();
      const doc = this.documentRow(folder, event.docId, event.graphId);
      return present({ ...event, doc, graph: graphRow(folder, folder.graph(event.graphId)) }) as KnowledgeEvent;
    } catch {
      return event;
    }
  }
}
