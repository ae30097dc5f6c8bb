// Looks after a run of helpers while it works: tells how it goes on, and stops it when it takes more than it may.

import type { DynamicAgent } from '../../../../agent/contract.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { headOf } from '../../../base/texts/clip.ts';
import { addUsage, type DynamicRunProgress, dynamicRunUsage, type TokenUsage } from '../scale-out/dynamicRun.ts';
import type { HelperRun } from './inFlight.ts';
import type { DynamicRunNeeds } from './needs.ts';
import { agentsOf, serviceClient, statusOf } from './service.ts';

const PROGRESS_POLL_MS = 2000;
const ACTIVITY_MAX_CHARS = 80;

export const totalOf = ({ tokensIn, tokensOut }: TokenUsage): number => tokensIn + tokensOut;

export interface WatchedRun {
  readonly run: HelperRun;
  readonly signal: AbortSignal;
  readonly onProgress: (progress: DynamicRunProgress) => void;
  /** The service knows the run: what is kept under its name can be gone on with. */
  readonly onSeen: () => void;
}

/** Until `result` has settled, or nobody wants it any more. */
export async function withProgressPolling<Result>(
  needs: DynamicRunNeeds,
  watched: WatchedRun,
  result: Promise<Result>,
): Promise<Result> {
  let isLooking = false;
  const timer = setInterval(async () => {
    // The timer does not wait for the last look: without this flag a look of more than two seconds
    // would overlap with the next.
    if (isLooking || watched.signal.aborted) return;
    isLooking = true;
    try {
      await look(needs, watched);
    } catch (error) {
      // A failed look costs one progress report and nothing else; the helpers' work goes on, and
      // the next tick tries again.
      needs.log.debug('scale-out', 'dynamic status poll skipped', { error: messageOf(error) });
    }
    isLooking = false;
  }, PROGRESS_POLL_MS);
  try {
    // The `await` matters: without it `finally` would stop the timer before the result is there.
    return await result;
  } finally {
    clearInterval(timer);
  }
}

async function look(needs: DynamicRunNeeds, { run, signal, onProgress, onSeen }: WatchedRun): Promise<void> {
  const report = await statusOf(serviceClient(needs), run.id);
  // It may have ended meanwhile.
  if (!report.agents || signal.aborted || !needs.helperRuns.inFlight.includes(run)) return;
  onSeen();
  noteAgents(run, agentsOf(report));
  onProgress(progressOf(run));
  // A run that is already being stopped still reports its progress, but is not judged again.
  if (run.stopReason) return;
  // Counts this round alone, without `before`: at a ceiling of 1000, 600 tokens in and 400 out are
  // enough to stop it.
  if (run.ceiling !== undefined && totalOf(run.live) >= run.ceiling) {
    const about = { runId: run.id, tokens: totalOf(run.live), ceiling: run.ceiling };
    needs.log.warn('scale-out', 'dynamic run crossed its token ceiling by app accounting; stopping this round', about);
    needs.helperRuns.requestStop(run.id, 'ceiling');
  } else if ((needs.helperRuns.ownerSpend(run.owner)?.remaining() ?? 1) <= 0) {
    // The money belongs to the owner, so all its runs stop, whereas the ceiling stops just this
    // one. No watcher or no limit counts as 1 left, and the helpers go on.
    needs.helperRuns.stopOwnerRuns(run.owner, 'spend_limit');
  }
}

export function noteAgents(run: HelperRun, agents: readonly DynamicAgent[]): void {
  run.agents = agents;
  // Worked out anew from the full list instead of added up, so the same report seen twice does not
  // count double.
  run.live = dynamicRunUsage({ agents });
}

function progressOf({ agents, before, live }: HelperRun): DynamicRunProgress {
  // "cached" counts as completed and "interrupted" as failed; an agent with any status not named
  // below appears in `agents` but in none of the counts.
  const count = (...statuses: readonly DynamicAgent['status'][]) =>
    agents.filter(({ status }) => statuses.includes(status)).length;
  return {
    completed: count('completed', 'cached'),
    failed: count('failed', 'interrupted'),
    running: count('running'),
    agents: agents.map(shownAgent),
    usage: addUsage(before, live),
  };
}

/** An agent as the engine and windows read it. */
export function shownAgent({ tokens, started_at, duration_seconds, ...agent }: DynamicAgent) {
  // A list of one agent, so that its tokens are split by the same rules as those of the whole run.
  const { tokensIn, tokensOut } = dynamicRunUsage({ agents: [{ ...agent, tokens }] });
  const activity = headOf((agent.activity ?? '').trim(), ACTIVITY_MAX_CHARS);
  // The service gives seconds, the windows get whole milliseconds: 1.5 becomes 1500. A blank
  // activity is left out.
  return {
    ...{ label: agent.label, status: agent.status, tokens: tokensIn + tokensOut, tokensIn, tokensOut },
    durationMs: Math.round(duration_seconds * 1000),
    startedAt: Math.round(started_at * 1000),
    ...(activity !== '' && { activity }),
  };
}
