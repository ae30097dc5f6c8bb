// Stops what a conversation is doing. What the agent has said and done by then stays in the transcript, marked as stopped;
// what waited to be sent or decided is dropped. Nothing that goes wrong on the way keeps the agent from being stopped.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { t } from '../../../base/texts/translate.ts';
import type { ApprovalGate } from '../../../core/approvals/gate/gate.ts';
import { mapGoalPayload } from '../../../core/engines/protocol/goal.ts';
import { type ControlEndpoint, postSessionGoal } from '../../../core/engines/worker/controls.ts';
import type { ConversationHooks } from '../context/hooks.ts';
import { transcriptRefOf } from '../conversation.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { TranscriptStore } from '../transcripts/transcriptStore.ts';
import type { FollowUps } from './followUps.ts';
import type { StopResult } from './orchestrator.ts';
import type { Permissions } from './questions/permissions.ts';
import { type CutOffReason, cutOffLine, noReplyLine, partialReply, unreadFact } from './reply/cutOffLine.ts';
import type { RunningTurn, RunningTurns } from './runningTurns.ts';
import type { Steering } from './steering/steering.ts';
import type { SteerText } from './steering/steerQueue.ts';
import type { ConversationEvents } from './windows/conversationEvents.ts';
import type { StreamPushes } from './windows/streamPushes.ts';

export interface FlushNeeds {
  readonly turns: RunningTurns;
  readonly conversations: Pick<ConversationStore, 'get' | 'appendMessage' | 'setStatus'>;
  readonly transcripts: Pick<TranscriptStore, 'appendUtterance'>;
  readonly permissions: Pick<Permissions, 'closeOpenRequests'>;
  readonly log: Log;
}

export interface StopNeeds extends FlushNeeds {
  readonly steering: Pick<Steering, 'drop'>;
  readonly followUps: Pick<FollowUps, 'cancel'>;
  readonly gate: Pick<ApprovalGate, 'revokeConversationApprovals' | 'revokePendingApprovals'>;
  readonly hooks: Pick<ConversationHooks, 'notifyConversationHook'>;
  readonly events: Pick<ConversationEvents, 'track' | 'emitConversationRuntimeEvent'>;
  readonly pushes: Pick<StreamPushes, 'emitTyping'>;
  /** Where the goals of conversations are kept that the runtime service carries. */
  readonly runtime: ControlEndpoint;
  /** Ends what the sessions do in the embedded browser, and the leave that they got there. */
  readonly stopBrowsing?: (conversationId: string, sessionIds: readonly string[]) => Promise<unknown>;
  /** Cancels what the task's workflow is doing; gives the run's id. */
  readonly cancelTaskRun?: (taskId: string) => Promise<string | undefined>;
}

export interface StopOptions {
  /** Only the conversation's own turn ends. */
  readonly keepWorkflowRun?: boolean;
}

export async function stopConversation(
  needs: StopNeeds,
  conversationId: string,
  { keepWorkflowRun = false }: StopOptions = {},
): Promise<StopResult> {
  const { turns, steering, followUps, gate, hooks, pushes, stopBrowsing } = needs;
  const running = [turns.autonomous.get(conversationId), turns.user.get(conversationId)].filter((turn) => !!turn);
  void pauseGoalOnStop(needs, conversationId);
  const unread = steering.drop(conversationId);
  followUps.cancel(conversationId);
  if (running.length === 0) noteUnread(needs, unread, 'stop');
  for (const turn of running) await flushAndCancel(needs, conversationId, turn, 'stop', unread);

  const sessionIds = turns.sessionsOf(conversationId);
  const withdrawn = t('这个请求已失效（回合已结束）');
  gate.revokeConversationApprovals({ conversationId, sessionIds }, withdrawn);
  gate.revokePendingApprovals({ conversationId, toolNamePrefix: 'browser.' }, withdrawn);
  stopBrowsing?.(conversationId, sessionIds).catch(() => {}); // it ends with its session at the latest
  const stoppedTurn = running.length > 0;
  if (stoppedTurn) hooks.notifyConversationHook('interrupt', { conversationId });
  const stoppedWorkflowRun = keepWorkflowRun ? null : await stopWorkflowRun(needs, conversationId);
  if (stoppedTurn) await coolDown(needs, conversationId);
  pushes.emitTyping(conversationId, false, running.at(-1)?.speakerName ?? '');
  return { stoppedTurn, stoppedWorkflowRun };
}

async function stopWorkflowRun(
  { conversations, cancelTaskRun, log }: StopNeeds,
  conversationId: string,
): Promise<string | null> {
  try {
    const taskId = (await conversations.get(conversationId))?.taskId;
    return (taskId && (await cancelTaskRun?.(taskId))) || null;
  } catch (error) {
    log.warn('conversation', '[stop] workflow cancel 失败', { conversationId, error: messageOf(error) });
    return null;
  }
}

/** Unless somebody has written again already. */
async function coolDown({ turns, conversations }: StopNeeds, conversationId: string): Promise<void> {
  const status = (await conversations.get(conversationId))?.status;
  const isOver = (status === 'active' || status === 'wait_user') && !turns.of(conversationId);
  if (isOver) await conversations.setStatus(conversationId, 'cooling');
}

export interface SaveNeeds extends FlushNeeds {
  readonly steering: Pick<Steering, 'drop' | 'waiting'>;
}

/** No turn ran that would have a line for it. */
function noteUnread({ transcripts }: FlushNeeds, unread: readonly SteerText[], reason: CutOffReason): void {
  const [first] = unread;
  if (first) transcripts.appendUtterance(first.transcriptRef, noReplyLine(undefined, reason, unreadFact(ids(unread))));
}

const ids = (steers: readonly SteerText[]): readonly string[] => steers.map(({ lineId }) => lineId);

/**
 * For the end of the application, and of an account's time in it. When the call returns, the replies so far are kept and
 * nothing that waited goes out any more.
 */
export async function saveRunningReplies(needs: SaveNeeds): Promise<void> {
  const { conversations, steering, turns } = needs;
  const running = [...turns.autonomous, ...turns.user];
  const unread = new Map(steering.waiting.map((conversationId) => [conversationId, steering.drop(conversationId)]));
  for (const [conversationId, texts] of unread) if (!turns.of(conversationId)) noteUnread(needs, texts, 'quit');
  const saved = running.map(([conversationId, turn]) => {
    void conversations.setStatus(conversationId, 'cooling');
    return flushAndCancel(needs, conversationId, turn, 'quit', unread.get(conversationId));
  });
  await Promise.all(saved);
}

/** From here on nothing of the turn counts. What it has brought is kept, and its engine stopped, when the call returns. */
export async function flushAndCancel(
  { conversations, transcripts, permissions, turns, log }: FlushNeeds,
  conversationId: string,
  turn: RunningTurn,
  stopReason: Exclude<CutOffReason, 'crash'>,
  unread: readonly SteerText[] = [],
): Promise<void> {
  const { roleId, session, state, transcriptRef } = turn;
  state.stopping.abort(stopReason);
  const partial = partialReply(turn, stopReason, ids(unread));
  // After a restart the turn goes on by itself.
  const line = stopReason === 'agent-restart' ? partial : cutOffLine(turn, stopReason, ids(unread));
  const attempt = (what: string, work: () => unknown) => {
    try {
      work();
    } catch (error) {
      log.warn('conversation', what, { conversationId, error: messageOf(error) });
    }
  };
  attempt('[flushPartial] 落半截答案失败（忽略，仍继续 cancel）', () => {
    if (line) transcripts.appendUtterance(transcriptRef, line);
  });
  turns.remove(conversationId, state);
  attempt('The engine could not be stopped', () => session?.cancel());
  const keptPartial = partial !== undefined;
  log.info('conversation', '[stop] 保留半截答案并 cancel inflight turn', { conversationId, roleId, keptPartial });
  if (partial) await conversations.appendMessage(conversationId, partial.content, false);
  await permissions.closeOpenRequests(conversationId, state, 'stopped');
}

/** Else the agent would go on with it by itself. */
async function pauseGoalOnStop(needs: StopNeeds, conversationId: string): Promise<void> {
  const { turns, conversations, events, runtime, log } = needs;
  const isPursued = events.track(conversationId).goal?.status === 'active';
  if (!isPursued || !turns.of(conversationId)?.session?.isWorkerSession) return;
  const conversation = await conversations.get(conversationId);
  if (conversation?.kind !== 'single') return;
  const paused = await postSessionGoal(runtime, transcriptRefOf(conversation), { action: 'pause' });
  if (paused.ok) {
    const goal = mapGoalPayload(paused.data.goal);
    events.emitConversationRuntimeEvent({ kind: 'goal-updated', conversationId, goal });
  } else log.warn('conversation', '[stop] 暂停目标失败', { conversationId, reason: paused.message });
}
