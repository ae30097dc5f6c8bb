// The user's own hooks kept a message back: the chat says so, and no model reads the message.

import { t } from '../../../../base/texts/translate.ts';
import { PromptHookBlockedError } from '../../context/hooks.ts';
import { type Conversation, transcriptRefOf } from '../../conversation.ts';
import type { ConversationStore } from '../../conversationStore.ts';
import type { TranscriptStore } from '../../transcripts/transcriptStore.ts';

export interface BlockedMessageNeeds {
  readonly conversations: Pick<ConversationStore, 'appendMessage' | 'setStatus'>;
  readonly transcripts: Pick<TranscriptStore, 'appendUtterance'>;
}

/**
 * Gives the error back instead of throwing it, so the caller decides how the turn ends once the
 * chat has been told.
 */
export async function noteBlocked(
  { conversations, transcripts }: BlockedMessageNeeds,
  conversation: Conversation,
  reason: string,
): Promise<PromptHookBlockedError> {
  const error = new PromptHookBlockedError(reason);
  // The chat shows the error's own message, so that both say the same.
  const { message: content } = error;
  // The hookBlocked mark tells this line from other system lines.
  transcripts.appendUtterance(transcriptRefOf(conversation), {
    speakerId: 'system',
    speakerName: t('系统'),
    content,
    kind: 'system',
    meta: { hookBlocked: true },
  });
  await conversations.appendMessage(conversation.id, content, false);
  // Set last, after transcript and conversation both hold the explanation.
  await conversations.setStatus(conversation.id, 'cooling');
  return error;
}
