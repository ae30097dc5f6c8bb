// A conversation as the list shows it: a chat with one AI employee, or the group of a task.

import type { Conversation, ConversationOrigin, ConversationStatus } from '../../bridge/requests/conversations.ts';

export type { Conversation, ConversationOrigin, ConversationStatus };

/** The general assistant's role id. */
export const GENERAL_ASSISTANT = 'general_assistant';
const PREVIEW_MAX = 80;
const GROUP_PREVIEW_MAX = 60;
const MAX_ID = 256;

export const isConversationId = (id: unknown): id is string =>
  typeof id === 'string' && id !== '' && id.length <= MAX_ID && id.trim() === id && !/[\u0000-\u001f\u007f]/.test(id);

/** Where its transcript is kept. */
export const transcriptRefOf = ({ id, sessionRef }: Pick<Conversation, 'id' | 'sessionRef'>): string =>
  sessionRef || id;

export const previewOf = (text: string): string => text.slice(0, PREVIEW_MAX);

/** Of what a member of a group has said. */
export const groupPreview = (speakerName: string, text: string): string =>
  `${speakerName}: ${text.slice(0, GROUP_PREVIEW_MAX)}`;
