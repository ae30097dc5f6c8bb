// The trace of one run in memory, while it grows.

import { type Loose, list, present, record, text } from '../../../base/loose.ts';
import { clip, clipVariable, findSecretLeaks, isBookkeeping, MAX_TEXT } from './clip.ts';
import {
  inCny,
  type RunTrace,
  type TracedAttempt,
  type TracedFlag,
  type TracedNode,
  type TracedScaleOut,
  type TracedSeatEvent,
} from './runTrace.ts';
import { type ScaleOutEvent, ScaleOutUsage, type SpentTokens } from './scaleOutUsage.ts';

const MAX_ATTEMPTS = 20;
const MAX_FLAGS = 50;
const MAX_SEAT_EVENTS = 2000;
const MAX_SCALE_OUT_EVENTS = 100;
const MAX_ERROR = 8000;
const MAX_NOTE = 2000;
/** Of a variable. All of an attempt share `MAX_SNAPSHOT`, down to the smallest. */
const MAX_SNAPSHOT_VALUE = 1000;
const MIN_SNAPSHOT_VALUE = 100;
const MAX_SNAPSHOT = 20_000;
/** Of all texts. Beyond it only the beginnings of further results are kept, and no variables. */
const MAX_TRACE = 1_000_000;
const MAX_TEXT_BEYOND = 500;

export interface RecordedStep {
  readonly id: string;
  readonly name?: string | undefined;
  readonly type?: string | undefined;
  readonly config?: object | undefined;
}

export interface ModelCall extends SpentTokens {
  readonly prompt?: string | undefined;
}

export interface StepUsage {
  tokensIn: number;
  tokensOut: number;
  costCny: number;
  cacheReadTokens?: number;
}

export type PriceOf = (spent: SpentTokens, model: string | undefined) => StepUsage;

/**
 * Each method writes straight into `trace`, so whoever holds that object sees the run grow. Events
 * go to the newest attempt of a step: `nodeEntered` opens it, the calls in between add to it, and
 * `nodeCompleted`, `nodeFailed` or `nodeRerun` close it.
 */
export class Recording {
  readonly trace: RunTrace;
  readonly #priceOf: PriceOf;
  readonly #now: () => number;
  readonly #scaleOut = new ScaleOutUsage();
  /** Most stay as they were from step to step. */
  readonly #variables = new Map<string, { readonly value: unknown; readonly max: number; readonly kept: string }>();
  /**
   * Characters of the variables, outputs and prompts kept by this instance. It only grows: texts
   * of dropped attempts and replaced prompts stay counted, and what `join` brings in is not added.
   */
  #size = 0;

  constructor(trace: RunTrace, priceOf: PriceOf, now: () => number) {
    this.trace = trace;
    this.#priceOf = priceOf;
    this.#now = now;
  }

  /** Puts what an earlier process recorded of the run in front. */
  join({ nodes, seatEvents, totals }: RunTrace): void {
    // Where both know a step, the earlier process's fields win and its attempts come first, so the
    // newest stays last, where `at(-1)` looks for it.
    const { trace } = this;
    for (const [id, earlier] of Object.entries(nodes)) {
      const attempts = earlier.attempts.flatMap((attempt) => cutShort(attempt));
      trace.nodes[id] = { ...earlier, attempts: [...attempts, ...(trace.nodes[id]?.attempts ?? [])] };
    }
    trace.seatEvents.unshift(...seatEvents);
    addUsage(trace.totals, totals);
  }

  /** A run that had ended may go on. */
  goOn(): void {
    // A run that is still going must return here, or the loop below would mark its working
    // attempts as failed.
    if (this.trace.status === 'running') return;
    this.trace.status = 'running';
    delete this.trace.completedAt;
    delete this.trace.error;
    // What still worked when the run ended had no end of its own.
    for (const { attempts } of Object.values(this.trace.nodes)) {
      const last = attempts.at(-1);
      if (last?.status === 'running') last.status = 'failed';
    }
  }

  nodeEntered(step: RecordedStep, variables: Loose): void {
    const { attempts } = this.#nodeOf(step);
    attempts.push({ startedAt: this.#now(), status: 'running', ...this.#snapshot(variables) });
    // Drops the oldest: with 21 attempts one goes. Below the limit the count is negative, which
    // `splice` takes as 0.
    attempts.splice(0, attempts.length - MAX_ATTEMPTS);
    // Helpers' batches start again from zero with the attempt. Were an old sum of 500 tokens still
    // remembered, a new report of 300 would count as nothing.
    this.#scaleOut.forget(step.id);
  }

  nodeCompleted(step: RecordedStep, output: unknown, durationMs?: number): void {
    Object.assign(this.#settled(step, durationMs), { status: 'done', output: this.#keep(output) });
  }

  nodeFailed(step: RecordedStep, error: string, durationMs?: number): void {
    Object.assign(this.#settled(step, durationMs), { status: 'failed', error: clip(error, MAX_ERROR) });
  }

  /** `feedback` says what is to be done differently. */
  nodeRerun(step: RecordedStep, feedback: string | undefined): void {
    const attempt = this.#nodeOf(step).attempts.at(-1);
    // An attempt that has already ended keeps its end and its result.
    if (attempt?.status !== 'running') return;
    Object.assign(attempt, { status: 'rerun', completedAt: this.#now() });
    if (feedback) attempt.note = clip(feedback, MAX_NOTE);
  }

  dataCheck(step: RecordedStep, ok: boolean, problems: readonly string[]): void {
    const attempt = this.#currentAttempt(step.id);
    if (attempt) attempt.dataCheck = { ok, problems: problems.map((problem) => clip(problem, MAX_NOTE)) };
  }

  scaleOut(nodeId: string, event: ScaleOutEvent): void {
    const attempt = this.#currentAttempt(nodeId);
    // Progress reports are left out of the list, but what they used is still counted below.
    if (attempt && event.phase !== 'batch_progress') {
      attempt.scaleOut = [...(attempt.scaleOut ?? []), figuresOf(event)].slice(-MAX_SCALE_OUT_EVENTS);
    }
    this.countScaleOut(nodeId, event);
  }

  /**
   * An event can give two amounts, the batch's increase and the planning, and each is priced by
   * its own model. A batch that reports 100 and then 250 tokens adds 100 and then 150.
   */
  countScaleOut(nodeId: string, event: ScaleOutEvent): void {
    for (const spent of this.#scaleOut.count(nodeId, event)) this.spend(nodeId, spent);
  }

  seatEvent(event: TracedSeatEvent): void {
    if (this.trace.seatEvents.length < MAX_SEAT_EVENTS) this.trace.seatEvents.push(event);
  }

  /**
   * A later prompt replaces the earlier one, while a call without a prompt leaves it in place. The
   * tokens are added either way.
   */
  noteCall(nodeId: string, call: ModelCall): void {
    const attempt = this.#currentAttempt(nodeId);
    if (attempt && call.prompt !== undefined) attempt.prompt = this.#keep(call.prompt);
    this.spend(nodeId, call);
  }

  spend(nodeId: string, spent: SpentTokens): void {
    const attempt = this.#currentAttempt(nodeId);
    // The price follows the model named with the tokens, then the one that answered last in this
    // attempt, then the one from the step's settings.
    const usage = this.#priceOf(spent, spent.model ?? attempt?.model ?? this.trace.nodes[nodeId]?.model);
    addUsage(this.trace.totals, usage);
    // The run's totals have grown by now, so tokens of a step without an attempt still count for
    // the run.
    if (!attempt) return;
    addUsage(attempt, usage);
    // Set after pricing, it becomes the fallback for later amounts that name no model.
    if (spent.model) attempt.model = spent.model;
  }

  /** All attempts at a step together. */
  usageOf(nodeId: string): StepUsage | undefined {
    const node = this.trace.nodes[nodeId];
    const sum: StepUsage = { tokensIn: 0, tokensOut: 0, costCny: 0 };
    for (const attempt of node?.attempts ?? []) addUsage(sum, attempt);
    return node && sum;
  }

  noteSession(nodeId: string, sessionId: string, midTurnPersist: boolean): void {
    const attempt = this.#currentAttempt(nodeId);
    if (!attempt) return;
    // The mark belongs to one session, so another id clears it. Within the same session a later
    // `false` doesn't take it back.
    if (attempt.sessionId !== sessionId) delete attempt.midTurnPersist;
    attempt.sessionId = sessionId;
    if (midTurnPersist) attempt.midTurnPersist = true;
  }

  flag(nodeId: string, findings: readonly TracedFlag[], source?: string): void {
    const attempt = this.#currentAttempt(nodeId);
    if (!attempt || findings.length === 0) return;
    const flags = findings.map(({ level, code, message, sample }): TracedFlag => {
      const excerpt = sample && { sample: clip(sample, 200) };
      return { level, code, message: clip(message, 500), ...excerpt, ...(source && { source }) };
    });
    // Here the first ones stay and later ones are dropped, unlike `scaleOut`, which keeps the
    // latest.
    attempt.flags = [...(attempt.flags ?? []), ...flags].slice(0, MAX_FLAGS);
  }

  /** Gives the names of variables that held a secret. */
  finish(
    status: Exclude<RunTrace['status'], 'running'>,
    { error, completedAt = this.#now(), variables = {} }: RunEnd,
  ): readonly string[] {
    const { trace } = this;
    const secretLeaks = findSecretLeaks(variables);
    Object.assign(trace, { status, completedAt, ...(secretLeaks.length > 0 && { secretLeaks }) });
    // Measured from the run's first start, so the time between an end and a `goOn` is included.
    trace.totals.durationMs = completedAt - trace.startedAt;
    if (error) trace.error = clip(error, MAX_ERROR);
    return secretLeaks;
  }

  /**
   * Settings are read when the step is first seen; a later `config` for the same id changes
   * nothing. An empty name gives way to the id, just as a missing one does.
   */
  #nodeOf({ id, name = id, type = '', config }: RecordedStep): TracedNode {
    const known = this.trace.nodes[id];
    if (known) return known;
    const { roleId, model, toolsets, provenance } = record(config);
    const node: TracedNode = present({
      ...{ nodeId: id, name: name || id, type, provenance },
      roleId: text(roleId) || undefined,
      model: text(model) || undefined,
      toolsets: Array.isArray(toolsets) ? list(toolsets).map(String) : undefined,
      attempts: [],
    } as unknown as TracedNode);
    this.trace.nodes[id] = node;
    return node;
  }

  #currentAttempt(nodeId: string): TracedAttempt | undefined {
    return this.trace.nodes[nodeId]?.attempts.at(-1);
  }

  #settled(step: RecordedStep, durationMs: number | undefined): TracedAttempt {
    const { attempts } = this.#nodeOf(step);
    const now = this.#now();
    // A step may end without having been entered. It then gets an attempt that starts now, with a
    // duration of 0 unless the caller gives one.
    const attempt = attempts.at(-1) ?? { startedAt: now, status: 'running' };
    if (attempts.length === 0) attempts.push(attempt);
    return Object.assign(attempt, { completedAt: now, durationMs: durationMs ?? now - attempt.startedAt });
  }

  #snapshot(variables: Loose): Pick<TracedAttempt, 'variables'> {
    if (this.#size > MAX_TRACE) return {};
    const names = Object.keys(variables).filter((name) => !isBookkeeping(name));
    let share = MAX_SNAPSHOT_VALUE;
    // Halves the share until all variables fit: 30 of them at 1000 would be 30,000 characters, so
    // each gets 500, together 15,000.
    while (share > MIN_SNAPSHOT_VALUE && share * names.length > MAX_SNAPSHOT) share /= 2;
    return {
      variables: Object.fromEntries(names.map((name) => [name, this.#keepVariable(name, variables[name], share)])),
    };
  }

  #keepVariable(name: string, value: unknown, max: number): string {
    const last = this.#variables.get(name);
    // Values are compared by identity, not by content, which spares clipping big ones again at
    // each step. The share must match too, since it decides where the text was cut.
    const isSame = last !== undefined && last.value === value && last.max === max;
    const kept = isSame ? last.kept : clipVariable(name, value, max);
    if (!isSame) this.#variables.set(name, { value, max, kept });
    this.#size += kept.length;
    return kept;
  }

  #keep(value: unknown): string {
    // The size is checked before this text is added, so the one that crosses the limit is still
    // kept at full length.
    const kept = clip(value, this.#size > MAX_TRACE ? MAX_TEXT_BEYOND : MAX_TEXT);
    this.#size += kept.length;
    return kept;
  }
}

export interface RunEnd {
  readonly error?: string | undefined;
  readonly completedAt?: number | undefined;
  readonly variables?: Loose | undefined;
}

/**
 * Changes `sum` in place and takes missing figures as 0, so it serves totals and fresh attempts
 * alike. Costs are rounded after each addition: 0.1 + 0.2 becomes 0.3, not 0.30000000000000004.
 */
function addUsage(sum: Partial<StepUsage>, { tokensIn = 0, tokensOut = 0, costCny = 0, ...more }: Partial<StepUsage>) {
  sum.tokensIn = (sum.tokensIn ?? 0) + tokensIn;
  sum.tokensOut = (sum.tokensOut ?? 0) + tokensOut;
  sum.costCny = inCny((sum.costCny ?? 0) + costCny);
  if (more.cacheReadTokens) sum.cacheReadTokens = (sum.cacheReadTokens ?? 0) + more.cacheReadTokens;
}

/** An attempt that ended with its process. Where nothing had happened yet, the next one is the same attempt. */
function cutShort(attempt: TracedAttempt): TracedAttempt[] {
  if (attempt.status !== 'running') return [attempt];
  // The empty list makes `flatMap` in `join` drop the attempt. Tokens or a session are the signs
  // that something had happened.
  return attempt.tokensIn || attempt.sessionId ? [{ ...attempt, status: 'failed' }] : [];
}

/**
 * Besides the phase, only numbers and booleans pass. Texts and objects, such as `usage`, stay out
 * of the trace.
 */
const figuresOf = ({ phase, ...fields }: ScaleOutEvent): TracedScaleOut => ({
  phase,
  ...Object.fromEntries(Object.entries(fields).filter(([, value]) => ['number', 'boolean'].includes(typeof value))),
});
