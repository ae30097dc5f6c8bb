// Has helpers do a request on this machine. Whatever ends a round early, a limit, the loss of the service, too little money,
// the next one goes on from what was finished, as long as it comes further and may spend more.

import { setTimeout as wait } from 'node:timers/promises';
import type { DynamicAgent } from '../../../../agent/contract.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { YelvoApiError } from '../../../core/runtime/serviceError.ts';
import {
  addUsage,
  type DynamicRunRecord,
  dynamicRunUsage,
  NO_USAGE,
  type TokenUsage,
} from '../scale-out/dynamicRun.ts';
import { orStopped, stoppedError } from '../stopped.ts';
import type { OwnerSpend } from './inFlight.ts';
import type { DynamicRunNeeds } from './needs.ts';
import { shownAgent, totalOf } from './progress.ts';
import { type LocalRunRequest, type RoundEnd, runRound } from './round.ts';
import { agentsOf, journalOf, serviceClient } from './service.ts';

/** After these a further round may bring more. */
const RUN_LIMIT_HITS: ReadonlySet<unknown> = new Set([
  ...['BudgetExhausted', 'AgentCapExceeded', 'RunTimeout'],
  'ServiceLost',
]);
const MAX_SOURCES = 11;
/** So long a service that starts, or comes back after a crash, is waited for. */
const SERVICE_WAIT_MS = 90_000;
const LOOK_MS = 250;
/** Rounds in a row in which the service was lost before anything was finished. */
const MAX_LOSSES = 3;

const SOURCE = 'scale-out';

interface Ended {
  readonly guardrail_hit?: unknown;
  readonly status?: unknown;
}

export const stoppedAtLimit = ({ guardrail_hit, status }: Ended): boolean =>
  status === 'guardrail_stopped' && RUN_LIMIT_HITS.has(guardrail_hit);

export interface LocalRunOptions {
  /** How many tokens may still be spent, after all that were. */
  readonly budgetLeft?: (spent: number) => number;
}

/** What fails says what it has cost until then. */
export async function localDynamicRun(
  needs: DynamicRunNeeds,
  request: LocalRunRequest,
  { budgetLeft }: LocalRunOptions = {},
): Promise<DynamicRunRecord> {
  const { approvalContext, resumeFallbacks = [], resumeFrom, signal } = request;
  const spend = needs.helperRuns.ownerSpend(approvalContext.runId);
  const finished = new Map<string, DynamicAgent>();
  let sources = resumeFrom === undefined ? [] : [resumeFrom, ...resumeFallbacks];
  let { tokenCeiling } = request.guardrails;
  let id = request.checkpointId;
  let total = NO_USAGE;
  let kept = 0;
  let losses = 0;
  for (;;) {
    await serviceReady(needs, signal);
    const end = await runRound(needs, request, { id, sources, before: total, tokenCeiling });
    total = addUsage(total, dynamicRunUsage({ agents: end.agents }));
    for (const agent of agentsOf(end)) if (agent.status === 'completed') finished.set(agent.label, agent);
    const last = () => finalRecord(end, finished, total);
    if (!stoppedAtLimit(end)) return last();

    const isGranted = await mayCostMore(end, spend, signal, total);
    const left = budgetLeft?.(totalOf(total)) ?? Number.POSITIVE_INFINITY;
    if (left <= 0) return last();
    tokenCeiling = Math.min(tokenCeiling, left);
    const known = Math.max(kept, end.replayed ?? 0);
    kept = await finishedIn(needs, end.run_id, signal);
    losses = end.guardrail_hit === 'ServiceLost' && kept <= known ? losses + 1 : 0;
    const isFutile = kept <= known && !isGranted && (losses === 0 || losses >= MAX_LOSSES);
    if (isFutile) return last();

    const about = { runId: end.run_id, hit: end.guardrail_hit, appStop: end.__appStop, journal: kept };
    needs.log.info(SOURCE, 'dynamic run hit a run limit; continuing from checkpoint', about);
    sources = [end.run_id, ...sources.filter((source) => source !== end.run_id)].slice(0, MAX_SOURCES);
    id = `shards-${crypto.randomUUID()}`;
  }
}

/** True when a person had to be asked, and said yes. */
async function mayCostMore(
  { __appStop }: RoundEnd,
  spend: OwnerSpend | undefined,
  signal: AbortSignal,
  total: TokenUsage,
): Promise<boolean> {
  if (__appStop !== 'spend_limit' && (spend?.remaining() ?? 1) > 0) return false;
  const isGranted = await orStopped(signal, spend?.decide() ?? Promise.resolve(false)).catch(() => false);
  if (isGranted) return true;
  throw Object.assign(stoppedError(), { __dynamicUsage: total, __workflowNoRetry: true });
}

/** How much has been finished under this name. */
async function finishedIn(needs: DynamicRunNeeds, runId: string, signal: AbortSignal): Promise<number> {
  const endsAt = performance.now() + SERVICE_WAIT_MS;
  for (;;) {
    await serviceReady(needs, signal);
    try {
      return (await journalOf(serviceClient(needs), runId)).length;
    } catch (error) {
      // That it has died may not be known yet.
      const mayComeBack = error instanceof YelvoApiError && error.status === 0 && performance.now() < endsAt;
      if (!mayComeBack) {
        const about = { runId, error: messageOf(error) };
        needs.log.warn(SOURCE, 'dynamic run journal unavailable; not continuing', about);
        return 0;
      }
    }
    await orStopped(signal, wait(LOOK_MS));
  }
}

/** Whoever needs it afterwards says why it isn't there. */
async function serviceReady({ service }: DynamicRunNeeds, signal: AbortSignal): Promise<void> {
  const endsAt = performance.now() + SERVICE_WAIT_MS;
  while (['starting', 'crashed'].includes(service()?.getStatus() ?? '') && performance.now() < endsAt) {
    await orStopped(signal, wait(LOOK_MS));
  }
  if (signal.aborted) throw stoppedError();
}

/** Of agents that an earlier round paid for, it says what they took there. */
function finalRecord(end: RoundEnd, finished: ReadonlyMap<string, DynamicAgent>, total: TokenUsage): DynamicRunRecord {
  const agents = agentsOf(end).map((agent) => (agent.status === 'cached' && finished.get(agent.label)) || agent);
  return { ...end, agents: agents.map(shownAgent), __usage: total };
}
