// Each conversation at a glance: whether somebody is at work in it or waits for the user, how far its task has come, and what
// it has taken so far.

import { CodedError } from '../../../base/codedError.ts';
import { present, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import type { SessionDigest } from '../../../bridge/requests/sessions.ts';
import type { TokenUsage, UsageByName } from '../../../bridge/requests/usage.ts';
import type { SessionRegistry } from '../../../core/engines/sessionRegistry.ts';
import type { Conversation } from '../conversation.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { RunningTurns } from '../turns/runningTurns.ts';

/**
 * Digests are put together from these at each request; nothing is kept between two requests.
 */
export interface SessionDigestNeeds {
  readonly conversations: Pick<ConversationStore, 'get' | 'list'>;
  readonly turns: Pick<RunningTurns, 'isBusy'>;
  readonly sessionRegistry: Pick<SessionRegistry, 'list'>;
  /** By conversation; nothing where use isn't counted. */
  readonly usageOfConversations: () => UsageByName | undefined;
  /** Of the task's latest run. */
  readonly progressOfTask: (taskId: string) => SessionDigest['progress'];
}

/**
 * Stands in for a conversation without recorded use, so a digest always carries numbers.
 */
const nothingUsed: TokenUsage = { tokensIn: 0, tokensOut: 0, totalTokens: 0, estimatedCostUSD: 0 };

/**
 * Both requests build their digests through digestOf, so a single one and a list entry have the
 * same form.
 */
export function registerSessionDigestHandlers({ handle }: Registrar, needs: SessionDigestNeeds): void {
  const { conversations } = needs;
  handle('SESSION_DIGEST_GET', async (id) => {
    // A missing id is an error of the caller, whereas an id that isn't found below gives null.
    if (text(id) === '') throw new CodedError('INVALID_PAYLOAD', t('SESSION_DIGEST_GET: conversationId 必填'));
    const conversation = await conversations.get(text(id));
    return conversation ? digestOf(needs, conversation, needs.usageOfConversations()) : null;
  });
  handle('SESSION_DIGEST_LIST', async () => {
    // Fetched once for the whole list, so all its digests rest on the same figures.
    const usage = needs.usageOfConversations();
    return (await conversations.list()).map((conversation) => digestOf(needs, conversation, usage));
  });
}

/**
 * The empty default covers an installation where use isn't counted.
 */
function digestOf(
  { progressOfTask, sessionRegistry, turns }: SessionDigestNeeds,
  { id, lastMessageAt, status, taskId, title }: Conversation,
  usage: UsageByName = {},
): SessionDigest {
  // Applies only while no turn runs: a busy conversation is working even if its status says that
  // it waits for the user. Every status other than wait_user counts as idle.
  const waits = status === 'wait_user' ? 'waiting' : 'idle';
  // Progress is asked for only when the conversation has a task. The last activity turns from a
  // date string into milliseconds since 1970.
  return present<SessionDigest>({
    conversationId: id,
    title,
    state: turns.isBusy(id) ? 'working' : waits,
    usage: usage[id] ?? nothingUsed,
    sessions: sessionRegistry.list({ conversationId: id }).length,
    progress: taskId ? progressOfTask(taskId) : undefined,
    lastActiveAt: Date.parse(lastMessageAt),
  });
}
