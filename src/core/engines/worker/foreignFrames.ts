// Frames in a turn's stream that belong to another session or turn: a worker may still write for one that was given up.
// They are dropped, and counted for the log.

import type { Log } from '../../../base/log/log.ts';
import { text } from '../../../base/loose.ts';
import { frameTurnId } from '../protocol/fields.ts';
import type { Frame } from '../protocol/frames.ts';
import { agentSupports } from './features.ts';

const TURN_CONTENT_FRAMES = new Set(['complete', 'permissionRequest', 'reasoning', 'token', 'toolResult', 'toolUse']);

export class ForeignFrames {
  readonly #sessionId: string;
  /** Those that began in this stream, the agent's own included. */
  readonly #turns = new Set<string>();
  #drops = { session: 0, turn: 0, beforeTurn: 0 };

  constructor(sessionId: string) {
    this.#sessionId = sessionId;
  }

  has(frame: Frame): boolean {
    const kind = this.#kindOf(frame);
    if (kind) this.#drops[kind] += 1;
    return kind !== undefined;
  }

  log(log: Log): void {
    if (Object.values(this.#drops).every((count) => count === 0)) return;
    const drops = { sessionId: this.#sessionId, ...this.#drops };
    log.warn('worker-session', '[worker-path] 丢弃不属于本会话 / 本回合的帧', drops);
    this.#drops = { session: 0, turn: 0, beforeTurn: 0 };
  }

  #kindOf(frame: Frame): 'session' | 'turn' | 'beforeTurn' | undefined {
    const sessionId = text(frame.session_id);
    const turnId = frameTurnId(frame);
    if (sessionId && sessionId !== this.#sessionId) return 'session';
    if (!agentSupports('turn_ids')) return undefined;
    if (frame.type === 'turnStarted') this.#turns.add(turnId);
    else if (this.#turns.size > 0) return turnId && !this.#turns.has(turnId) ? 'turn' : undefined;
    else if (!sessionId && TURN_CONTENT_FRAMES.has(frame.type)) return 'beforeTurn';
    return undefined;
  }
}
