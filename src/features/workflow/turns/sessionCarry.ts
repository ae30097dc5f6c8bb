// Hands an agent's session on from one step to the next, when the same employee goes on in the same way: it still knows what it
// has read and done. The session waits until the first step has ended well; one that nobody takes is closed.

import type { EngineSession } from '../../../core/engines/session.ts';
import { isDataContractNode } from '../contract/contract.ts';
import type { NodeConfig, NodeType, WorkflowDefinition, WorkflowNode } from '../document/definition.ts';
import { graphOf } from '../document/graph.ts';
import type { CarriedSession } from './turn.ts';

const IDLE_MS = 10 * 60_000;
/** They hand on what they were given. */
const PASS_THROUGH: ReadonlySet<NodeType> = new Set(['human_confirm', 'branch', 'start', 'wait_until', 'tool_call']);

/** The steps whose results reach this one, also through steps that add nothing. */
export function directUpstreamIds(nodes: readonly WorkflowNode[], nodeId: string): string[] {
  const graph = graphOf(nodes);
  const found = new Set<string>();
  const waiting = [...graph.predecessorsOf(nodeId)];
  for (const node of waiting) {
    if (node.id === nodeId || found.has(node.id)) continue;
    found.add(node.id);
    if (PASS_THROUGH.has(node.type)) waiting.push(...graph.predecessorsOf(node.id));
  }
  return [...found];
}

/** The one step that may go on with this step's session. */
export function reusableSuccessor(
  workflow: Pick<WorkflowDefinition, 'agentMode' | 'nodes'> | undefined,
  nodeId: string | undefined,
): string | undefined {
  if (!workflow || !nodeId || workflow.agentMode === 'multi') return undefined;
  const graph = graphOf(workflow.nodes);
  const node = graph.byId.get(nodeId);
  const nextIds = new Set(node?.next.filter((id) => id !== ''));
  const [next] = graph.successorsOf(nodeId);
  if (!node || !next || nextIds.size !== 1 || graph.predecessorsOf(next.id).length !== 1) return undefined;
  const goesOn = [node, next].every(({ config, type }) => type === 'llm_call' && !isDataContractNode(config));
  return goesOn && node.config?.roleId && isAlike(node.config, next.config) ? next.id : undefined;
}

const isAlike = (one: NodeConfig, other: NodeConfig = {}): boolean =>
  (['roleId', 'model', 'modelTier', 'toolsets'] as const).every(
    (setting) => JSON.stringify(one[setting] ?? null) === JSON.stringify(other[setting] ?? null),
  );

/** What must be the same for a session to fit the next step. */
export interface SessionFit {
  readonly roleId: string;
  readonly model: string | undefined;
  readonly toolsets: readonly string[] | undefined;
  /** How much the employee may do unasked. */
  readonly mode: string | undefined;
  readonly folder: string | undefined;
}

export const sessionFitKey = ({ folder, mode, model, roleId, toolsets }: SessionFit): string =>
  JSON.stringify([roleId, model, toolsets ?? null, mode, folder]);

interface Held {
  readonly key: string;
  readonly carried: CarriedSession;
  readonly stopWaiting: () => void;
  /** The step before has ended well. */
  isReady: boolean;
}

export interface StepSessions {
  /** The session that was kept for this step, if it fits. */
  take(key: string): CarriedSession | undefined;
  /** Absent when no other step may go on with it. */
  readonly keep?: (key: string, carried: CarriedSession) => void;
}

/** By run. */
const carriesByRun = new Map<string, Set<NodeSessionCarry>>();

export class NodeSessionCarry {
  readonly #runId: () => string | undefined;
  /** By the step that may take it. */
  readonly #held = new Map<string, Held>();

  constructor(runId: () => string | undefined) {
    this.#runId = runId;
  }

  /** `signal` stops the whole run. */
  forNode(nodeId: string, nextId: string | undefined, signal: AbortSignal): StepSessions {
    const take = (key: string) => {
      const held = this.#release(nodeId);
      if (held?.isReady && held.key === key) return held.carried;
      if (held) endHeld(held);
      return undefined;
    };
    return nextId === undefined ? { take } : { take, keep: (key, carried) => this.#keep(nextId, key, carried, signal) };
  }

  /** The step before has ended well, and its result is kept. */
  commit(nextId: string): void {
    const held = this.#held.get(nextId);
    if (held) held.isReady = true;
  }

  /** Whether a session waits for the step. */
  has(nodeId: string): boolean {
    return this.#held.get(nodeId)?.isReady === true;
  }

  /** Nobody will take it. */
  drop(nodeId: string): void {
    const held = this.#release(nodeId);
    if (held) endHeld(held);
  }

  closeAll(): void {
    for (const nodeId of [...this.#held.keys()]) this.drop(nodeId);
  }

  #keep(nextId: string, key: string, carried: CarriedSession, signal: AbortSignal): void {
    this.drop(nextId);
    if (signal.aborted) {
      closeCarried(carried);
      return;
    }
    const drop = () => this.drop(nextId);
    const idle = setTimeout(drop, IDLE_MS).unref();
    signal.addEventListener('abort', drop, { once: true });
    const stopWaiting = () => {
      clearTimeout(idle);
      signal.removeEventListener('abort', drop);
    };
    this.#held.set(nextId, { key, carried, stopWaiting, isReady: false });
    const runId = this.#runId();
    if (runId) carriesByRun.set(runId, (carriesByRun.get(runId) ?? new Set()).add(this));
  }

  #release(nodeId: string): Held | undefined {
    const held = this.#held.get(nodeId);
    held?.stopWaiting();
    this.#held.delete(nodeId);
    return held;
  }
}

/** At the end of a run nobody goes on with its sessions. */
export function closeCarriedSessions(runId: string): void {
  for (const carry of carriesByRun.get(runId) ?? []) carry.closeAll();
  carriesByRun.delete(runId);
}

/** Its agent still knows what it did: a step that didn't end well may go on after a restart. */
export const closeCarried = ({ session }: CarriedSession): void => session.close();

/** The step has ended well, and nobody goes on with its session. */
export function endCarried({ forget, session }: CarriedSession): void {
  void session.closeAndWait().then(forget);
}

const endHeld = ({ carried, isReady }: Held): void => (isReady ? endCarried : closeCarried)(carried);

/** Whether the agent behind the session has the capability; nothing while that isn't known. */
export function runtimeSupports(
  session: Pick<EngineSession, 'getAgentCapabilities' | 'getKnownAgentCapabilities'>,
  capability: string,
): boolean | undefined {
  const known = session.getKnownAgentCapabilities();
  const capabilities = known.length > 0 ? known : session.getAgentCapabilities();
  return capabilities.length > 0 ? capabilities.includes(capability) : undefined;
}
