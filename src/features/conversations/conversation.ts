// A conversation as the list shows it: a chat with one AI employee, or the group of a task.

/** "active": new or at work; "wait_user": the user is asked; "cooling": idle after a turn. */
export type ConversationStatus = 'active' | 'wait_user' | 'cooling' | 'archived';

/** The chat of a messaging platform from which the conversation comes. */
export interface ConversationOrigin {
  readonly platform: string;
  readonly chatType?: string;
  readonly chatId: string;
  readonly chatName?: string;
  readonly userId?: string;
  readonly userName?: string;
  readonly gatewaySessionId: string;
}

/** Records never change: a change is a new record. Fields that other components add are kept. */
export interface Conversation {
  readonly id: string;
  readonly kind: 'single' | 'task';
  /** Role ids; a single chat's employee comes first. */
  readonly members: readonly string[];
  /** An empty list was chosen too. */
  readonly connectorIds?: readonly string[];
  /** Under which the transcript is kept; empty until the creator sets it. */
  readonly sessionRef: string;
  readonly taskId?: string;
  /** The standalone workflow that the conversation mirrors, and its current run. */
  readonly workflowId?: string;
  readonly workflowRunId?: string;
  readonly workflowRunStatus?: 'running' | 'waiting_human' | 'success' | 'failed' | 'cancelled';
  readonly title: string;
  readonly status: ConversationStatus;
  readonly unreadCount: number;
  /** ISO 8601, UTC, as `createdAt`. */
  readonly lastMessageAt: string;
  readonly lastMessagePreview: string;
  readonly createdAt: string;
  /** The page that a click opens in place of the chat. */
  readonly navigateTo?: string;
  readonly purpose?: string;
  /** A temporary fork, never listed; gone after a restart. */
  readonly ephemeral?: true;
  readonly ephemeralPurpose?: string;
  readonly origin?: ConversationOrigin;
  readonly workFolderId?: string;
  /** The employee of this single chat was deleted. */
  readonly deletedRole?: { readonly id: string; readonly name: string; readonly at: number };
}

/** The general assistant's role id. */
export const GENERAL_ASSISTANT = 'general_assistant';
export const PREVIEW_MAX = 80;
const MAX_ID = 256;

export const isConversationId = (id: unknown): id is string =>
  typeof id === 'string' && id !== '' && id.length <= MAX_ID && id.trim() === id && !/[\u0000-\u001f\u007f]/.test(id);

/** Where its transcript is kept. */
export const transcriptRefOf = ({ id, sessionRef }: Pick<Conversation, 'id' | 'sessionRef'>): string =>
  sessionRef || id;

export const previewOf = (text: string): string => text.slice(0, PREVIEW_MAX);
