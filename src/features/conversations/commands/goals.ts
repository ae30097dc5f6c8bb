// The goal that a chat's employee works towards by itself, turn after turn. The agent keeps it and counts what it took.

import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { present, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { GoalAnswer } from '../../../bridge/requests/chatCommands.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import { mapGoalPayload } from '../../../core/engines/protocol/goal.ts';
import {
  type ControlEndpoint,
  type GoalChange,
  getSessionGoal,
  postSessionGoal,
} from '../../../core/engines/worker/controls.ts';
import { transcriptRefOf } from '../conversation.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { ConversationOrchestrator } from '../turns/orchestrator.ts';
import type { RunningTurns } from '../turns/runningTurns.ts';
import type { ConversationEvents } from '../turns/windows/conversationEvents.ts';
import { existing } from './conversations.ts';
import { MAX_ROLLBACK_TURNS } from './rollback.ts';

/**
 * The agent's service holds the goal itself. `events` has the last known state for the windows,
 * and `turns` tells whether the employee is at work on it.
 */
export interface GoalNeeds {
  readonly conversations: Pick<ConversationStore, 'get'>;
  readonly events: Pick<ConversationEvents, 'emitConversationRuntimeEvent' | 'track'>;
  readonly orchestrator: Pick<ConversationOrchestrator, 'stop'>;
  readonly turns: Pick<RunningTurns, 'autonomous'>;
  readonly runtime: ControlEndpoint;
  readonly log: Log;
}

const MAX_GOAL = 4000;
const CONTROLS = ['pause', 'resume', 'clear'] as const;

/**
 * False as well when there is no process at all.
 */
export const isRuntimeReady = ({ yelvoApiProc }: ControlEndpoint): boolean => yelvoApiProc?.getStatus() === 'ready';

/**
 * A function, so that the text is translated when it is needed and not once when the module loads.
 */
export const runtimeNotReady = () => t('运行时服务尚未就绪，请稍后再试');

/** As the agent has it; while it can't be asked, as it was last heard of. */
export async function getGoal(
  { conversations, events, runtime }: GoalNeeds,
  payload: Sent<'CONVERSATION_GOAL_GET'>,
): Promise<GoalAnswer> {
  const conversation = existing(await conversations.get(text(payload.conversationId)));
  const { id: conversationId, kind } = conversation;
  // Taken before the agent is asked, to compare with its answer and to fall back on.
  const known = events.track(conversationId).goal;
  const answer =
    kind === 'single' && isRuntimeReady(runtime)
      ? await getSessionGoal(runtime, transcriptRefOf(conversation))
      : undefined;
  // Covers a group, a service that isn't ready and a request that failed. None of them is an error
  // here: the caller gets the last known goal, or null.
  if (!answer?.ok) return { conversationId, goal: known ?? null };
  const goal = mapGoalPayload(answer.data.goal);
  // Windows keep up with what the agent has counted meanwhile.
  if (JSON.stringify(goal) !== JSON.stringify(known)) {
    events.emitConversationRuntimeEvent({ kind: 'goal-updated', conversationId, goal });
  }
  return { conversationId, goal: goal ?? null };
}

/**
 * Checks everything before the agent hears of it. The limits are optional, the objective is not.
 */
export function setGoal(
  needs: GoalNeeds,
  { conversationId, objective, tokenBudget, maxTurns }: Sent<'CONVERSATION_GOAL_SET'>,
): Promise<GoalAnswer> {
  // Trimmed first, so blanks around the text neither count towards the limit nor pass for an
  // objective.
  const wanted = text(objective).trim();
  if (wanted === '') throw invalid(t('目标不能为空'));
  if (wanted.length > MAX_GOAL) throw invalid(t('目标太长（最多 {max} 字）', { max: MAX_GOAL }));
  // Accepts whole numbers from 1 up, or nothing; 0, 1.5 and '5' are refused.
  if (!isCount(tokenBudget)) throw invalid(t('token 预算必须是正整数'));
  // Bound to the rollback limit, so a change of that constant also changes how long a goal may
  // run.
  if (!isCount(maxTurns, MAX_ROLLBACK_TURNS)) {
    throw invalid(t('最大轮数必须是 1 到 {max} 之间的整数', { max: MAX_ROLLBACK_TURNS }));
  }
  // null and undefined become the same here, so a limit that was emptied is treated like one that
  // was never given.
  const limits = present({ token_budget: tokenBudget ?? undefined, max_turns: maxTurns ?? undefined });
  return postGoal(needs, text(conversationId), { action: 'set', objective: wanted, ...limits });
}

/**
 * Adds a subgoal, or passes on one of the three controls. Pausing and clearing also end the turn
 * that is running for the goal.
 */
export async function controlGoal(
  needs: GoalNeeds,
  { action, conversationId: wanted, text: subgoal }: Sent<'CONVERSATION_GOAL_CONTROL'>,
): Promise<GoalAnswer> {
  const conversationId = text(wanted);
  if (action === 'add-subgoal') {
    const added = text(subgoal).trim();
    if (added === '') throw invalid(t('子目标不能为空'));
    if (added.length > MAX_GOAL) throw invalid(t('子目标太长（最多 {max} 字）', { max: MAX_GOAL }));
    // The agent's name for the action has an underscore, the window's a hyphen.
    return postGoal(needs, conversationId, { action: 'add_subgoal', text: added });
  }
  // Whatever isn't one of the three known words ends here and never reaches the agent.
  const control = CONTROLS.find((one) => one === action);
  if (!control) throw invalid(t('不支持的目标操作'));
  const answer = await postGoal(needs, conversationId, { action: control });
  // Only after the agent has accepted the change: if postGoal throws, the running turn is left
  // alone. Resuming has nothing to stop.
  if (control !== 'resume') await stopPursuit(needs, conversationId, control);
  return answer;
}

/** A turn that the employee began for the goal, not one of the user's. */
async function stopPursuit({ log, orchestrator, turns }: GoalNeeds, id: string, action: string): Promise<void> {
  // Also returns when no turn of the employee's own is running. Background turns go on.
  if (turns.autonomous.get(id)?.turnKind !== 'goal_continue') return;
  try {
    await orchestrator.stop(id, { keepWorkflowRun: true });
  } catch (error) {
    // Logged and not thrown, because the goal has already been changed and the caller should still
    // get that answer.
    const facts = { conversationId: id, action, error: messageOf(error) };
    log.warn('conversation-runtime', '[goal] 暂停 / 清除后停续跑回合失败', facts);
  }
}

/**
 * The one way by which changes reach the agent. It refuses groups and a service that isn't ready,
 * and tells the windows of the new goal after each success, even if it equals the old one.
 */
async function postGoal(
  { conversations, events, runtime }: GoalNeeds,
  id: string,
  change: GoalChange,
): Promise<GoalAnswer> {
  const conversation = existing(await conversations.get(id));
  const { id: conversationId, kind } = conversation;
  if (kind !== 'single') throw new CodedError('GOAL_UNSUPPORTED_KIND', t('只有单聊支持长任务目标'));
  if (!isRuntimeReady(runtime)) throw new CodedError('RUNTIME_UNAVAILABLE', runtimeNotReady());
  const answer = await postSessionGoal(runtime, transcriptRefOf(conversation), change);
  // A busy chat gets its own code, so that callers can tell it from a real failure.
  if (!answer.ok) throw new CodedError(answer.reason === 'busy' ? 'RUNTIME_BUSY' : 'RUNTIME_ERROR', answer.message);
  const goal = mapGoalPayload(answer.data.goal);
  events.emitConversationRuntimeEvent({ kind: 'goal-updated', conversationId, goal });
  return { conversationId, goal: goal ?? null };
}

/** Absent is fine, too. */
const isCount = (value: unknown, max = Number.MAX_SAFE_INTEGER): value is number | null | undefined =>
  value === undefined || value === null || (Number.isInteger(value) && Number(value) >= 1 && Number(value) <= max);

/**
 * Returns the error for the caller to throw. The visible `throw` is what lets the compiler narrow
 * the checked values afterwards.
 */
const invalid = (message: string) => new CodedError('INVALID_PAYLOAD', message);
