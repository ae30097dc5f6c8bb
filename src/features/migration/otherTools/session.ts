// What another assistant on this computer has noted of a chat, in one form for all of them.

export interface SessionRef {
  readonly id: string;
  /** The session's file, or the database that holds it. */
  readonly path: string;
  /** When somebody last wrote in it. Milliseconds since 1970. */
  readonly mtimeMs: number;
  /** Of the file; 0 in a database. */
  readonly size: number;
}

export interface ForeignTurn {
  readonly role: 'user' | 'assistant';
  readonly text: string;
  /** Milliseconds since 1970. */
  readonly at: number | null;
}

export interface ForeignSession {
  readonly id: string;
  readonly title: string;
  /** Where the assistant worked; empty when nobody knows. */
  readonly cwd: string;
  readonly startedAt: number | null;
  readonly updatedAt: number | null;
  readonly messages: readonly ForeignTurn[];
  /** Something was too long and left out. */
  readonly truncated: boolean;
}

export interface SessionLimits {
  /** Of a file, from its start. */
  readonly maxFileBytes: number;
  readonly maxMessages: number;
  /** Of the first ones so many stay when there are too many. */
  readonly keepHead: number;
  readonly maxMessageChars: number;
}

export const SESSION_LIMITS: SessionLimits = {
  maxFileBytes: 24 * 1024 * 1024,
  maxMessages: 400,
  keepHead: 20,
  maxMessageChars: 20_000,
};
