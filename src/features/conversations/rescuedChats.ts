// Finds the chats again whose list was damaged: those that the damaged text still tells in full, and the others by their
// transcripts. One of them tells people what happened.

import { jsonIn, record } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import { type Conversation, GENERAL_ASSISTANT, previewOf, transcriptRefOf } from './conversation.ts';
import { conversationOf, type Damage } from './conversationFile.ts';
import { isDefaultChat } from './defaultChat.ts';
import { deriveTitle } from './titles.ts';
import type { TranscriptStore } from './transcripts/transcriptStore.ts';
import { startsUserTurn } from './transcripts/utterance.ts';
import { isAgentReply, withoutTimelineEntries } from './turns/message/replay.ts';

export interface RescueNeeds {
  readonly transcripts: Pick<TranscriptStore, 'appendUtterance' | 'chatIds' | 'getTranscript'>;
  /** Whether the list has the conversation already. */
  readonly isListed: (id: string) => boolean;
  /**
   * Becomes the time of the last message in the chat that tells of the damage.
   */
  readonly time: string;
}

/** As the list's file lays them out. */
const wholeRecord = /^ {4}\{\n[\s\S]*?^ {4}\}/gm;

/**
 * Returns the conversations to add to the list and, if there are any, writes a notice into the
 * transcript of one of them. Records read from the damaged text come before those rebuilt from
 * transcripts.
 */
export function rescueChats({ content, copy }: Damage, needs: RescueNeeds): readonly Conversation[] {
  const { transcripts, isListed, time } = needs;
  const listed = [...content.matchAll(wholeRecord)].flatMap(([text]) => conversationOf(record(jsonIn(text))));
  // Taken before the filter below, so that a chat which the damaged text tells but the filter
  // drops, such as an ephemeral one, doesn't come back through its transcript.
  const told = new Set(listed.map(transcriptRefOf));
  const others = transcripts.chatIds().filter((id) => !told.has(id));
  const rescued = [...listed, ...others.flatMap((id) => chatIn(id, transcripts))].filter(
    ({ id, ephemeral }) => !ephemeral && !isListed(id),
  );
  const teller = rescued.find(isDefaultChat) ?? rescued[0];
  // Without a rescued chat there is no place for the notice, and nothing is written.
  if (!teller) return [];
  const notice = t('对话列表的文件损坏了，已找回 {count} 个对话，有些标题可能变了。损坏的文件保存为 {copy}', {
    count: rescued.length,
    copy,
  });
  transcripts.appendUtterance(transcriptRefOf(teller), {
    speakerId: 'system',
    speakerName: t('系统'),
    content: notice,
    kind: 'system',
  });
  const unreadCount = teller.unreadCount + 1;
  // The conversations were built before the notice was appended, so time, preview and unread count
  // are brought in line with the transcript here. It is a copy; the next line finds the original
  // by identity and keeps the order.
  const telling = { ...teller, lastMessageAt: time, lastMessagePreview: previewOf(notice), unreadCount };
  return rescued.map((conversation) => (conversation === teller ? telling : conversation));
}

/**
 * Gives one conversation, or none when nothing but timeline entries is left. Whoever replied first
 * becomes the only member, or the general assistant if nobody did. The title comes from the first
 * question, else from that employee's name, else it is the one for a new chat.
 */
function chatIn(id: string, transcripts: Pick<TranscriptStore, 'getTranscript'>): Conversation[] {
  const utterances = withoutTimelineEntries(transcripts.getTranscript(id));
  const [first, last] = [utterances[0], utterances.at(-1)];
  if (!first || !last) return [];
  const reply = utterances.find(isAgentReply);
  const question = utterances.find(startsUserTurn);
  return [
    {
      id,
      kind: 'single',
      members: [reply?.speakerId || GENERAL_ASSISTANT],
      sessionRef: id,
      title: deriveTitle(question?.content ?? '').title || reply?.speakerName || t('新对话'),
      status: 'cooling',
      unreadCount: 0,
      lastMessageAt: new Date(last.timestamp).toISOString(),
      lastMessagePreview: previewOf(last.content),
      createdAt: new Date(first.timestamp).toISOString(),
    },
  ];
}
