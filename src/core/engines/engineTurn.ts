// Turns that the agent starts by itself, to follow a goal or to answer what came too late for the turn before. One runs at
// a time, beside the user's or alone. Whatever becomes of it, it ends in exactly one "complete", and all that it tells is
// marked as its own.

import type { TurnKind } from '../../../agent/contract.ts';
import type { BoundedMap } from '../../base/boundedMap.ts';
import { text } from '../../base/loose.ts';
import { humanizeStreamError } from './errorTexts.ts';
import { completionOf, stateAfter, type Tell, tellEnding, tellFrame } from './frameEvents.ts';
import { frameTurnId } from './protocol/fields.ts';
import type { Frame, SessionState } from './protocol/frames.ts';
import { mapCompletionStats, type TurnOutcome } from './protocol/turnEnd.ts';
import { mapErrorFields } from './protocol/warnings.ts';
import type { SessionPayload, TurnComplete } from './sessionEvents.ts';

export interface EngineTurnNeeds {
  readonly emit: Tell;
  /** The session's state follows the user's turn as long as there is one. */
  readonly hasUserTurn: () => boolean;
  readonly setState: (state: SessionState, detail?: string) => void;
  /** Called when a turn begins; what it gives, when the turn ends. */
  readonly hold: () => () => void;
  /** Ids of turns that are over, whoever started them. */
  readonly endedTurns: BoundedMap<string, true>;
  readonly onEnd: (outcome: TurnOutcome) => void;
}

interface EngineTurn {
  readonly turnId: string;
  readonly startedAt: number;
  readonly tell: Tell;
  readonly release: () => void;
  reply: string;
}

export class EngineTurns {
  readonly #needs: EngineTurnNeeds;
  #turn: EngineTurn | undefined;

  constructor(needs: EngineTurnNeeds) {
    this.#needs = needs;
  }

  get isRunning(): boolean {
    return this.#turn !== undefined;
  }

  begin(turnId: string, kind: Exclude<TurnKind, 'user'>): void {
    if (this.#turn?.turnId === turnId) return;
    this.abandon('superseded');
    const { emit, hold } = this.#needs;
    const tell: Tell = (event, payload) =>
      emit(event, { ...payload, turnId, autonomous: true } as SessionPayload<typeof event>);
    this.#turn = { turnId, startedAt: Date.now(), tell, release: hold(), reply: '' };
    this.#follow('thinking');
    tell('turnStarted', { turnId, kind });
  }

  /** How the turn that a frame belongs to is told of; nothing for a frame of the user's turn. */
  tellerOf(frame: Frame): Tell | undefined {
    const turnId = frameTurnId(frame);
    const isOurs = turnId ? turnId === this.#turn?.turnId : !this.#needs.hasUserTurn();
    return isOurs ? this.#turn?.tell : undefined;
  }

  take(frame: Frame): void {
    const turn = this.#turn;
    if (!turn) return;
    if (frame.type === 'complete') {
      const completion = completionOf(frame, turn);
      this.#end(turn, completion.outcome, completion, frame);
      return;
    }
    if (frame.type === 'error') {
      const failure = { kind: 'other', message: humanizeStreamError(text(frame.message)) } as const;
      this.#end(turn, { completed: false, partial: true, exitReason: 'error', failure });
      if (!mapErrorFields(frame).recoverable) this.#follow('error');
      return;
    }
    if (frame.type === 'token') turn.reply += text(frame.text);
    const state = stateAfter(frame);
    if (state) this.#follow(state, text(frame.detail));
    tellFrame(frame, turn.tell);
  }

  /** Ends a turn for which no last frame will come. */
  abandon(exitReason: string): void {
    if (this.#turn) this.#end(this.#turn, { completed: false, partial: true, exitReason });
  }

  #end(
    { turnId, startedAt, reply, tell, release }: EngineTurn,
    ending: TurnOutcome,
    complete?: TurnComplete,
    frame?: Frame,
  ) {
    this.#turn = undefined;
    this.#needs.endedTurns.set(turnId, true);
    release();
    const outcome = { ...ending, turnId };
    const stats = complete?.stats ?? mapCompletionStats(undefined, Date.now() - startedAt);
    tellEnding(outcome, tell, frame);
    tell('complete', { finalMessage: complete?.finalMessage ?? reply, stats, outcome });
    this.#follow('idle');
    this.#needs.onEnd(outcome);
  }

  #follow(state: SessionState, detail?: string): void {
    if (!this.#needs.hasUserTurn()) this.#needs.setState(state, detail);
  }
}
