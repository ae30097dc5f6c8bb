// Folds what all windows are told into one picture of what AI employees are doing. It only listens. Events come late, out of
// order and in bursts; the picture stays calm: no flicker between thinking and working, no "done" for what was stopped,
// nothing that never goes away.

import { type Loose, record } from '../../base/loose.ts';
import { IPC_CHANNELS } from '../../bridge/channels/index.ts';
import type { ActivityRef, ActivitySource, ActivityStatus } from '../../bridge/requests/activity.ts';
import { approvalEvents } from './approvalEvents.ts';
import { ActivityBoard, type EventReader, type NameSources } from './board.ts';
import { chatEvents } from './chatEvents.ts';
import { RunEvents, readStudioEvent } from './runEvents.ts';

const AFTER_DEADLINE_MS = 30;

export interface TrackerNeeds {
  /** Gets each picture that differs from the one before. */
  readonly onChange: (status: ActivityStatus) => void;
  readonly now?: () => number;
  readonly lookup?: NameSources;
  /** What people read of an approval that belongs to no other work. */
  readonly approvalHeadline?: (request: Loose) => string;
}

export class AgentActivityTracker {
  readonly #onChange: TrackerNeeds['onChange'];
  readonly #now: () => number;
  readonly #board: ActivityBoard;
  /** By channel. */
  readonly #readers: ReadonlyMap<string, EventReader>;
  #emission: NodeJS.Immediate | undefined;
  #expiry: { readonly timer: NodeJS.Timeout; readonly due: number } | undefined;
  #lastTold = '';
  #isDisposed = false;

  constructor({ onChange, now = Date.now, lookup = {}, approvalHeadline = () => '' }: TrackerNeeds) {
    this.#onChange = onChange;
    this.#now = now;
    this.#board = new ActivityBoard(lookup, () => this.#scheduleEmit());
    const runs = new RunEvents(this.#board);
    const readers = {
      ...chatEvents(this.#board),
      ...approvalEvents(this.#board, approvalHeadline),
      APP_EVENT: runs.workflow,
      WORKFLOW_EVENT: runs.workflow,
      WORKSPACE_TASK_RUN_EVENT: runs.task,
      SOLUTION_STUDIO_EVENT: (payload: Loose, at: number) => readStudioEvent(this.#board, payload, at),
    };
    this.#readers = new Map(
      Object.entries(readers).map(([push, read]) => [IPC_CHANNELS[push as keyof typeof IPC_CHANNELS], read]),
    );
  }

  /** Everything that windows are told comes through here. */
  readonly handleEvent = (channel: string, payload: unknown): void => {
    const read = this.#readers.get(channel);
    if (!read || this.#isDisposed) return;
    read(record(payload), this.#now());
    this.#board.seekNames();
    this.#scheduleEmit();
    this.#scheduleExpiry();
  };

  getStatus(): ActivityStatus {
    const now = this.#now();
    this.#board.prune(now);
    const sessions = [...this.#board.sessions.values()];
    const waiting = sessions.filter(({ waits }) => waits.size > 0);
    const active = sessions.filter(({ activity }) => activity !== undefined);
    const isDone = sessions.some(({ phase }) => phase === 'done');
    const [latest] = (waiting.length > 0 ? waiting : active).toSorted((one, other) => other.updatedAt - one.updatedAt);
    const label = latest?.name || latest?.detail;
    return {
      phase: waiting.length > 0 ? 'waiting' : active.length > 0 ? 'working' : isDone ? 'done' : 'idle',
      activeCount: active.length,
      waitingCount: waiting.reduce((count, { waits }) => count + waits.size, 0),
      ...(label && { label }),
      updatedAt: now,
      sessions: sessions.flatMap((session) => (session.phase ? [session.entry(session.phase)] : [])),
    };
  }

  /** Where work goes on; nothing once it is gone. */
  getSessionRef(key: string): { readonly source: ActivitySource; readonly ref: ActivityRef } | undefined {
    const session = this.#board.sessions.get(key);
    return session && { source: session.source, ref: { ...session.ref } };
  }

  /** For another account: nothing of the previous one stays in sight. */
  reset(): void {
    this.#clearAll();
    this.#emitIfChanged();
  }

  [Symbol.dispose](): void {
    this.#isDisposed = true;
    this.#clearAll();
  }

  #clearAll(): void {
    clearTimeout(this.#expiry?.timer);
    this.#expiry = undefined;
    this.#board.clear();
  }

  /** One timer, for what ends first. */
  #scheduleExpiry(): void {
    const sessions = [...this.#board.sessions.values()];
    if (this.#isDisposed || sessions.length === 0) return;
    const due = Math.min(...sessions.map((session) => this.#board.deadlineOf(session))) + AFTER_DEADLINE_MS;
    if (this.#expiry && this.#expiry.due <= due) return;
    clearTimeout(this.#expiry?.timer);
    const expire = () => {
      this.#expiry = undefined;
      this.#emitIfChanged();
      this.#scheduleExpiry();
    };
    this.#expiry = { timer: setTimeout(expire, Math.max(due - this.#now(), 0)).unref(), due };
  }

  /** After the burst, so that what only passes through is never shown. */
  #scheduleEmit(): void {
    this.#emission ??= setImmediate(() => {
      this.#emission = undefined;
      this.#emitIfChanged();
    });
  }

  /** A sign of life alone is no news. */
  #emitIfChanged(): void {
    if (this.#isDisposed) return;
    const status = this.getStatus();
    const { updatedAt, sessions, ...summary } = status;
    const told = JSON.stringify([summary, sessions.map((session) => ({ ...session, updatedAt: 0, ref: {} }))]);
    if (told === this.#lastTold) return;
    this.#lastTold = told;
    this.#onChange(status);
  }
}
