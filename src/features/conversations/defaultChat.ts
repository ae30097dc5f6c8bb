// The chat with the general assistant that everybody has. It begins with a greeting that follows the interface language.

import { randomUUID } from 'node:crypto';
import { i18nKey, localeForms, t } from '../../base/texts/translate.ts';
import { type Conversation, GENERAL_ASSISTANT, previewOf } from './conversation.ts';
import type { NewUtterance } from './transcripts/utterance.ts';

const GREETING = i18nKey('你好，我是通用助手。写材料、查资料、处理文件和表格，都可以直接告诉我。');

export const isDefaultChat = ({ kind, members, ephemeral }: Conversation): boolean =>
  kind === 'single' && !ephemeral && members.includes(GENERAL_ASSISTANT);

export function newDefaultChat(time: string): Conversation {
  const id = `conv-${randomUUID()}`;
  return {
    id,
    kind: 'single',
    members: [GENERAL_ASSISTANT],
    sessionRef: id,
    title: t('通用助手'),
    status: 'active',
    unreadCount: 0,
    lastMessageAt: time,
    lastMessagePreview: previewOf(t(GREETING)),
    createdAt: time,
  };
}

export const greeting = (): NewUtterance => ({
  speakerId: GENERAL_ASSISTANT,
  speakerName: t('通用助手'),
  content: t(GREETING),
  kind: 'node',
});

/** Nothing has followed the greeting, as far as the list tells. */
export const isGreetingOnly = (conversation: Conversation): boolean =>
  isDefaultChat(conversation) &&
  !conversation.renamed &&
  localeForms(GREETING).some((form) => previewOf(form) === conversation.lastMessagePreview);

/** Shows a stored greeting in the current language; the record itself stays. */
export function greetingTranslator(): (conversation: Conversation) => Conversation {
  const forms = new Set(localeForms(GREETING).map(previewOf));
  const current = previewOf(t(GREETING));
  return (conversation) =>
    forms.has(conversation.lastMessagePreview) && isDefaultChat(conversation)
      ? { ...conversation, lastMessagePreview: current }
      : conversation;
}
