// Watches over the steps of one run: what each of them uses, changes and is worth. All of it is kept with the run, so that
// a restart, a later run and the run's verdict go on from it.

import { headOf } from '../../../base/texts/clip.ts';
import { type I18nMsg, renderI18nMsg } from '../../../base/texts/messages.ts';
import type { NodeVerdict } from '../../../bridge/requests/taskRuns.ts';
import type { NodeType, WorkflowNode } from '../../workflow/document/definition.ts';
import { whenStopped } from '../../workflow/stopped.ts';
import { makeVerdict } from '../acceptance/acceptance.ts';
import type { NodeAttempt } from './attempt.ts';
import { type AdoptOptions, carriedState, freshState } from './carriedState.ts';
import { isGovernedNode } from './governed.ts';
import { GOV_FLAGS_MAX } from './limits.ts';
import { limitsOf, zeroMeter } from './meter.ts';
import type { GovernanceNeeds } from './needs.ts';
import { finishSnapshot, type Manifest, takeSnapshot } from './snapshot.ts';
import type { GovState, MeterRecord } from './state.ts';
import { writtenBy } from './stepFiles.ts';
import { ToolMemory } from './toolMemory.ts';

export { withNodeGovernance } from './governedSteps.ts';

const METER_EMIT_INTERVAL_MS = 1000;
const MAX_TEXT_CHARS = 500;
/** They change no files, and may take days. */
const WRITES_NOTHING: ReadonlySet<NodeType> = new Set(['start', 'end', 'human_confirm', 'branch', 'wait_until']);

export class RunGovernance {
  readonly needs: GovernanceNeeds;
  state: GovState = freshState();
  /** The run goes on with one of which nothing was kept. */
  legacy = false;
  toolMemory: ToolMemory;
  readonly #attempts = new Map<string, NodeAttempt>();
  readonly #atWork = new Set<string>();
  /** The run's folder before helpers began with a step: the turn of their employee comes later. */
  readonly #sharedSince = new Map<string, ReturnType<typeof takeSnapshot>>();
  readonly #shownAt = new Map<string, number>();
  #gate: PromiseWithResolvers<void> | undefined;

  constructor(needs: GovernanceNeeds) {
    this.needs = needs;
    this.toolMemory = this.#openToolMemory();
  }

  /** Goes on with what an earlier run, or this one before a restart, has kept. */
  adopt(stored: unknown, options: AdoptOptions): void {
    const carried = carriedState(stored, options);
    this.legacy = !carried;
    this.state = carried ?? freshState();
    this.toolMemory = this.#openToolMemory();
    for (const node of this.needs.workflow.nodes) {
      if (!options.completedNodes.includes(node.id) || !isGovernedNode(node) || this.state.verdicts[node.id]) continue;
      this.state.verdicts[node.id] = makeVerdict(node.id, 'not_checked', 0, Date.now());
    }
    this.persist(true);
  }

  nodeEntered(nodeId: string): void {
    this.#sharedSince.delete(nodeId);
    const node = this.#node(nodeId);
    if (!node || WRITES_NOTHING.has(node.type)) return;
    this.#atWork.add(nodeId);
    if (this.#atWork.size < 2) return;
    for (const attempt of this.#attempts.values()) attempt.overlapped = true;
  }

  nodeLeft(nodeId: string): void {
    this.#sharedSince.delete(nodeId);
    this.#atWork.delete(nodeId);
  }

  /** A step may fail after its employee was done, for example when its data don't add up. */
  nodeFailed(nodeId: string, error: string): void {
    this.nodeLeft(nodeId);
    const verdict = this.state.verdicts[nodeId];
    if (!verdict || verdict.status === 'failed') return;
    const reason = headOf(error.trim(), MAX_TEXT_CHARS);
    const missing = [reason, ...verdict.missing.filter((entry) => entry !== reason)].filter(Boolean);
    this.recordVerdict({ ...verdict, status: 'failed', missing });
  }

  /** No further step begins; those at work go on. */
  pause(): void {
    this.#gate ??= Promise.withResolvers();
  }

  resume(): void {
    this.#gate?.resolve();
    this.#gate = undefined;
  }

  /** Rejects when the run is stopped meanwhile. */
  async waitIfPaused(signal: AbortSignal): Promise<void> {
    const { stopped, stopWaiting } = whenStopped(signal);
    try {
      while (this.#gate) await Promise.race([this.#gate.promise, stopped]);
    } finally {
      stopWaiting();
    }
  }

  persist(important = false): void {
    quietly(() => this.needs.persist(this.state, important));
  }

  flag(nodeId: string, code: string, text: string): void {
    const flag = { code, text: headOf(text, MAX_TEXT_CHARS) };
    this.state.flags = [...this.state.flags, { nodeId, ...flag, at: Date.now() }].slice(-GOV_FLAGS_MAX);
    quietly(() => this.needs.emitEvent({ kind: 'governance-flag', nodeId, flag }));
    quietly(() => this.needs.traceFlag(nodeId, flag));
    this.persist(code === 'external_executed');
  }

  publishMeter(nodeId: string, meter: MeterRecord, force = false): void {
    const now = Date.now();
    if (!force && now - (this.#shownAt.get(nodeId) ?? 0) < METER_EMIT_INTERVAL_MS) return;
    this.#shownAt.set(nodeId, now);
    const { steps, tools, machineMs } = meter;
    const shown = { steps, tools, machineMs, limits: limitsOf(meter) };
    quietly(() => this.needs.emitEvent({ kind: 'node-meter', nodeId, meter: shown }));
  }

  recordVerdict(verdict: NodeVerdict): void {
    const { nodeId } = verdict;
    this.state.verdicts[nodeId] = verdict;
    this.persist(true);
    quietly(() => this.needs.emitEvent({ kind: 'node-verdict', nodeId, nodeVerdict: verdict }));
    const statuses = Object.entries(this.state.verdicts).map(([id, { status }]) => [id, status] as const);
    quietly(() => this.needs.recordVerdicts(Object.fromEntries(statuses)));
  }

  /** `note` says what it lacked. */
  markSkipped(nodeId: string, note: string): void {
    const missing = note.trim() === '' ? [] : [note.trim()];
    this.recordVerdict(makeVerdict(nodeId, 'skipped', 0, Date.now(), undefined, { missing }));
  }

  /** A line of the system in the run's transcript. */
  say(nodeId: string, ...lines: readonly I18nMsg[]): void {
    const content = lines.map((line) => renderI18nMsg(line)).join('\n');
    quietly(() => this.needs.note(nodeId, content, lines));
  }

  /** Helpers are about to work on a step: what they change counts as the step's own. */
  async beginSharing({ id }: WorkflowNode): Promise<void> {
    const taken = this.#sharedSince.get(id) ?? this.#snapshot(id);
    this.#sharedSince.set(id, taken);
    await taken;
  }

  #snapshot(nodeId: string): ReturnType<typeof takeSnapshot> {
    return takeSnapshot(this.needs.runDir(), nodeId, (this.state.snapshots[nodeId]?.attempt ?? 0) + 1);
  }

  /** An attempt at a step, until `finish`. */
  async begin(node: WorkflowNode, signal: AbortSignal, anchor: string | undefined): Promise<NodeAttempt> {
    const { id } = node;
    const before = await (this.#sharedSince.get(id) ?? this.#snapshot(id));
    const number = before?.attempt ?? (this.state.snapshots[id]?.attempt ?? 0) + 1;
    const meter = zeroMeter();
    this.state.meters[id] = meter;
    const attempt: NodeAttempt = {
      ...{ node, signal, meter, anchor, before, attempt: number },
      overlapped: this.#atWork.size > 1 || this.#attempts.size > 0,
      ...{ toolCalls: [], priorText: '', declared: [], hasMendedGaps: false },
    };
    for (const other of this.#attempts.values()) other.overlapped = true;
    this.#attempts.set(id, attempt);
    return attempt;
  }

  /** Notes what the step changed, so that it can be taken back. Once for each attempt. */
  async finish(attempt: NodeAttempt): Promise<Manifest | undefined> {
    const { before, node, overlapped } = attempt;
    if (this.#attempts.get(node.id) !== attempt) return undefined;
    this.#attempts.delete(node.id);
    const manifest =
      before &&
      (await finishSnapshot(before, {
        ...{ written: writtenBy(attempt), overlapped },
        keepsCopies: this.#sharedSince.has(node.id),
      }));
    if (manifest) this.state.snapshots[node.id] = { attempt: attempt.attempt, manifest: manifest.file };
    this.persist(true);
    return manifest;
  }

  /** Nothing for steps that aren't governed, and for other runs. */
  attemptAt(nodeId: string, runId: string | undefined): NodeAttempt | undefined {
    return runId === undefined || runId === this.needs.runId() ? this.#attempts.get(nodeId) : undefined;
  }

  get attempts(): readonly NodeAttempt[] {
    return [...this.#attempts.values()];
  }

  #node(nodeId: string): WorkflowNode | undefined {
    return this.needs.workflow.nodes.find(({ id }) => id === nodeId);
  }

  #openToolMemory(): ToolMemory {
    return new ToolMemory(this.state.toolMemory, () => this.needs.runDir());
  }
}

/** Whoever only hears of a step's work must not end it. */
function quietly(tell: () => void): void {
  try {
    tell();
  } catch {
    // They learn of it with the next event.
  }
}
