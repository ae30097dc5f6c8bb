// Keeps a trace of every workflow run, from its first event on. Recording never fails and never waits for the disk: traces
// are written now and then while a run goes on, and at once when it ends.

import { present } from '../../../base/loose.ts';
import type { MemoryRepository } from '../../accounts/sharedMemory/memoryEntry.ts';
import { costOf, type ModelPrices } from '../prices/modelPrices.ts';
import { type ModelCall, Recording, type RunEnd, type StepUsage } from './recording.ts';
import { inCny, type RunTrace, type TracedFlag, type TracedSeatEvent } from './runTrace.ts';
import type { ScaleOutEvent, SpentTokens } from './scaleOutUsage.ts';
import { RETENTION_MS, type RunSummary, StoredTraces, type TraceFilter } from './storedTraces.ts';

const WRITE_EVERY_MS = 2000;
/** A large trace takes a while to write: at most a hundredth of the time goes there. */
const PAUSE_PER_WRITE = 100;
/** Until then what comes late is counted on what was counted before. */
const LINGER_MS = 30 * 60_000;

export interface RecordedRun {
  readonly id: string;
  readonly workflowId: string;
  readonly startedAt: number;
  readonly completedAt?: number | undefined;
  readonly rerunOf?: RunTrace['rerunOf'] | undefined;
}

/** What a trace tells of its workflow, found by the workflow's id. */
export type WorkflowLookup = (
  workflowId: string,
) => { readonly name?: string; readonly templateId?: string; readonly authority?: RunTrace['authority'] } | undefined;

export interface RunTraceRecorderNeeds {
  readonly memory: MemoryRepository;
  readonly prices: Pick<ModelPrices, 'resolvePricingDetailed'>;
  /** Its price holds for whatever was used without a word about the model. */
  readonly modelInUse?: () => string | undefined;
  /** A run begins to be recorded: it will soon need prices. */
  readonly onBegin?: () => void;
  readonly onError: (error: unknown) => void;
  /** Names of variables, once for each run that ends with such ones. */
  readonly onSecretLeak: (runId: string, names: readonly string[]) => void;
  readonly now?: () => number;
}

/** A recording, and when it goes to disk. */
interface Held {
  readonly recording: Recording;
  /** While the part that an earlier process wrote is being read. */
  joining?: Promise<unknown> | undefined;
  writing?: NodeJS.Timeout | undefined;
  retiring?: NodeJS.Timeout | undefined;
  lastWriteMs: number;
}

export class RunTraceRecorder {
  readonly #needs: RunTraceRecorderNeeds;
  readonly #now: () => number;
  readonly #stored: StoredTraces;
  readonly #held = new Map<string, Held>();
  readonly #lookups = new Set<WorkflowLookup>();
  readonly #listeners = new Set<(runId: string) => void>();
  #isClosed = false;

  constructor(needs: RunTraceRecorderNeeds) {
    this.#needs = needs;
    this.#now = needs.now ?? Date.now;
    this.#stored = new StoredTraces(needs.memory);
  }

  /** The first that knows a workflow is believed. */
  addWorkflowLookup(lookup: WorkflowLookup): void {
    this.#lookups.add(lookup);
  }

  /** The listener hears of each run that has used more. Gives the function that ends it. */
  onUsage(listener: (runId: string) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  runStarted(run: RecordedRun): void {
    this.#try(() => {
      if (!this.#held.has(run.id)) this.#begin(run);
      this.#writeLater(run.id);
    });
  }

  /** For whatever happens in a run. */
  record(run: RecordedRun, change: (recording: Recording) => void): void {
    this.#try(() => {
      const { recording } = this.#held.get(run.id) ?? this.#goOn(run);
      recording.goOn();
      this.#change(run.id, change);
    });
  }

  /** On disk when it returns, unless an earlier part of the same trace is still being read. */
  runFinished(run: RecordedRun, status: Exclude<RunTrace['status'], 'running'>, end: RunEnd = {}): void {
    this.#try(() => {
      const held = this.#held.get(run.id) ?? this.#goOn(run);
      const leaks = held.recording.finish(status, { completedAt: run.completedAt, ...end });
      void this.flush(run.id);
      clearTimeout(held.retiring);
      held.retiring = setTimeout(() => void this.#retire(run.id), LINGER_MS).unref();
      if (leaks.length > 0) this.#needs.onSecretLeak(run.id, leaks);
    });
  }

  /** Gives what the call took, also when nobody keeps a trace of the run. */
  noteLlmCall(runId: string, nodeId: string, call: ModelCall): StepUsage {
    this.#try(() => this.#change(runId, (recording) => recording.noteCall(nodeId, call)));
    return this.#priceOf(call, call.model);
  }

  noteSession(runId: string, nodeId: string, sessionId: string, midTurnPersist = false): void {
    this.#try(() => this.#change(runId, (recording) => recording.noteSession(nodeId, sessionId, midTurnPersist)));
  }

  flag(runId: string, nodeId: string, findings: readonly TracedFlag[], source?: string): void {
    this.#try(() => this.#change(runId, (recording) => recording.flag(nodeId, findings, source)));
  }

  seatEvent(runId: string, event: TracedSeatEvent): void {
    this.#try(() => this.#change(runId, (recording) => recording.seatEvent(event)));
  }

  /** What helpers report after their run has ended. */
  lateScaleOutEvent(runId: string, nodeId: string, event: ScaleOutEvent): void {
    this.#try(() => this.#change(runId, (recording) => recording.countScaleOut(nodeId, event)));
  }

  /** Also for a run whose trace lies on disk alone. */
  async lateScaleOutUsage(runId: string, nodeId: string, spent: SpentTokens): Promise<void> {
    if (spent.tokensIn + spent.tokensOut <= 0) return;
    const spend = (recording: Recording) => recording.spend(nodeId, spent);
    if (this.#held.has(runId)) return this.#try(() => this.#change(runId, spend));
    await this.#attempt(async () => {
      const trace = await this.#stored.read(runId);
      // Somebody may have gone on with the run meanwhile.
      if (this.#held.has(runId)) return this.#change(runId, spend);
      if (!trace) return;
      spend(this.#recordingOf(trace));
      await this.#stored.write(trace);
    });
  }

  /** All attempts at a step together. */
  usageOf(runId: string, nodeId: string): StepUsage | undefined {
    return this.#held.get(runId)?.recording.usageOf(nodeId);
  }

  /** Of a run that goes on, or ended a short while ago. */
  get(runId: string): RunTrace | undefined {
    return this.#held.get(runId)?.recording.trace;
  }

  async load(runId: string): Promise<RunTrace | undefined> {
    await this.#held.get(runId)?.joining;
    return this.get(runId) ?? (await this.#stored.read(runId));
  }

  /** Runs of one workflow, the newest first. */
  async list(workflowId: string, limit = 50): Promise<readonly RunSummary[]> {
    const held = [...this.#held.values()].map(({ recording }) => recording.trace);
    const stored = (await this.#attempt(() => this.#stored.summaries({ workflowId }))) ?? [];
    return [
      ...held.filter((trace) => trace.workflowId === workflowId).map(summaryOf),
      ...stored.filter(({ runId }) => !this.#held.has(runId)),
    ]
      .toSorted((one, other) => other.startedAt - one.startedAt)
      .slice(0, limit);
  }

  /** Whole traces of runs that have ended, the newest first. */
  async recentTraces({
    limit = 200,
    ...filter
  }: TraceFilter & { readonly limit?: number } = {}): Promise<readonly RunTrace[]> {
    const newest = (await this.#stored.summaries(filter))
      .filter(({ status }) => status !== 'running')
      .toSorted((one, other) => other.startedAt - one.startedAt)
      .slice(0, Math.max(1, limit));
    const traces = await Promise.all(newest.map(({ runId }) => this.load(runId).catch(() => undefined)));
    return traces.filter((trace) => trace !== undefined);
  }

  /** Deletes what is kept no longer; gives how many traces, and how many runs of tasks that could have gone on. */
  prune(): ReturnType<StoredTraces['prune']> {
    return this.#stored.prune(this.#now());
  }

  /** On disk when it returns, unless an earlier part of the same trace is still being read. */
  async flush(runId: string): Promise<void> {
    const held = this.#held.get(runId);
    if (!held) return;
    clearTimeout(held.writing);
    held.writing = undefined;
    if (held.joining) await held.joining;
    const began = performance.now();
    const written = this.#attempt(() => this.#stored.write(held.recording.trace));
    held.lastWriteMs = performance.now() - began;
    await written;
  }

  /** Before the application ends: all is on disk when it returns. */
  flushAll(): void {
    for (const [runId, { writing }] of this.#held) if (writing) void this.flush(runId);
  }

  /** Before somebody else signs in: what their predecessor's runs still do is recorded nowhere. */
  close(): void {
    this.flushAll();
    this.#isClosed = true;
    for (const { retiring } of this.#held.values()) clearTimeout(retiring);
    this.#held.clear();
  }

  #begin({ id: runId, workflowId, startedAt, rerunOf }: RecordedRun): Held {
    const workflow = this.#lookups
      .values()
      .map((lookup) => lookup(workflowId))
      .find((found) => found !== undefined);
    const trace: RunTrace = {
      ...{ runId, workflowId, status: 'running', startedAt, nodes: {}, seatEvents: [] },
      totals: { tokensIn: 0, tokensOut: 0, costCny: 0 },
      retentionUntil: startedAt + RETENTION_MS,
      ...(workflow?.name && { workflowName: workflow.name }),
      ...(workflow?.templateId && { templateId: workflow.templateId }),
      ...(workflow?.authority && { authority: structuredClone(workflow.authority) }),
      ...(rerunOf && { rerunOf }),
    };
    const held = { recording: this.#recordingOf(trace), lastWriteMs: 0 };
    this.#held.set(runId, held);
    this.#needs.onBegin?.();
    return held;
  }

  /** The run didn't begin here: an earlier process may have written the first part of its trace. */
  #goOn(run: RecordedRun): Held {
    const held = this.#begin(run);
    held.joining = this.#attempt(async () => {
      const earlier = await this.#stored.read(run.id);
      if (earlier) held.recording.join(earlier);
    }).finally(() => {
      held.joining = undefined;
    });
    return held;
  }

  #recordingOf(trace: RunTrace): Recording {
    return new Recording(trace, (spent, model) => this.#priceOf(spent, model), this.#now);
  }

  /** By today's price, as everywhere that people see amounts. */
  #priceOf({ tokensIn, tokensOut, cacheReadTokens }: SpentTokens, named: string | undefined): StepUsage {
    const model = named || this.#needs.modelInUse?.();
    const price = model ? this.#needs.prices.resolvePricingDetailed(model).pricing : null;
    const cost = price ? costOf({ tokensIn, tokensOut, cachedTokens: cacheReadTokens }, price) : 0;
    return { tokensIn, tokensOut, costCny: inCny(cost), ...(cacheReadTokens && { cacheReadTokens }) };
  }

  #change(runId: string, change: (recording: Recording) => void): void {
    const recording = this.#held.get(runId)?.recording;
    if (!recording) return;
    const { tokensIn, tokensOut } = recording.trace.totals;
    change(recording);
    this.#writeLater(runId);
    const { totals } = recording.trace;
    if (totals.tokensIn === tokensIn && totals.tokensOut === tokensOut) return;
    for (const listener of this.#listeners) listener(runId);
  }

  #writeLater(runId: string): void {
    const held = this.#held.get(runId);
    if (!held) return;
    const pause = Math.max(WRITE_EVERY_MS, held.lastWriteMs * PAUSE_PER_WRITE);
    held.writing ??= setTimeout(() => void this.flush(runId), pause).unref();
  }

  async #retire(runId: string): Promise<void> {
    if (this.#held.get(runId)?.writing) await this.flush(runId);
    if (this.get(runId)?.status !== 'running') this.#held.delete(runId);
  }

  #try(work: () => void): void {
    if (this.#isClosed) return;
    try {
      work();
    } catch (error) {
      this.#needs.onError(error);
    }
  }

  async #attempt<Result>(work: () => Promise<Result>): Promise<Result | undefined> {
    try {
      return await work();
    } catch (error) {
      this.#needs.onError(error);
      return undefined;
    }
  }
}

const summaryOf = ({ runId, status, startedAt, completedAt, totals, rerunOf }: RunTrace): RunSummary =>
  present({
    ...{ runId, status, startedAt, completedAt, costCny: totals.costCny },
    tokens: totals.tokensIn + totals.tokensOut,
    rerunOf: rerunOf?.runId,
  });
