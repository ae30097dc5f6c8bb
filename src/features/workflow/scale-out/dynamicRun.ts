// What is said between a step and whoever runs its helpers, and how the helpers' reports are read.

import type { DynamicProgram } from '../../../../agent/contract.ts';
import { finiteNumber, isRecord, type Loose, list, present, record, text } from '../../../base/loose.ts';
import type { WorkflowRunId } from '../engine/run.ts';
import type { Guardrails } from './limits.ts';
import type { Shard } from './shards.ts';

export interface DynamicRunRequest {
  readonly ast: DynamicProgram;
  /** Shards in the order in which `shard_results` answers them. */
  readonly vars: { readonly shards: readonly Pick<Shard, 'label' | 'data'>[] };
  readonly guardrails: Guardrails;
  readonly signal: AbortSignal;
  /** Whose work it is: its rules say what helpers may do. */
  readonly approvalContext: { readonly runId: WorkflowRunId; readonly nodeId: string };
  /** What helpers finish is kept under this name, so that the same shards can go on after a crash. */
  readonly checkpointId: string;
  /** Names from earlier attempts at the same shards, the newest first. Nothing may be kept under them. */
  readonly resumeFrom?: string;
  readonly resumeFallbacks?: readonly string[];
  /** The name to go on from has changed. */
  onCheckpoint(name: string): void;
  onProgress(progress: DynamicRunProgress): void;
}

export interface DynamicRunProgress {
  readonly agents: readonly Loose[];
  /** Agents that are done. */
  readonly completed?: number;
  readonly failed?: number;
  readonly running?: number;
  /** Of the whole run, since it began. */
  readonly usage: TokenUsage;
}

/** `vars.shard_results` has an entry for each shard. What else counts: `agents`, `__usage` and `retry_blocked`. */
export type DynamicRunRecord = Loose;

export interface TokenUsage {
  readonly tokensIn: number;
  readonly tokensOut: number;
}

export const NO_USAGE: TokenUsage = { tokensIn: 0, tokensOut: 0 };

export const addUsage = (one: TokenUsage, other: TokenUsage): TokenUsage => ({
  tokensIn: one.tokensIn + other.tokensIn,
  tokensOut: one.tokensOut + other.tokensOut,
});

const amount = (value: unknown): number => Math.max(0, finiteNumber(value) ?? 0);

/** Nothing when it isn't one. */
export const usageIn = (value: unknown): TokenUsage | undefined =>
  isRecord(value) ? { tokensIn: amount(value.tokensIn), tokensOut: amount(value.tokensOut) } : undefined;

export function dynamicRunUsage(run: DynamicRunRecord): TokenUsage {
  return usageIn(run.__usage) ?? list(run.agents).map(agentUsage).reduce(addUsage, NO_USAGE);
}

function agentUsage(agent: unknown): TokenUsage {
  const { status, tokens } = record(agent);
  // Taken from an earlier run, which paid for it.
  if (status === 'cached') return NO_USAGE;
  if (!isRecord(tokens)) return { tokensIn: amount(tokens), tokensOut: 0 };
  return { tokensIn: amount(tokens.input), tokensOut: amount(tokens.output) };
}

const tokensOf = (agent: unknown): number => {
  const { tokensIn, tokensOut } = agentUsage(agent);
  return tokensIn + tokensOut;
};

export type ShardStatus = 'pending' | 'running' | 'completed' | 'failed';

export interface ShardState {
  readonly label: string;
  readonly status: ShardStatus;
  /** All of it came from an earlier attempt. */
  readonly reused?: boolean;
  readonly tokens?: number;
  readonly durationMs?: number;
  /** Counted from 0; only where there are several. */
  readonly stage?: number;
  /** Milliseconds since 1970. */
  readonly startedAt?: number;
  /** What its helper does right now. */
  readonly activity?: string;
}

const PIPELINE_LABEL = /^pipeline\[i(\d+)\]\[s(\d+)\]$/;

/** In the order of the shards; nothing when the agents don't tell whose they are. */
export function shardStatesFromAgents(
  shards: readonly Pick<Shard, 'label'>[],
  agents: readonly unknown[],
  stages: number,
): ShardState[] | undefined {
  const byShard = new Map<number, Map<number, Loose>>();
  for (const agent of agents.map(record)) {
    const [, shard, stage] = PIPELINE_LABEL.exec(text(agent.label)) ?? [];
    if (shard === undefined) continue;
    const ofShard = byShard.get(Number(shard)) ?? new Map<number, Loose>();
    byShard.set(Number(shard), ofShard.set(Number(stage), agent));
  }
  if (byShard.size === 0) return undefined;
  return shards.map(({ label }, at) => stateOf(label, byShard.get(at) ?? new Map(), Math.max(1, stages)));
}

function stateOf(label: string, byStage: ReadonlyMap<number, Loose>, stages: number): ShardState {
  const agents = [...byStage].toSorted(([a], [b]) => a - b).map(([, agent]) => agent);
  const statuses = agents.map((agent) => agent.status);
  const last = byStage.get(stages - 1)?.status;
  const isDone = last === 'completed' || last === 'cached';
  const reused = isDone && statuses.every((status) => status === 'cached');
  const status = statuses.some((one) => one === 'failed' || one === 'interrupted')
    ? 'failed'
    : isDone
      ? 'completed'
      : agents.length > 0
        ? 'running'
        : 'pending';
  const tokens = agents.reduce((sum, agent) => sum + tokensOf(agent), 0);
  const durationMs = agents.reduce((sum, agent) => sum + amount(agent.durationMs), 0);
  const startedAt = Math.min(...agents.map((agent) => amount(agent.startedAt) || Number.POSITIVE_INFINITY));
  const working = agents.findLast((agent) => agent.status === 'running' && text(agent.activity) !== '');
  return present({
    ...{ label, status, reused: reused || undefined },
    tokens: tokens > 0 || reused ? tokens : undefined,
    durationMs: durationMs || undefined,
    stage: stages > 1 && agents.length > 0 ? agents.length - 1 : undefined,
    startedAt: Number.isFinite(startedAt) ? startedAt : undefined,
    activity: status === 'running' && working ? text(working.activity) : undefined,
  } as ShardState);
}
