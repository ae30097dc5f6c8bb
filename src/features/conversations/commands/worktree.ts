// Whether a chat's employee works in a copy of the folder's repository, so that the folder itself stays as it is.

import { CodedError } from '../../../base/codedError.ts';
import { text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { WorktreeState } from '../../../bridge/requests/chatCommands.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import type { ControlEndpoint } from '../../../core/engines/worker/controls.ts';
import type { Conversation } from '../conversation.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { Lineage } from '../lineage.ts';
import type { RunningTurns } from '../turns/runningTurns.ts';
import { existing } from './conversations.ts';
import { isRuntimeReady } from './goals.ts';

export interface WorktreeNeeds {
  readonly conversations: Pick<ConversationStore, 'get'>;
  readonly lineage: Pick<Lineage, 'isWorktreeEnabled' | 'setWorktreeEnabled'>;
  readonly turns: Pick<RunningTurns, 'isBusy'>;
  readonly runtime: ControlEndpoint;
}

export async function getWorktree(
  needs: WorktreeNeeds,
  { conversationId }: Sent<'CONVERSATION_WORKTREE_GET'>,
): Promise<WorktreeState> {
  return stateOf(needs, existing(await needs.conversations.get(text(conversationId))));
}

/** The next turn gets an agent of its own for it, since agents are told when they start. */
export async function setWorktree(
  needs: WorktreeNeeds,
  { conversationId, enabled }: Sent<'CONVERSATION_WORKTREE_SET'>,
): Promise<WorktreeState> {
  if (typeof enabled !== 'boolean') throw new CodedError('INVALID_PAYLOAD', t('开关必须是布尔值'));
  const conversation = existing(await needs.conversations.get(text(conversationId)));
  const { id, kind } = conversation;
  if (kind !== 'single') throw new CodedError('WORKTREE_UNSUPPORTED_KIND', t('只有单聊支持隔离工作树'));
  if (needs.turns.isBusy(id)) throw new CodedError('RUNTIME_BUSY', t('本轮还在进行中，请结束后再切换'));
  needs.lineage.setWorktreeEnabled(id, enabled);
  return stateOf(needs, conversation);
}

/** Workers of the runtime service have started before anybody could tell them. */
const stateOf = ({ lineage, runtime }: WorktreeNeeds, { id, kind }: Conversation): WorktreeState => ({
  conversationId: id,
  enabled: lineage.isWorktreeEnabled(id),
  supported: kind === 'single' && !isRuntimeReady(runtime),
});
