// The sessions of the window's first chat panel: who answers in each, and what was said. The oldest go when there are too many.
// A change is on disk before the call returns.

import { isRecord, type Loose, list, number, record, text } from '../../base/loose.ts';
import type { PanelSessionSummary } from '../../bridge/requests/sessions.ts';
import { AccountFile } from '../accounts/accountFile.ts';
import type { AccountScope } from '../accounts/accountScope.ts';

const MAX_SESSIONS = 500;
const MAX_MESSAGES_PER_SESSION = 2000;
const SHOWN = 60;

export interface PanelSession {
  readonly roleId: string;
  readonly roleName: string;
  /** Milliseconds since 1970. */
  readonly createdAt: number;
  /** Each has its text as `content`. */
  readonly messages: readonly Loose[];
}

type Sessions = Readonly<Record<string, PanelSession>>;

export class PanelSessions {
  readonly #file: AccountFile<Sessions>;
  readonly #now: () => number;

  constructor(scope: Pick<AccountScope, 'accountPath'>, now: () => number = Date.now) {
    this.#file = new AccountFile(scope, 'sessions.json', parseSessions);
    this.#now = now;
  }

  /** The newest first. */
  listSessions(): readonly PanelSessionSummary[] {
    return Object.entries(this.#file.read())
      .map(([sessionId, { roleId, roleName, createdAt, messages }]) => ({
        ...{ sessionId, roleId, roleName, createdAt },
        lastMessage: text(messages.at(-1)?.content).slice(0, SHOWN),
        messageCount: messages.length,
      }))
      .toSorted((one, other) => other.createdAt - one.createdAt);
  }

  /** False while they are there but can't be read. */
  isReadable(): boolean {
    return this.#file.isReadable();
  }

  getSession(sessionId: string): PanelSession | undefined {
    const sessions = this.#file.read();
    return Object.hasOwn(sessions, sessionId) ? sessions[sessionId] : undefined;
  }

  /** A known session keeps its role. */
  appendMessage(sessionId: string, roleId: string, roleName: string, message: Loose): void {
    const session = this.getSession(sessionId) ?? { roleId, roleName, createdAt: this.#now(), messages: [] };
    const messages = [...session.messages, message].slice(-MAX_MESSAGES_PER_SESSION);
    const sessions = Object.entries({ ...this.#file.read(), [sessionId]: { ...session, messages } });
    const kept = sessions.toSorted(([, one], [, other]) => one.createdAt - other.createdAt).slice(-MAX_SESSIONS);
    this.#file.write(Object.fromEntries(kept));
  }

  /** Whether there was one. */
  removeSession(sessionId: string): boolean {
    if (!this.getSession(sessionId)) return false;
    const { [sessionId]: _, ...others } = this.#file.read();
    this.#file.write(others);
    return true;
  }
}

/** Entries without messages are left out. Fails for another kind of file. */
function parseSessions(stored: unknown): Sessions {
  if (stored !== undefined && !isRecord(stored)) throw new Error('not a session object');
  const sessions = Object.entries(record(stored)).flatMap(([id, entry]) => {
    const { roleId, roleName, createdAt, messages } = record(entry);
    if (!Array.isArray(messages)) return [];
    const session = { roleId: text(roleId), roleName: text(roleName), createdAt: number(createdAt) };
    return [[id, { ...session, messages: list(messages).map(record) }] as const];
  });
  return Object.fromEntries(sessions);
}
