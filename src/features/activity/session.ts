// One piece of work: a chat, a run, a draft, or an approval that belongs to none of them. Says what people see of it and how
// long.

import type { ActivityEntry, ActivityPhase, ActivityRef, ActivitySource } from '../../bridge/requests/activity.ts';

const SECOND = 1000;
const MINUTE = 60 * SECOND;
const HOUR = 60 * MINUTE;

const DONE_SHOWN_MS = 8 * SECOND;
const ERROR_SHOWN_MS = MINUTE;
/** Whoever is still at it has long said so. */
const SILENT_MS = 30 * MINUTE;
const SILENT_RUN_MS = 2 * HOUR;
/** People may answer after a long weekend. */
const WAIT_MS = 4 * 24 * HOUR;
/** Reasoning between pieces of a reply doesn't count as a change. */
const THINKING_HYSTERESIS_MS = 1500;
const MAX_TURNS = 4;

export type Ref = { -readonly [Field in keyof ActivityRef]: string };

export class ActivitySession {
  readonly key: string;
  source: ActivitySource;
  /** Orders what is shown. */
  readonly seq: number;
  readonly ref: Ref = {};
  name = '';
  detail = '';
  activity: 'working' | 'thinking' | undefined;
  /** What waits for a person, since when. */
  readonly waits = new Map<string, number>();
  /** That have begun and not ended, as far as they said so. */
  readonly turns = new Set<string>();
  updatedAt: number;
  isNameSought = false;
  #lastWorkAt = Number.NEGATIVE_INFINITY;
  #ended: { readonly phase: 'done' | 'error'; readonly at: number } | undefined;

  constructor(key: string, source: ActivitySource, seq: number, now: number) {
    this.key = key;
    this.source = source;
    this.seq = seq;
    this.updatedAt = now;
  }

  /** Without one there is nothing to show. */
  get phase(): ActivityPhase | undefined {
    return this.waits.size > 0 ? 'waiting' : (this.activity ?? this.#ended?.phase);
  }

  setActivity(activity: 'working' | 'thinking', now: number): void {
    this.activity = activity;
    this.#ended = undefined;
    this.updatedAt = now;
    if (activity === 'working') this.#lastWorkAt = now;
  }

  think(now: number): void {
    if (this.activity === 'working' && now - this.#lastWorkAt < THINKING_HYSTERESIS_MS) this.updatedAt = now;
    else this.setActivity('thinking', now);
  }

  wait(waitKey: string, now: number): void {
    this.waits.set(waitKey, now);
    this.updatedAt = now;
  }

  /** Those of one kind. */
  endWaits(prefix: string): void {
    for (const wait of this.waits.keys()) if (wait.startsWith(prefix)) this.waits.delete(wait);
  }

  finish(phase: 'done' | 'error', now: number): void {
    this.activity = undefined;
    this.waits.clear();
    this.turns.clear();
    this.#ended = { phase, at: now };
    this.updatedAt = now;
  }

  noteTurn(turnId: string): void {
    this.turns.add(turnId);
    const [oldest = ''] = this.turns;
    if (this.turns.size > MAX_TURNS) this.turns.delete(oldest);
  }

  /** When it disappears by itself. */
  deadline(isLiveRun: boolean): number {
    if (!this.phase) return 0;
    if (this.phase === 'done' || this.phase === 'error') {
      return (this.#ended?.at ?? 0) + (this.phase === 'done' ? DONE_SHOWN_MS : ERROR_SHOWN_MS);
    }
    const lastSign = this.updatedAt + (isLiveRun ? SILENT_RUN_MS : SILENT_MS);
    return Math.max(lastSign, ...[...this.waits.values()].map((since) => since + WAIT_MS));
  }

  /** Of an approval on its own, the list of approvals tells more. */
  get isNavigable(): boolean {
    const { conversationId, taskId, groupSessionId, workflowId, draftId } = this.ref;
    const destination = { conv: conversationId, task: taskId || groupSessionId, wf: workflowId, studio: draftId };
    return this.source !== 'approval' && Boolean(destination[this.source]);
  }

  entry(phase: ActivityPhase): ActivityEntry {
    const { key, source, updatedAt, name, detail, ref } = this;
    return {
      key,
      phase,
      source,
      updatedAt,
      ...(name && { name }),
      ...(detail && detail !== name && { detail }),
      ...(this.isNavigable && { navigable: true }),
      ref: { ...ref },
    };
  }
}
