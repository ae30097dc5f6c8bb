// All work that is known at the moment, by key. Whoever reads events begins, renames and ends it here.

import { type Loose, text } from '../../base/loose.ts';
import type { ActivityRef, ActivitySource } from '../../bridge/requests/activity.ts';
import { sanitizeSessionName } from './names.ts';
import { OrderingGuard } from './orderingGuard.ts';
import { ActivitySession, type Ref } from './session.ts';

/** Where names are found that events don't bring. */
export interface NameSources {
  readonly conversationTitle?: (conversationId: string) => Promise<string | undefined>;
  readonly taskInfo?: (task: {
    readonly groupSessionId: string;
    readonly taskId: string;
  }) => Promise<Named<Pick<ActivityRef, 'workspaceId' | 'departmentId' | 'taskId'>> | undefined>;
  readonly studioDraftName?: (draftId: string) => Promise<string | undefined>;
}
type Named<Fields = ActivityRef> = Fields & { readonly name?: string | undefined };

/** Reads one kind of event. */
export type EventReader = (payload: Loose, now: number) => void;

const REF_FIELDS = [
  'conversationId',
  'sessionId',
  'runId',
  'groupSessionId',
  'workspaceId',
  'departmentId',
  'taskId',
  'workflowId',
  'draftId',
] as const satisfies readonly (keyof Ref)[];

export class ActivityBoard {
  readonly sessions = new Map<string, ActivitySession>();
  readonly guard = new OrderingGuard((key) => this.sessions.has(key));
  /** Runs and drafts that are known to go on, whether or not something of them is shown. */
  readonly live = new Set<string>();
  /** By conversation, for when it gets to work. */
  readonly titles = new Map<string, string>();
  readonly #lookup: NameSources;
  readonly #onNamed: () => void;
  #seq = 0;

  constructor(lookup: NameSources, onNamed: () => void) {
    this.#lookup = lookup;
    this.#onNamed = onNamed;
  }

  /** The work with this key, begun if need be; `told` may know more about where it goes on. */
  ensure(key: string, source: ActivitySource, now: number, told: Loose): ActivitySession {
    let session = this.sessions.get(key);
    if (!session) {
      session = new ActivitySession(key, source, ++this.#seq, now);
      this.sessions.set(key, session);
    }
    for (const field of REF_FIELDS) {
      const value = text(told[field]);
      if (value) session.ref[field] = value;
    }
    if (source === 'conv') session.name ||= this.titles.get(session.ref.conversationId ?? '') ?? '';
    return session;
  }

  finish(session: ActivitySession, phase: 'done' | 'error', now: number): void {
    session.finish(phase, now);
    this.guard.noteEnd(session.key, now);
  }

  dropIfOver({ key, phase }: ActivitySession): void {
    if (!phase) this.sessions.delete(key);
  }

  touch(key: string, now: number): void {
    const session = this.sessions.get(key);
    if (session) session.updatedAt = now;
  }

  prune(now: number): void {
    for (const session of this.sessions.values()) {
      if (this.deadlineOf(session) > now) continue;
      this.sessions.delete(session.key);
      this.live.delete(session.key);
    }
  }

  deadlineOf(session: ActivitySession): number {
    return session.deadline(this.live.has(session.key));
  }

  clear(): void {
    this.guard.clear();
    for (const known of [this.sessions, this.live, this.titles]) known.clear();
  }

  /** Looks for the names of those that have none, once each. */
  seekNames(): void {
    for (const session of this.sessions.values()) if (!session.name && !session.isNameSought) this.#seekName(session);
  }

  #seekName(session: ActivitySession): void {
    const answer = this.#lookUp(session);
    if (!answer) return;
    session.isNameSought = true;
    answer.then(
      (found) => {
        if (this.sessions.get(session.key) !== session || !found) return;
        const { name, ...ref } = found;
        for (const field of REF_FIELDS) if (ref[field]) session.ref[field] ??= ref[field];
        if (session.name) return;
        session.name = sanitizeSessionName(name);
        if (session.source === 'conv') this.titles.set(session.ref.conversationId ?? '', session.name);
        this.#onNamed();
      },
      () => {}, // then it has none
    );
  }

  #lookUp({ source, ref }: ActivitySession): Promise<Named | undefined> | undefined {
    const { conversationTitle, taskInfo, studioDraftName } = this.#lookup;
    const { conversationId, groupSessionId = '', taskId = '', draftId } = ref;
    const named = async (name: Promise<string | undefined>): Promise<Named> => ({ name: await name });
    if (source === 'conv' && conversationId && conversationTitle) return named(conversationTitle(conversationId));
    if (source === 'task' && (groupSessionId || taskId)) return taskInfo?.({ groupSessionId, taskId });
    if (source === 'studio' && draftId && studioDraftName) return named(studioDraftName(draftId));
    return undefined;
  }
}
