// Brings over what people have in other assistants on this computer: skills, memories, folders, chats and connectors. The other
// assistants' files are only read. One run at a time; what fails costs one thing, never the run, and the summary names it.

import { CallThread } from '../../base/callThread.ts';
import { CodedError } from '../../base/codedError.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { userFacingError } from '../../base/errors/userFacing.ts';
import type { Log } from '../../base/log/log.ts';
import { list } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type {
  MigrationArtifacts,
  MigrationProgress,
  MigrationSource,
  MigrationState,
  MigrationSummary,
} from '../../bridge/requests/migration.ts';
import { NOTHING } from './otherTools/artifacts.ts';
import type { Reader } from './otherTools/readerWorker.ts';
import { knownScopes, migrationStateFile, normalizeScope } from './state.ts';
import { type MigrationRun, steps } from './steps.ts';
import { Tally } from './tally.ts';
import { readSourceMcpServers } from './toolServers.ts';
import { type FoundTool, findTools, type ToolPlaces } from './tools.ts';

/**
 * Extends the places that `findTools` searches, so the needs can be handed to it as they are.
 */
export interface AgentMigrationNeeds extends ToolPlaces, Pick<MigrationRun, 'blockReason' | 'targets'> {
  /** The agent's home; another one after an account switch. */
  readonly quorvaneHome: () => string;
  readonly onProgress: (progress: MigrationProgress) => void;
  readonly log: Log;
  readonly now?: () => number;
}

/** As pages send them, so nothing about them is sure. */
export type RunOptions = Readonly<Partial<Record<'overwrite' | 'scope' | 'sourceIds', unknown>>>;

/**
 * Starts a thread of its own for each scan or run. Whoever calls this has to stop it, also after a
 * failure.
 */
const newReader = () => new CallThread<Reader>(new URL('./otherTools/readerWorker.ts', import.meta.url));

export class AgentMigrationProc {
  readonly #needs: AgentMigrationNeeds;
  #isRunning = false;

  constructor(needs: AgentMigrationNeeds) {
    this.#needs = needs;
  }

  getState(): MigrationState {
    return migrationStateFile(this.#needs.quorvaneHome()).read();
  }

  setScope(wanted: unknown): MigrationState {
    const scope = knownScopes(wanted);
    // Refused rather than normalized, since `normalizeScope` turns an empty choice into all
    // scopes.
    if (scope.length === 0) throw new CodedError('NO_SCOPE', t('请至少选择一项要同步的数据'));
    return this.#change({ scope });
  }

  dismiss(): void {
    this.#change({ dismissed: true });
  }

  resetState(): void {
    // Resets the choice and the notes about runs, nothing that was brought over.
    this.#change({ lastRunAt: null, dismissed: false, runForSources: [], scope: normalizeScope([]) });
  }

  async scanSources(): Promise<readonly MigrationSource[]> {
    const reader = newReader();
    try {
      const sources: MigrationSource[] = [];
      for (const tool of findTools(this.#needs)) {
        // Tools that aren't here are listed as well, with zeros, and without asking the reader.
        const artifacts = tool.detected ? await this.#scanArtifacts(tool, reader) : NOTHING;
        sources.push({ ...tool, artifacts });
      }
      return sources;
    } finally {
      reader.stop();
    }
  }

  async migrate(options: RunOptions = {}): Promise<MigrationSummary> {
    if (this.#isRunning) throw new CodedError('MIGRATION_RUNNING', t('正在同步，请等这一次完成'));
    // Set before the first await, so a second call can't slip in between the check and this line.
    this.#isRunning = true;
    const reader = newReader();
    try {
      // The await matters: without it, `finally` would stop the reader and free the lock while the
      // run is still going.
      return await this.#run(options, reader);
    } finally {
      reader.stop();
      this.#isRunning = false;
    }
  }

  async #run({ overwrite, scope: wanted, sourceIds }: RunOptions, reader: CallThread<Reader>) {
    const { homeDir, log, now = Date.now, quorvaneHome } = this.#needs;
    // Taken once and used for the whole run. Each later check compares the current home with this
    // one.
    const agentHome = quorvaneHome();
    // A missing or empty scope means the stored choice. One that is sent applies to this run and
    // isn't stored.
    const scope = list(wanted).length > 0 ? normalizeScope(wanted) : this.getState().scope;
    const ids = list(sourceIds);
    // No ids means each tool that was found. Unknown ids match nothing, so a run may have no
    // sources and still complete.
    const sources = findTools(this.#needs).filter(
      ({ detected, id }) => detected && (ids.length === 0 || ids.includes(id)),
    );
    const tally = new Tally(scope);
    // Shared by all sources, so what one of them brings or leaves counts for the next ones too.
    const sessions = { added: 0, left: 0 };
    for (const source of sources) {
      const tell: MigrationRun['tell'] = (ofScope, done, total) => {
        // Steps report as they go, so this check also stops a step halfway when the account
        // changes.
        this.#assertSameAccount(agentHome);
        this.#needs.onProgress({ source: source.displayName, scope: ofScope, done, total });
      };
      const run = { ...this.#needs, agentHome, homeDir, overwrite: overwrite === true, reader, sessions, tally, tell };
      await tally.countSource(source.id, async () => {
        for (const one of scope) {
          // Caught for each scope of each source: if the skills of one tool fail, its chats and
          // the other tools still get their turn.
          try {
            await steps[one](source, run);
          } catch (error) {
            // The error may be the one that `tell` throws after a switch. Without this check it
            // would be listed like any other, and the run would go on.
            this.#assertSameAccount(agentHome);
            tally.errors.push({ path: source.rootPath, reason: userFacingError(error) });
            log.warn('migration', '[migration] source 迁移失败', { src: source.id, err: messageOf(error) });
          }
        }
      });
    }
    if (sessions.left > 0) {
      tally.notes.push(
        t('还有 {p0} 个更早的会话这次没有带，再同步一次会接着带。', { p0: sessions.left, n: sessions.left }),
      );
    }
    // Has to come before the state is written, because `#change` looks the home up anew and would
    // note this run for the other account.
    this.#assertSameAccount(agentHome);
    const covered = sources.map(({ id }) => id);
    // Adds to the sources of earlier runs without doubles: 'hermes' before, and now 'claude-code'
    // and 'hermes', gives 'hermes', 'claude-code'. A source counts as covered even if some of its
    // steps failed.
    this.#change({ lastRunAt: now(), runForSources: [...new Set([...this.getState().runForSources, ...covered])] });
    const summary = tally.summary();
    const { copiedFiles: copied, errors, perScope, skippedFiles: skipped } = summary;
    log.info('migration', '[migration] 完成', {
      copied,
      skipped,
      errors: errors.length,
      sources: covered,
      scope,
      perScope,
    });
    return summary;
  }

  /** Nothing of one person may end up with another. */
  #assertSameAccount(agentHome: string): void {
    if (this.#needs.quorvaneHome() === agentHome) return;
    throw new CodedError('ACCOUNT_SWITCHED', t('账号已切换，同步停在了中途。切换回来后再同步一次，会接着带'));
  }

  async #scanArtifacts({ id, rootPath }: FoundTool, reader: CallThread<Reader>): Promise<MigrationArtifacts> {
    const { homeDir, log } = this.#needs;
    try {
      const found = await reader.ask(undefined, 'countArtifacts', id, rootPath, homeDir);
      // The connectors are counted here and not in the reader's thread; standing last, this number
      // wins over one from the reader.
      return { ...found, connectors: readSourceMcpServers(id, rootPath, homeDir).servers.length };
    } catch (error) {
      log.warn('migration', '[migration] 扫描失败', { src: id, err: messageOf(error) });
      // A tool that can't be scanned shows zeros and doesn't keep the others from being listed.
      return NOTHING;
    }
  }

  /** What can't be saved is logged; the answer is what holds. */
  #change(fields: Partial<MigrationState>): MigrationState {
    const file = migrationStateFile(this.#needs.quorvaneHome());
    try {
      // Starts from what is stored now, so fields that aren't given keep their values.
      file.write({ ...file.read(), ...fields });
    } catch (error) {
      this.#needs.log.warn('migration', '[migration] 写状态失败', { err: messageOf(error) });
    }
    // Read again instead of returning the merged fields: after a failed write, pages see the old
    // state.
    return file.read();
  }
}
