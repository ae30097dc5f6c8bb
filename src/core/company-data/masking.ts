// Keeps personal data from outside models while a workflow runs: they see other words in its place, and tools and people
// get the real ones back. Nothing leaves unmasked because something failed.

import { MASKED_WORD } from '../../../agent/contract.ts';
import { BoundedMap } from '../../base/boundedMap.ts';
import { CodedError } from '../../base/codedError.ts';
import { isRecord, type Loose, record, text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { YelvoApiClient } from '../runtime/client.ts';
import type { DataFetchResult, KeyCount } from './fetchResult.ts';
import { clientOf, type DataService } from './service.ts';

const MAX_RUNS = 500;
const MASK_TIMEOUT_MS = 60_000;
const RESTORE_TIMEOUT_MS = 30_000;
/** Stands between the texts that are masked at once, and so in none of them. */
const SEP = '\n⁂⁂\n';

/**
 * An entry is replaced as a whole, never changed in place, so a list of sessions that was read
 * once stays as it was.
 */
interface RunMask {
  readonly mask: boolean;
  /** In the order in which they began. */
  readonly sessions: readonly string[];
}

/** What is used of a workflow engine. */
interface StartingRuns {
  on(
    event: 'run:started',
    listener: (event: { readonly run: { readonly id: string; readonly workflowId: string } }) => void,
  ): unknown;
}

type Client = Pick<YelvoApiClient, 'postRaw'>;

export class RunMasking {
  readonly #service: () => DataService | null;
  /**
   * By the run's id. A run without an entry counts as one to mask, but with its entry go its
   * session ids, and its words can't be restored any more.
   */
  readonly #runs = new BoundedMap<string, RunMask>(MAX_RUNS);
  /**
   * By the workflow's id. A start reads the plan and leaves it here, so it holds for later runs
   * too, until another plan replaces it.
   */
  readonly #pendingByWorkflow = new BoundedMap<string, boolean>(MAX_RUNS);

  constructor(service: () => DataService | null) {
    this.#service = service;
  }

  /** For the workflow's next runs. */
  planMaskingForWorkflow(workflowId: string, mask: boolean): void {
    this.#pendingByWorkflow.set(workflowId, mask);
  }

  /**
   * Has to be called before runs start. The plan is copied at the start, so planning anew doesn't
   * change a run under way.
   */
  attachResidencyBinding(engine: StartingRuns): void {
    engine.on('run:started', ({ run }) => {
      const mask = this.#pendingByWorkflow.get(run.workflowId);
      // A planned false must be stored as well: without an entry the run would be masked.
      if (mask !== undefined) this.#runs.set(run.id, { mask, sessions: [] });
    });
  }

  /** Also a run that nobody planned here, such as one that goes on after a restart. */
  runNeedsMasking(runId: string): boolean {
    return this.#runs.get(runId)?.mask ?? true;
  }

  /**
   * Differs from the need to mask: a run that is to be masked has no session until a first masking
   * succeeded, and until then there is nothing to restore.
   */
  runHasMaskSessions(runId: string): boolean {
    return this.#sessionsOf(runId).length > 0;
  }

  /**
   * Sends all texts of all rows in one request and puts the answer back by position. Numbers,
   * nulls, nested values and blank texts aren't sent and stay as they are: of [{a: 'Ann', n: 3},
   * {a: ' '}] only 'Ann' goes out.
   */
  async maskRows(client: Client, runId: string, rows: readonly Loose[]) {
    const cells = rows.flatMap((row, place) =>
      Object.entries(row).flatMap(([column, value]) =>
        typeof value === 'string' && value.trim() !== '' ? [{ place, column, sent: value.replaceAll('⁂', '*') }] : [],
      ),
    );
    if (cells.length === 0) return { rows, sessionId: undefined, masked: 0 };
    const body = { text: cells.map(({ sent }) => sent).join(SEP) };
    const answer = record(await client.postRaw('/v1/data_masking/mask', body, MASK_TIMEOUT_MS));
    const parts = text(answer.masked_text).split(SEP);
    const sessionId = text(answer.session_id);
    // With one part too few or too many, words would land in the wrong cells; without a session id
    // they could never be turned back.
    if (sessionId === '' || parts.length !== cells.length) {
      throw new CodedError('MASKING_FAILED', t('企业数据脱敏失败，这一步没有把数据发给外部模型'));
    }
    // The caller's rows keep the real values.
    const copies = rows.map((row): Record<string, unknown> => ({ ...row }));
    for (const [index, { place, column }] of cells.entries()) {
      const copy = copies[place];
      if (copy) copy[column] = parts[index];
    }
    // The sessions are read after the request and stored without another wait, so calls that
    // overlap in one run don't drop each other's session.
    this.#runs.set(runId, { mask: true, sessions: [...this.#sessionsOf(runId), sessionId] });
    return { rows: copies, sessionId, masked: cells.filter(({ sent }, index) => parts[index] !== sent).length };
  }

  async maskFetchResultIfNeeded(runId: string | undefined, result: DataFetchResult): Promise<DataFetchResult> {
    const { keys = [] } = result;
    if (!runId || !this.runNeedsMasking(runId) || result.rows.length + keys.length === 0) return result;
    const client = clientOf(this.#service(), MASK_TIMEOUT_MS);
    // Throws instead of giving back the real rows, which would then reach the model.
    if (!client) {
      throw new CodedError('MASKING_NOT_READY', t('企业数据脱敏服务没就绪，这一步没有把数据发给外部模型'));
    }
    const { rows, masked } = await this.maskRows(client, runId, result.rows);
    if (!result.keys) return { ...result, rows, masked: { cells: masked } };
    // Keys become rows of one column, since only texts are masked: 42 is sent as '42', and the
    // row's index is still the key's index.
    const values = keys.map(({ value }) => ({ value: String(value) }));
    const maskedKeys = await this.maskRows(client, runId, values);
    return {
      ...result,
      rows,
      keys: keys.map((key, index): KeyCount => ({ ...key, value: text(maskedKeys.rows[index]?.value) })),
      keysMasked: maskedKeys.masked > 0,
      masked: { cells: masked + maskedKeys.masked },
    };
  }

  /** What can't be restored stays masked. */
  async restoreForRun(client: Client, runId: string | undefined, masked: string): Promise<string> {
    let restored = masked;
    if (!runId || !MASKED_WORD.test(masked)) return restored;
    // Each session works on what the one before it gave back. A request that fails leaves the text
    // as it was, and the next session is still asked.
    for (const session_id of this.#sessionsOf(runId)) {
      const body = { session_id, text: restored };
      const answer = await client.postRaw('/v1/data_masking/restore', body, RESTORE_TIMEOUT_MS).catch(() => undefined);
      restored = text(record(answer).restored_text, restored);
    }
    return restored;
  }

  /** All texts in a value. */
  async restoreDeepForRun(client: Client, runId: string | undefined, value: unknown): Promise<unknown> {
    if (!runId || !this.runHasMaskSessions(runId)) return value;
    if (typeof value === 'string') return await this.restoreForRun(client, runId, value);
    if (Array.isArray(value)) {
      return await Promise.all(value.map((element) => this.restoreDeepForRun(client, runId, element)));
    }
    if (!isRecord(value)) return value;
    const restored: [string, unknown][] = [];
    // Only the values are restored; the names of fields stay as they came.
    for (const [name, field] of Object.entries(value)) {
      restored.push([name, await this.restoreDeepForRun(client, runId, field)]);
    }
    return Object.fromEntries(restored);
  }

  /** Nothing while the service can't be asked. */
  restoreClient(): YelvoApiClient | undefined {
    return clientOf(this.#service(), RESTORE_TIMEOUT_MS);
  }

  #sessionsOf(runId: string): readonly string[] {
    return this.#runs.get(runId)?.sessions ?? [];
  }
}
