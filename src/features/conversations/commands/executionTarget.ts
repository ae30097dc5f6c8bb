// On which computer a chat's turns run: on this one, as long as it can't join others.

import { CodedError } from '../../../base/codedError.ts';
import { text } from '../../../base/loose.ts';
import { notBuilt } from '../../../base/notBuilt.ts';
import { t } from '../../../base/texts/translate.ts';
import type { ExecTargetState } from '../../../bridge/requests/chatCommands.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import { isConversationId } from '../conversation.ts';
import type { ConversationStore } from '../conversationStore.ts';
import { existing } from './conversations.ts';

/**
 * Reading is enough, since neither function here writes to the conversation.
 */
export interface ExecutionTargetNeeds {
  readonly conversations: Pick<ConversationStore, 'get'>;
}

/**
 * What every state names as its target, and the one choice that setExecutionTarget answers with a
 * state.
 */
const THIS_COMPUTER = 'local';

/**
 * Only the id and "supported" depend on the conversation; target and nodes are the same for each.
 * A conversation that doesn't exist ends in the error from existing.
 */
export async function getExecutionTarget(
  { conversations }: ExecutionTargetNeeds,
  { conversationId }: Sent<'CONVERSATION_EXEC_TARGET_GET'>,
): Promise<ExecTargetState> {
  const { id, kind } = existing(await conversations.get(text(conversationId)));
  const supported = kind === 'single';
  return { conversationId: id, target: THIS_COMPUTER, clusterAvailable: false, nodes: [], supported };
}

export async function setExecutionTarget(
  needs: ExecutionTargetNeeds,
  { conversationId, target }: Sent<'CONVERSATION_EXEC_TARGET_SET'>,
): Promise<ExecTargetState> {
  // Comes first, so a missing conversation is reported before a wrong target is.
  const state = await getExecutionTarget(needs, { conversationId });
  // Ids of computers are as those of conversations.
  if (!isConversationId(target)) throw new CodedError('INVALID_REQUEST', t('执行位置不合法'));
  // Comes before the check of the kind: a chat that isn't "single" may also name this computer,
  // and gets its state back with supported: false. Nothing is stored.
  if (target === THIS_COMPUTER) return state;
  if (!state.supported) throw new CodedError('EXEC_TARGET_UNSUPPORTED', t('只有单聊可以选择在员工机上执行'));
  return notBuilt('在员工机上执行');
}
