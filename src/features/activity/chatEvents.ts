// What the events of conversations say about the work in them.

import { type Loose, number, text } from '../../base/loose.ts';
import type { PushName } from '../../bridge/requests/index.ts';
import type { ActivityBoard, EventReader } from './board.ts';
import { sanitizeSessionName } from './names.ts';
import type { EventKind } from './orderingGuard.ts';
import type { ActivitySession } from './session.ts';

/**
 * Approvals use the same key, so one that names a conversation waits on that chat's own session.
 * Payloads without a conversation share 'conv:default'.
 */
export const chatKey = ({ conversationId }: Loose): string => `conv:${text(conversationId) || 'default'}`;

export function chatEvents(board: ActivityBoard): Partial<Record<PushName, EventReader>> {
  const ensure = ({ conversationId }: Loose, now: number) =>
    board.ensure(chatKey({ conversationId }), 'conv', now, { conversationId });

  function noteWork(payload: Loose, now: number, activity?: 'working'): void {
    // Asked before `ensure`, which would put a session on the board even for an event that the
    // guard refuses.
    if (!board.guard.admit(chatKey(payload), 0, 'continue', now)) return;
    const session = ensure(payload, now);
    // Without a given activity the present one stays, so typing doesn't turn 'thinking' into
    // 'working'.
    session.setActivity(activity ?? session.activity ?? 'working', now);
    session.detail = sanitizeSessionName(payload.speakerName) || session.detail;
  }

  function rename({ id, title, deleted }: Loose): void {
    const conversationId = text(id);
    const session = board.sessions.get(chatKey({ conversationId }));
    const name = sanitizeSessionName(title);
    // Without an id the key above is that of the default chat, which must be neither renamed nor
    // deleted.
    if (!conversationId) return;
    if (deleted === true) board.sessions.delete(chatKey({ conversationId }));
    else if (name) board.titles.set(conversationId, name);
    if (session && name) session.name = name;
  }

  const streamed: EventReader = (payload, now) => noteWork(payload, now, 'working');
  return {
    CONVERSATION_RUNTIME_EVENT(payload, now) {
      // `ensure` is passed as a function, so that a session is begun only by those kinds of event
      // that call for one.
      if (text(payload.conversationId)) readTurnEvent(board, payload, now, () => ensure(payload, now));
    },
    /** What comes again for a window that was reloaded is no news. */
    CONVERSATION_STREAM_TOKEN: (payload, now) => payload.replay === undefined && streamed(payload, now),
    CONVERSATION_TOOL_CALLS: streamed,
    /** The turn's own events tell of its end. */
    CONVERSATION_TYPING: (payload, now) => payload.typing === true && noteWork(payload, now),
    CONVERSATION_PROGRESS: (payload, now) => board.touch(chatKey(payload), now),
    /** What the approval gate holds is an approval. */
    CONVERSATION_PERMISSION_REQUEST(payload, now) {
      const requestId = text(payload.requestId);
      // The prefix tells the waits apart: a new turn ends those with `perm:`, while `ask:` marks
      // questions and `appr:` approvals.
      if (requestId && payload.held !== true) ensure(payload, now).wait(`perm:${requestId}`, now);
    },
    /** A turn that never came to its agent doesn't say why it ended. */
    CONVERSATION_WARNING(payload, now) {
      if (payload.code !== 'SEND_FAILED') return;
      const session = ensure(payload, now);
      // While a turn is known, its own events report the end, and a failed sending must not end it
      // early.
      if (session.turns.size === 0) board.finish(session, 'error', now);
    },
    CONVERSATION_CREATED: rename,
    CONVERSATION_UPDATED: rename,
  };
}

function readTurnEvent(board: ActivityBoard, payload: Loose, now: number, ensure: () => ActivitySession): void {
  const key = chatKey(payload);
  const session = board.sessions.get(key);
  const [turnId, requestId] = [text(payload.turnId), text(payload.requestId)];
  const admits = (kind: EventKind) => board.guard.admit(key, number(payload.at), kind, now);
  switch (payload.kind) {
    case 'turn-started':
      if (admits('start')) beginTurn(ensure(), payload, now);
      break;
    case 'reasoning':
      // Reasoning alone begins no work; it counts only where an activity or a turn is already
      // known.
      if (session && (session.activity || session.turns.size > 0) && admits('continue')) session.think(now);
      break;
    case 'turn-finished':
      // `settleTurn` stands first because it also removes the turn, which has to happen even if
      // the guard then refuses the event.
      if (settleTurn(session, turnId) && admits('terminal')) endTurn(board, session, ensure, payload, now);
      break;
    case 'turn-outcome':
      // Takes nothing from the turns: that is left to 'turn-finished'. A missing `completed` isn't
      // a failure, only an explicit false.
      if (payload.failure && payload.completed === false && isTurnOf(session, turnId)) {
        board.finish(ensure(), 'error', now);
      }
      break;
    case 'clarify-request':
    case 'elicitation-request':
      if (requestId) ensure().wait(`ask:${requestId}`, now);
      break;
    case 'request-closed':
      if (!session) break;
      // The event doesn't say which kind of request was closed, so both keys are tried; deleting
      // one that isn't there does nothing.
      for (const kind of ['ask', 'perm']) session.waits.delete(`${kind}:${requestId}`);
      board.dropIfOver(session);
      break;
    case 'tool-output':
    case 'patch-preview':
      if (session?.activity && admits('continue')) session.setActivity('working', now);
      break;
    case 'subagent':
    case 'retry-status':
    case 'steer-applied':
      board.touch(key, now);
  }
}

function beginTurn(session: ActivitySession, { turnId, speakerName }: Loose, now: number): void {
  if (text(turnId)) session.noteTurn(text(turnId));
  // A permission still open from before is no longer waited for once a new turn runs.
  session.endWaits('perm:');
  session.setActivity(session.activity ?? 'thinking', now);
  session.detail = sanitizeSessionName(speakerName) || session.detail;
}

/** What was stopped isn't done. */
function endTurn(
  board: ActivityBoard,
  session: ActivitySession | undefined,
  ensure: () => ActivitySession,
  { failure, interrupted }: Loose,
  now: number,
): void {
  // Comes before `failure`, so a stopped turn that also reports one isn't shown as an error. The
  // session stays on the board only while something in it still waits.
  if (interrupted === true) {
    if (!session) return;
    session.activity = undefined;
    board.guard.noteEnd(session.key, now);
    if (session.waits.size === 0) board.sessions.delete(session.key);
  } else if (failure) board.finish(ensure(), 'error', now);
  else if (session?.activity) board.finish(session, 'done', now);
}

/** Whether the chat's work ends with this turn: another may go on, and an older one may end once more. */
function settleTurn(session: ActivitySession | undefined, turnId: string): boolean {
  // Where turns can't be told apart, any end counts as the end of the work; otherwise a chat whose
  // start was missed would never finish.
  if (!session || !turnId || session.turns.size === 0) return true;
  // With turns a and b known, the end of a gives false, a second end of a gives false again, and
  // the end of b gives true.
  return session.turns.delete(turnId) && session.turns.size === 0;
}

/**
 * As lenient as `settleTurn` when the session, the id or the turns are unknown, but it only asks
 * and removes nothing.
 */
const isTurnOf = (session: ActivitySession | undefined, turnId: string): boolean =>
  !session || !turnId || session.turns.size === 0 || session.turns.has(turnId);
