// How a run ends: once, whoever ends it first. Its record says so before anybody hears of it.

import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import type { TelemetryClient } from '../../core/telemetry/tasks/client.ts';
import { closeCarriedSessions } from '../workflow/turns/sessionCarry.ts';
import type { RunCards } from './cards/runCards.ts';
import type { DependencyGate } from './dependencies/gate.ts';
import type { LiveUtterances } from './events/liveUtterances.ts';
import { type JudgingNeeds, judgeRun } from './judge.ts';
import type { StartedAttempt } from './start.ts';
import { type AfterRunNeeds, judgeAndSummarizeRun } from './steps.ts';
import type { TaskRun } from './taskRun.ts';

export interface RunEnd {
  readonly status: 'success' | 'failed' | 'cancelled';
  /** Why it failed. */
  readonly error?: string;
  /** The application, or the account's time in it, ended: the run goes on with the next start. */
  readonly interrupted?: boolean;
}

export interface EndingNeeds extends AfterRunNeeds, JudgingNeeds {
  readonly cards: Pick<RunCards, 'runEnded'>;
  readonly depGate: Pick<DependencyGate, 'dropRun'>;
  readonly liveUtterances: Pick<LiveUtterances, 'endOf'>;
  readonly notices: {
    notifyTaskRunFinished(run: {
      readonly conversationId: string;
      readonly title: string;
      readonly runId: string;
      readonly status: string;
      readonly durationMs: number;
    }): void;
  };
  readonly taskRecords?: Pick<TelemetryClient, 'finishRun'> | undefined;
  readonly log: Pick<Log, 'info' | 'warn'>;
  readonly now: () => number;
}

/**
 * `run.end()` lets only the first caller through. After it the order matters: first the record,
 * then letting go of what is kept for the run, then the event, and last what an interrupted run
 * doesn't get.
 */
export function finishRun(needs: EndingNeeds, attempt: StartedAttempt, { error, interrupted, status }: RunEnd): void {
  const { governance, requirements, run } = attempt;
  // Read before the run is ended; it goes into the record only if the run was interrupted.
  const resumeNodeId = run.resumeNodeId();
  // A second end, such as a cancel that comes after a failure, stops here and changes nothing.
  if (!run.end()) return;
  const { conversationId, runId, taskId, taskName } = run;
  const finishedAt = needs.now();
  // Whoever follows it in the chat reads there why nothing more comes.
  if (status === 'failed' && error) run.note(error);
  // The mark for resuming goes in together with the status, so the record doesn't show an
  // interrupted run as simply ended.
  run.progress.end(status, {
    finishedAt,
    ...(error && { error }),
    ...(interrupted && { interrupted, autoResumePending: true, resumeNodeId }),
  });
  // This and the next three calls stand before the early return below, so an interrupted run is
  // let go of here as well.
  needs.depGate.dropRun(runId);
  needs.cards.runEnded(runId);
  needs.liveUtterances.endOf(runId);
  closeCarriedSessions(runId);
  // Read only now, so that the event carries the states as they are after `progress.end`.
  const { nodeStates } = run.progress;
  if (status === 'success') run.emit({ kind: 'run-completed', nodeStates });
  else if (status === 'failed') run.emit({ kind: 'run-failed', nodeStates, error: error ?? '' });
  else run.emit({ kind: 'run-cancelled', nodeStates, ...(interrupted && { interrupted }) });
  // An interrupted run isn't over yet: telemetry, notice and judging would otherwise come now and
  // again at its real end.
  if (interrupted) return;

  needs.taskRecords?.finishRun(runId, status, error);
  const durationMs = finishedAt - run.prepared.startedAt;
  if (conversationId) {
    needs.notices.notifyTaskRunFinished({ conversationId, title: taskName, runId, status, durationMs });
  }
  needs.log.info('runOrchestrator', '任务 run 已结束', { taskId, runId, status, durationMs });
  // Judging is handed over as a function, so `judgeAndSummarizeRun` settles whether and when it
  // happens.
  judgeAndSummarizeRun(needs, status, runId, taskId, () => judgeRun(needs, run, governance, requirements));
}

/** Agents that work for the run stop at once; the engine only waits no longer for them. */
export function stopSessions({ log }: Pick<EndingNeeds, 'log'>, { runId, sessions }: TaskRun): void {
  // Each cancel has its own `try`, since one provider that throws mustn't keep the other sessions
  // from being stopped.
  for (const [sessionId, provider] of sessions) {
    try {
      provider.cancel(sessionId);
    } catch (error) {
      log.warn('runOrchestrator', 'cancel session 失败', { runId, sessionId, error: messageOf(error) });
    }
  }
  if (sessions.size > 0) log.info('runOrchestrator', '已中止活跃 session 子进程', { runId, count: sessions.size });
  // Emptied last because the count above needs the sessions; a second call then finds nothing to
  // cancel.
  sessions.clear();
}
