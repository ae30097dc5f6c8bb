// Asks a model to sum a conversation up for somebody who comes back to it.

import { messageOf } from '../../../base/errors/messageOf.ts';
import { text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { RecapAnswer } from '../../../bridge/requests/chatCommands.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import { neutralizeTags } from '../context/tags.ts';
import { type Conversation, transcriptRefOf } from '../conversation.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { TranscriptStore } from '../transcripts/transcriptStore.ts';
import type { Utterance } from '../transcripts/utterance.ts';
import { withoutBlockedTurns } from '../turns/message/replay.ts';

/**
 * The stores are only read: a recap leaves neither the conversation nor its transcript changed by
 * this code.
 */
export interface RecapNeeds {
  readonly conversations: Pick<ConversationStore, 'get'>;
  readonly transcripts: Pick<TranscriptStore, 'getNewest'>;
  /** One question, to the model of the chat's employee. Fails when the model must not read the chat. */
  readonly askModel: (prompt: string, conversation: Conversation, utterances: readonly Utterance[]) => Promise<string>;
}

const MAX_ITEMS = 60;
/**
 * Sixty items of 800 characters could reach 48000, so the total below is a limit of its own and
 * not a result of these two.
 */
const MAX_ITEM_CHARS = 800;
const MAX_TOTAL_CHARS = 24_000;

const MAX_REASON = 200;

/**
 * A missing conversation, an empty one and a failing or silent model all come back as ok: false
 * with a message to show. A failure of the stores isn't caught here and rejects the promise.
 */
export async function recapConversation(
  { askModel, conversations, transcripts }: RecapNeeds,
  { conversationId }: Sent<'CONVERSATION_RECAP'>,
): Promise<RecapAnswer> {
  const conversation = await conversations.get(text(conversationId));
  if (!conversation) return { ok: false, message: t('对话不存在或已删除') };
  // The same filtered list builds the prompt and goes to askModel, so both judge the chat by the
  // same utterances.
  const utterances = withoutBlockedTurns(transcripts.getNewest(transcriptRefOf(conversation)));
  const prompt = buildRecapPrompt(utterances);
  if (!prompt) return { ok: false, message: t('还没有可以回顾的内容') };
  try {
    const summary = (await askModel(prompt, conversation, utterances)).trim();
    return summary ? { ok: true, summary } : { ok: false, message: t('模型没有返回回顾内容，请稍后重试') };
  } catch (error) {
    return { ok: false, message: t('生成回顾失败：{msg}', { msg: messageOf(error).slice(0, MAX_REASON) }) };
  }
}

/** Nothing when nobody has said anything yet. */
export function buildRecapPrompt(utterances: readonly Utterance[]): string | undefined {
  // Filtering comes before the cut to the last 60, so system entries and blank utterances don't
  // use up places.
  const lines = utterances
    .filter(({ kind, content }) => kind !== 'system' && content.trim() !== '')
    .slice(-MAX_ITEMS)
    .map(({ speakerId, speakerName, content }) => {
      // Line breaks collapse to spaces, which keeps one utterance on one line behind its speaker's
      // name.
      const line = content.replace(/\s+/g, ' ').trim();
      const clipped = line.length > MAX_ITEM_CHARS ? `${line.slice(0, MAX_ITEM_CHARS)}…` : line;
      return `${speakerId === 'user' ? 'User' : speakerName || 'Assistant'}: ${clipped}`;
    });
  if (lines.length === 0) return undefined;
  // The total is cut from the front, so the newest lines survive and the first one left may start
  // in the middle of an utterance. neutralizeTags works on what remains, before the real
  // transcript tags are put around it.
  return [
    'Summarize the conversation below for the user who is coming back to it.',
    'Cover: what the user wants, what has been done, key results or decisions, and what is still open.',
    'Use short bullet points. Do not invent anything that is not in the transcript.',
    '',
    '<transcript>',
    neutralizeTags(lines.join('\n').slice(-MAX_TOTAL_CHARS)),
    '</transcript>',
  ].join('\n');
}
