// The agent sessions of groups: each member has one of its own for each task, which remembers the discussion from one of its
// turns to the next. A session that keeps failing makes room for a new one, which is told everything again.

import { randomUUID } from 'node:crypto';
import { type Loose, list, number, record, text } from '../../../../base/loose.ts';
import { AccountFile } from '../../../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../../../core/accounts/accountScope.ts';

const E_FALLBACK_THRESHOLD = 3;

export interface GroupSessionRef {
  readonly roleId: string;
  readonly sessionId: string;
  /** The last line of the discussion that the session has got; empty as long as it knows nothing. */
  readonly lastReceivedId: string;
  readonly createdAt: string;
  /** Turns that failed since the last one that didn't. */
  readonly failureCount: number;
  /** Sessions that this one took the place of: they remember the discussion, too. */
  readonly earlierIds?: readonly string[];
}

type GroupSessions = Readonly<Record<string, readonly GroupSessionRef[]>>;

export class GroupSessionStore {
  readonly #file: AccountFile<GroupSessions>;

  constructor(scope: Pick<AccountScope, 'accountPath'>) {
    this.#file = new AccountFile(scope, 'group-sessions.json', parseSessions);
  }

  /** By task. */
  all(): GroupSessions {
    return this.#file.read();
  }

  get(taskId: string, roleId: string): GroupSessionRef | undefined {
    return this.all()[taskId]?.find((session) => session.roleId === roleId);
  }

  getOrCreate(taskId: string, roleId: string): GroupSessionRef {
    const known = this.get(taskId, roleId);
    if (!known) return this.persist(taskId, newSession(roleId));
    if (!shouldFallbackToE(known)) return known;
    const earlierIds = [...(known.earlierIds ?? []), known.sessionId];
    return this.persist(taskId, { ...newSession(roleId), earlierIds });
  }

  /** Takes the place of the member's earlier one. */
  persist(taskId: string, session: GroupSessionRef): GroupSessionRef {
    const others = (this.all()[taskId] ?? []).filter(({ roleId }) => roleId !== session.roleId);
    this.#file.write({ ...this.all(), [taskId]: [...others, session] });
    return session;
  }

  markFailure(taskId: string, roleId: string): void {
    const session = this.get(taskId, roleId);
    if (session) this.persist(taskId, { ...session, failureCount: session.failureCount + 1 });
  }

  /** The session has read the discussion up to this line. */
  markReceived(taskId: string, roleId: string, lastReceivedId: string): void {
    const session = this.get(taskId, roleId);
    if (session) this.persist(taskId, { ...session, lastReceivedId, failureCount: 0 });
  }

  /** Gives the ids of the task's sessions, which are new ones from now on. */
  forget(taskId: string): readonly string[] {
    const { [taskId]: forgotten = [], ...others } = this.all();
    if (forgotten.length > 0) this.#file.write(others);
    return forgotten.flatMap(({ earlierIds = [], sessionId }) => [...earlierIds, sessionId]);
  }

  taskOf(sessionId: string): string | undefined {
    return Object.entries(this.all()).find(([, sessions]) => sessions.some((one) => one.sessionId === sessionId))?.[0];
  }
}

export const shouldFallbackToE = ({ failureCount }: GroupSessionRef): boolean => failureCount >= E_FALLBACK_THRESHOLD;

const newSession = (roleId: string): GroupSessionRef => ({
  roleId,
  sessionId: `sess-${randomUUID()}`,
  lastReceivedId: '',
  createdAt: new Date().toISOString(),
  failureCount: 0,
});

function parseSessions(stored: unknown): GroupSessions {
  const entries = Object.entries(record(stored)).map(
    ([taskId, sessions]) => [taskId, list(sessions).map(record).flatMap(parseSession)] as const,
  );
  return Object.fromEntries(entries);
}

function parseSession(stored: Loose): GroupSessionRef[] {
  const roleId = text(stored.roleId);
  const sessionId = text(stored.sessionId);
  if (!roleId || !sessionId) return [];
  const { lastReceivedId, createdAt, failureCount } = stored;
  const earlierIds = list(stored.earlierIds).filter((id) => typeof id === 'string');
  return [
    {
      ...{ roleId, sessionId },
      lastReceivedId: text(lastReceivedId),
      createdAt: text(createdAt),
      failureCount: number(failureCount),
      ...(earlierIds.length > 0 && { earlierIds }),
    },
  ];
}
