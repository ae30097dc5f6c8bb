// Agent sessions outside of conversations: those of the first chat panel, and the registry of all that live. And all
// conversations at a glance.

import type { TokenUsage } from './usage.ts';

interface InSession {
  readonly sessionId: string;
}

export interface SessionRequests {
  SESSION_CREATE: {
    asks: {
      readonly roleId: string;
      readonly brainProfileId?: string;
      readonly workingDirectory?: string;
      /** Several models answer together. */
      readonly moaEnabled?: boolean;
      readonly moaPreset?: string;
    };
    gets: InSession & { readonly roleId: string; readonly brainProfileId: string; readonly createdAt: number };
  };
  /** Answered when the turn has ended. What comes meanwhile is pushed to the window that asked. */
  SESSION_SEND_MESSAGE: {
    asks: InSession & {
      readonly content: string;
      readonly attachments?: readonly SentAttachment[];
      /** The same id is never sent twice. */
      readonly requestId?: string;
    };
    gets: { readonly ok: true };
  };
  /** Stops the running turn only. */
  SESSION_CANCEL: { asks: InSession; gets: { readonly ok: boolean } };
  /** With all that was said. */
  SESSION_DELETE: { asks: InSession; gets: { readonly removed: boolean } };
  SESSION_LIST: { gets: readonly PanelSessionSummary[] };
  SESSION_GET_HISTORY: { asks: InSession; gets: readonly PanelMessage[] };
  SESSION_SAVE_MESSAGE: {
    asks: InSession & { readonly roleId: string; readonly roleName: string; readonly message: PanelMessage };
    gets: { readonly ok: true };
  };
  PERMISSION_RESPONSE: {
    asks: InSession & { readonly requestId: string; readonly approved: boolean };
    gets: undefined;
  };
  /** As a data address; only of files that were saved with a message. */
  INPUT_READ_ATTACHMENT: { asks: { readonly filePath: string }; gets: string };
  /** Also works while the window isn't in front. */
  CLIPBOARD_WRITE_TEXT: {
    asks: { readonly text: string };
    gets: { readonly ok: boolean; readonly message?: string };
  };

  SESSION_REGISTRY_LIST: { asks: SessionFilter; gets: readonly SessionSnapshot[] };
  SESSION_REGISTRY_SNAPSHOT: { asks: string; gets: SessionSnapshot | null };
  SESSION_REGISTRY_PAUSE: { asks: string; gets: { readonly ok: boolean } };
  SESSION_REGISTRY_RESUME: { asks: string; gets: { readonly ok: boolean } };
  SESSION_REGISTRY_DESTROY: { asks: string; gets: { readonly ok: boolean } };
  SESSION_REGISTRY_FORK: {
    asks: InSession & { readonly newRoleId?: string };
    gets: { readonly ok: boolean; readonly meta?: SessionMeta };
  };

  /** Of a conversation; null when it is gone. */
  SESSION_DIGEST_GET: { asks: string; gets: SessionDigest | null };
  SESSION_DIGEST_LIST: { gets: readonly SessionDigest[] };
}

export interface SessionDigest {
  readonly conversationId: string;
  readonly title: string;
  /** "waiting": for the user. */
  readonly state: 'working' | 'waiting' | 'idle';
  readonly usage: TokenUsage;
  /** How many agents serve it. */
  readonly sessions: number;
  /** Steps of the latest run of its task. */
  readonly progress?: { readonly done: number; readonly total: number };
  /** Milliseconds since 1970. */
  readonly lastActiveAt: number;
}

export interface SessionPushes {
  STREAM_TOKEN: SessionEvent;
  STREAM_TOOL_USE: SessionEvent;
  STREAM_TOOL_RESULT: SessionEvent;
  STREAM_PERMISSION_REQUEST: SessionEvent;
  STREAM_STATE_CHANGE: SessionEvent;
  STREAM_ERROR: SessionEvent & { readonly kind: string };
  STREAM_WARNING: SessionEvent;
  STREAM_COMPLETE: SessionEvent;
  STREAM_SUBAGENT_START: SessionEvent;
  STREAM_SUBAGENT_PROGRESS: SessionEvent;
  STREAM_SUBAGENT_COMPLETE: SessionEvent;
  SESSION_REGISTRY_STATE_CHANGED: SessionStateChange;
}

/** With the fields of what the session told. */
export type SessionEvent = InSession & { readonly [field: string]: unknown };

export interface SentAttachment {
  readonly clientId: string;
  /** "image" is shown as a picture, all else as a file. */
  readonly kind: string;
  readonly name: string;
  readonly mimeType: string;
  readonly dataBase64: string;
}

export interface PanelMessage {
  readonly content?: string;
  readonly [field: string]: unknown;
}

export interface PanelSessionSummary extends InSession {
  readonly roleId: string;
  readonly roleName: string;
  /** Milliseconds since 1970. */
  readonly createdAt: number;
  /** Its beginning. */
  readonly lastMessage: string;
  readonly messageCount: number;
}

export interface SessionFilter {
  readonly roleId?: string;
  readonly engineId?: string;
  readonly state?: string | readonly string[];
  readonly conversationId?: string;
  readonly limit?: number;
}

export interface SessionMeta {
  readonly id: string;
  readonly roleId: string;
  readonly engineId: string;
  readonly brain: { readonly provider?: string; readonly model?: string };
  /** Milliseconds since 1970. */
  readonly createdAt: number;
  readonly lastActiveAt: number;
  readonly totalTurns: number;
  readonly attachedConversationIds: readonly string[];
  /** What made it. */
  readonly source: string;
}

export interface SessionSnapshot extends SessionMeta {
  /** "idle", "paused", "crashed" or another word of whoever set it. */
  readonly state: string;
  readonly alive: boolean;
  readonly transcriptLength: number;
  readonly lastError?: string;
}

export interface SessionStateChange extends InSession {
  readonly from: string;
  readonly to: string;
  readonly reason: string;
  /** Milliseconds since 1970. */
  readonly ts: number;
}
