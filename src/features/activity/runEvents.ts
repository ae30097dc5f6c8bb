// What the events of task runs, workflow runs and drafts of the studio say about the work in them.

import { type Loose, number, record, text } from '../../base/loose.ts';
import type { ActivityBoard } from './board.ts';
import { sanitizeSessionName } from './names.ts';
import { NODE_TOKEN, type RunKinds, TASK_RUN_KINDS, WORKFLOW_RUN_KINDS } from './runKinds.ts';
import type { ActivitySession } from './session.ts';

/** So long after its end a run may still be heard of. */
const LATE_NEWS_MS = 5000;

/**
 * Task and workflow events share one path, #read, and differ only in their RunKinds and source.
 * Sessions, live keys and the guard belong to the board; kept here is just which runs ended
 * lately.
 */
export class RunEvents {
  readonly #board: ActivityBoard;
  /** By key, when. */
  readonly #ended = new Map<string, number>();

  constructor(board: ActivityBoard) {
    this.#board = board;
  }

  readonly task = (payload: Loose, now: number): void =>
    this.#read('task', text(payload.kind), TASK_RUN_KINDS, payload, now);

  /** The application's other events come the same way. */
  readonly workflow = (payload: Loose, now: number): void => {
    const kind = text(payload.type) || text(payload.kind);
    // The prefixes keep out what shares the channel, such as 'session.token'. 'human-confirm'
    // needs its own branch, as 'human-confirm-resolved' has no colon.
    if (/^(?:run|node):|^human-confirm/.test(kind)) this.#read('wf', kind, WORKFLOW_RUN_KINDS, payload, now);
  };

  #read(source: 'task' | 'wf', kind: string, kinds: RunKinds, payload: Loose, now: number): void {
    const board = this.#board;
    const key = `run:${text(payload.runId) || 'default'}`;
    const [isStart, isEnd, isWait] = [kind === kinds.start, kinds.terminal.has(kind), kinds.waiting.has(kind)];
    // No timer clears these, so each event does it first; otherwise a run heard of again after 6
    // seconds would still be refused.
    for (const [run, endedAt] of this.#ended) if (now - endedAt >= LATE_NEWS_MS) this.#ended.delete(run);
    // A start reopens the same runId at once. Until then everything else is refused, a second end
    // too, so a late failure can't turn done into error.
    if (isStart) this.#ended.delete(key);
    else if (this.#ended.has(key)) return;
    const eventKind = isStart ? 'start' : isEnd ? 'terminal' : isWait ? 'wait' : 'continue';
    if (!board.guard.admit(key, number(payload.at), eventKind, now)) return;

    // Must be read before an end takes the key out of live.
    const isKnown = board.sessions.has(key) || board.live.has(key);
    if (isEnd) {
      this.#ended.set(key, now);
      board.live.delete(key);
      const hasFailed = kind === kinds.failure && payload.interrupted !== true;
      // Only a success or a real failure of a known run leaves something to show. A cancelled run,
      // or a failure with interrupted true, disappears at once.
      if (!isKnown || !(hasFailed || kind === kinds.success)) board.sessions.delete(key);
      else board.finish(this.#session(source, key, payload, now), hasFailed ? 'error' : 'done', now);
      return;
    }
    const isActive = isStart || kinds.active.has(kind);
    if (!isKnown && !isActive && !isWait) return;
    const session = this.#session(source, key, payload, now);
    board.live.add(key);
    const node = text(payload.nodeId) || '*';
    if (isWait) session.wait(`node:${node}`, now);
    // A wait without a nodeId is kept as 'node:*', and any step that goes on ends it. An active
    // event without a nodeId ends only that one and leaves 'node:n1' waiting.
    if (isActive) for (const waiting of [node, '*']) session.waits.delete(`node:${waiting}`);
    const { text: written, toolCalls, runtimeEvent } = record(payload.delta);
    // A first event that is a wait also sets working: the phase stays waiting as long as waits has
    // entries, then falls back to this activity.
    const isWork = isActive || !session.activity || kind === NODE_TOKEN || written || toolCalls;
    if (record(runtimeEvent).kind === 'reasoning') session.think(now);
    else if (isWork) session.setActivity('working', now);
    else session.updatedAt = now;
  }

  #session(source: 'task' | 'wf', key: string, payload: Loose, now: number): ActivitySession {
    const session = this.#board.ensure(key, source, now, payload);
    if (source === 'task') session.source = source;
    // An id or a missing name comes back empty and must not wipe the name that an earlier event
    // gave.
    session.name = sanitizeSessionName(payload.taskName) || session.name;
    session.detail = sanitizeSessionName(payload.nodeName) || session.detail;
    return session;
  }
}

const STUDIO_WORK: ReadonlySet<string> = new Set(['chat-token', 'chat-tool', 'live-code', 'files-changed']);
/**
 * These only keep a draft alive: they refresh updatedAt and leave thinking as it is, unless no
 * activity is set yet.
 */
const STUDIO_SIGNS: ReadonlySet<string> = new Set(['live-frame', 'plan-updated', 'chat-message', 'test-run-updated']);

export function readStudioEvent(board: ActivityBoard, { type: given, draftId, busy }: Loose, now: number): void {
  const type = text(given);
  const key = `studio:${text(draftId) || 'default'}`;
  const known = board.sessions.get(key);
  const ensure = () => board.ensure(key, 'studio', now, { draftId });
  if (type === 'chat-state' && busy === false) {
    const wasLive = board.live.delete(key);
    // A known draft without activity isn't finished again, so a repeated busy false doesn't
    // prolong how long done is shown.
    if (known?.activity || (wasLive && !known)) board.finish(ensure(), 'done', now);
    return;
  }
  const isStart = type === 'chat-state' && busy === true;
  const isSign = type === 'chat-reasoning' || STUDIO_WORK.has(type) || STUDIO_SIGNS.has(type);
  const isAtWork = known?.activity !== undefined || board.live.has(key);
  if (!isStart && !(isSign && isAtWork)) return;
  // With 0 for the time the guard can't compare order; it only refuses signs that come too soon
  // after a noted end.
  if (!board.guard.admit(key, 0, isStart ? 'start' : 'continue', now)) return;
  const session = ensure();
  board.live.add(key);
  // A repeated busy true must not throw a working draft back to thinking.
  if (isStart) session.setActivity(session.activity ?? 'thinking', now);
  else if (type === 'chat-reasoning') session.think(now);
  else if (STUDIO_WORK.has(type) || !session.activity) session.setActivity('working', now);
  else session.updatedAt = now;
}
