// What running conversations tell the windows about their turns, beside the transcript and the streamed reply. What a
// window may ask for later is remembered: the running turn, the last one, how full the context is, the goal. In memory only.

import { randomUUID } from 'node:crypto';
import { billingSituationFor, noteBillingFailure } from '../../../../base/billing/spendGuard.ts';
import { present } from '../../../../base/loose.ts';
import { broadcast } from '../../../../bridge/pushes.ts';
import type { OpenForm, SubagentEvent } from '../../../../bridge/requests/conversations.ts';
import type { Goal } from '../../../../core/engines/protocol/goal.ts';
import type { ContextUsage, RateLimit } from '../../../../core/engines/protocol/turnEnd.ts';
import type { RuntimeEvent } from '../../../../core/engines/sessionEvents.ts';
import type { ReplyFailure, ReplyOutcome } from '../reply/recorder.ts';
import type { SubagentPhase } from '../reply/reply.ts';
import { subagentEvent } from './subagentEvent.ts';
import type { TimelineEntry } from './timeline.ts';

/**
 * Not a hard limit: only idle conversations make room, so the map grows beyond it while every
 * track has a running turn.
 */
export const MAX_TRACKS = 500;

/** Why nobody waits for an answer any more. */
export type RequestEnd = 'answered' | 'timeout' | 'stopped' | 'turn-ended';

/**
 * Shared by the start and the end of a turn. `at` is the time of the event itself, so it means the
 * beginning in "turn-started" and the end in "turn-finished".
 */
interface TurnFacts {
  readonly turnId: string;
  /** Milliseconds since 1970. */
  readonly at: number;
  /** Absent for a user's turn. */
  readonly turnKind?: string;
  readonly autonomous?: true;
}

type OutcomeEvent = { readonly kind: 'turn-outcome' } & ReplyOutcome;

/**
 * The engine's own "turn-outcome" is taken out and replaced by the one built on ReplyOutcome, so
 * that narrowing by `kind` gives a single shape.
 */
export type ConversationRuntimeEvent = { readonly conversationId: string } & (
  | Exclude<RuntimeEvent, { readonly kind: 'turn-outcome' }>
  | OutcomeEvent
  | ({ readonly kind: 'turn-started'; readonly speakerName?: string } & TurnFacts)
  | ({
      readonly kind: 'turn-finished';
      readonly durationMs: number;
      readonly interrupted: boolean;
      readonly failure?: ReplyFailure;
    } & TurnFacts)
  | { readonly kind: 'goal-updated'; readonly goal: Goal | undefined }
  | { readonly kind: 'model-rerouted'; readonly from: string; readonly to: string }
  | {
      readonly kind: 'request-closed';
      readonly requestId: string;
      readonly requestKind: string;
      readonly reason: RequestEnd;
    }
  | { readonly kind: 'timeline-entry'; readonly entry: TimelineEntry }
  | SubagentEvent
);

/**
 * A track is never changed in place: each piece of news puts a new object into the map. Whoever
 * holds one has a snapshot and must ask again for later news.
 */
export interface RuntimeTrack {
  readonly updatedAt: number;
  /** Absent when nothing runs. */
  readonly activeTurn?: { readonly turnId: string; readonly startedAt: number; readonly autonomous?: true };
  /**
   * The turn that ended last, which may be an autonomous one that ended while the user's turn
   * still runs. `at` is its end.
   */
  readonly lastTurn?: {
    readonly turnId: string;
    readonly at: number;
    readonly durationMs: number;
    readonly interrupted: boolean;
  };
  readonly context?: ContextUsage;
  readonly goal?: Goal | undefined;
  /** They wait for somebody to fill them in. */
  readonly forms?: readonly OpenForm[];
  readonly reroutedTo?: { readonly from: string; readonly to: string; readonly at: number };
  readonly rateLimits?: { readonly limits: readonly RateLimit[]; readonly at: number };
}

export interface TurnBegin {
  readonly turnKind?: string;
  /** The engine started it by itself. */
  readonly autonomous?: boolean;
  readonly speakerName?: string;
}

export interface ConversationTurn {
  readonly turnId: string;
  readonly startedAt: number;
  /** Counts once. */
  finish(interrupted: boolean, failure?: ReplyFailure): void;
}

type TurnListener = (conversationId: string, end: { readonly interrupted: boolean }) => void;

/**
 * Every event takes the same path: what is worth remembering goes into the conversation's track,
 * then the event is broadcast. Turns add their own steps around it, because the running and the
 * last turn are written by begin and finish and not read from events.
 */
export class ConversationEvents {
  /** The one that was touched last stands last. */
  readonly #tracks = new Map<string, RuntimeTrack>();
  readonly #turnListeners = new Set<TurnListener>();
  readonly #now: () => number;

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  /**
   * An event without a conversation id is dropped. The track is updated before the broadcast, so a
   * window that asks on hearing the event finds the new state.
   */
  emitConversationRuntimeEvent(event: ConversationRuntimeEvent): void {
    if (!event.conversationId) return;
    const told = event.kind === 'turn-outcome' ? withBillingNotice(event) : event;
    // An event with nothing to remember still touches the track, which keeps the conversation from
    // being forgotten early.
    this.#touch(event.conversationId, this.#newsIn(event));
    broadcast('CONVERSATION_RUNTIME_EVENT', told);
  }

  /**
   * Registers the turn as the active one, announces it, and returns the handle that ends it. The
   * facts made here are used again by finish, so both events carry the same id, kind and autonomy.
   */
  beginConversationTurn(conversationId: string, begin: TurnBegin = {}): ConversationTurn {
    const { turnKind = 'user', autonomous = false, speakerName } = begin;
    const turnId = `turn_${randomUUID()}`;
    const startedAt = this.#now();
    const facts = present({
      turnId,
      turnKind: turnKind === 'user' ? undefined : turnKind,
      autonomous: autonomous || undefined,
    });
    const { activeTurn } = this.track(conversationId);
    // Only a user's turn is protected from being replaced, and only against an autonomous one. In
    // all other cases the newer turn becomes the active one.
    const isBehindUser = autonomous && activeTurn !== undefined && !activeTurn.autonomous;
    if (!isBehindUser) {
      this.#touch(conversationId, { activeTurn: { turnId, startedAt, ...(autonomous && { autonomous }) } });
    }
    const started = present({ ...facts, speakerName: speakerName || undefined });
    this.emitConversationRuntimeEvent({ kind: 'turn-started', conversationId, at: startedAt, ...started });

    let isFinished = false;
    const finish = (interrupted: boolean, failure?: ReplyFailure) => {
      // Later calls return before anything is written, so the first `interrupted` and `failure`
      // stand and listeners hear of the end once.
      if (isFinished) return;
      isFinished = true;
      const at = this.#now();
      // The system clock can be set back during a turn: a start at 1000 and an end at 990 give a
      // duration of 0, not -10.
      const lastTurn = { turnId, at, durationMs: Math.max(at - startedAt, 0), interrupted };
      // Another turn may be the active one by now, or this one may have run behind a user's turn.
      // Without comparing ids, its end would make a running conversation look idle.
      const isActive = this.track(conversationId).activeTurn?.turnId === turnId;
      // The key has to be present with the value undefined, since it must overwrite the old
      // activeTurn when the track is merged.
      this.#touch(conversationId, { lastTurn, ...(isActive && { activeTurn: undefined }) });
      this.emitConversationRuntimeEvent({
        kind: 'turn-finished',
        conversationId,
        ...facts,
        ...lastTurn,
        ...(failure && { failure }),
      });
      // Goes through a copy, so listeners that subscribe or unsubscribe meanwhile don't change
      // this round. They come last, when the track and the windows already know of the end.
      for (const hear of [...this.#turnListeners]) quietly(() => hear(conversationId, { interrupted }));
    };
    return { turnId, startedAt, finish };
  }

  /** What is known of the conversation's turns. */
  track(conversationId: string): RuntimeTrack {
    return this.#tracks.get(conversationId) ?? this.#touch(conversationId);
  }

  /** Hears the end of every turn. Returns the function that ends the subscription. */
  onTurnFinished(hear: TurnListener): () => void {
    // The wrapper gives each subscription its own identity: the same function subscribed twice is
    // called twice, and ending one subscription leaves the other.
    const own: TurnListener = (conversationId, end) => hear(conversationId, end);
    this.#turnListeners.add(own);
    return () => void this.#turnListeners.delete(own);
  }

  emitSubagent(conversationId: string, phase: SubagentPhase, payload: object): void {
    this.emitConversationRuntimeEvent({ conversationId, ...subagentEvent(phase, payload) });
  }

  /** A conversation in which a turn runs keeps its track. */
  #touch(conversationId: string, news: Partial<RuntimeTrack> = {}): RuntimeTrack {
    const known = this.#tracks.get(conversationId);
    const track = { ...known, ...news, updatedAt: this.#now() };
    // Room is made only for a conversation that is new to the map; an update of a known one drops
    // nothing.
    if (!known && this.#tracks.size >= MAX_TRACKS) {
      // The map is ordered by last touch, so the first idle entry is the one untouched for
      // longest.
      const oldestIdle = [...this.#tracks].find(([, { activeTurn }]) => !activeTurn);
      if (oldestIdle) this.#tracks.delete(oldestIdle[0]);
    }
    // Setting a known key would leave it at its old position, so it is deleted first to move to
    // the end.
    this.#tracks.delete(conversationId);
    this.#tracks.set(conversationId, track);
    return track;
  }

  #formsWithout({
    conversationId,
    requestId,
  }: {
    readonly conversationId: string;
    readonly requestId: string;
  }): readonly OpenForm[] {
    return (this.#tracks.get(conversationId)?.forms ?? []).filter((form) => form.requestId !== requestId);
  }

  /**
   * Picks from an event what the track should remember. An empty result leaves the remembered
   * fields as they are.
   */
  #newsIn(event: ConversationRuntimeEvent): Partial<RuntimeTrack> {
    const at = this.#now();
    switch (event.kind) {
      case 'context-usage':
        return { context: event.usage };
      case 'context-compacted': {
        const { context } = this.track(event.conversationId);
        // Only the used tokens change: 900 of 1000 compacted to 100 becomes 100 of 1000. Without
        // an earlier context or a count above zero there is nothing to correct.
        return context && event.afterTokens ? { context: { ...context, usedTokens: event.afterTokens } } : {};
      }
      case 'goal-updated':
        return { goal: event.goal };
      case 'elicitation-request': {
        const { message, requestId, schema, server } = event;
        // A form asked again under the same request id replaces the earlier one and moves to the
        // end.
        return { forms: [...this.#formsWithout(event), { requestId, server, message, schema }] };
      }
      case 'request-closed':
        return { forms: this.#formsWithout(event) };
      case 'model-rerouted':
        return { reroutedTo: { from: event.from, to: event.to, at } };
      case 'turn-outcome':
        // An outcome without limits keeps those heard before, along with their time.
        return event.rateLimits?.length ? { rateLimits: { limits: event.rateLimits, at } } : {};
      default:
        return {};
    }
  }
}

/** A failure for an empty balance says which one it is and what people can do. */
function withBillingNotice<Event extends OutcomeEvent>(event: Event): Event {
  const { failure } = event;
  // A failure that already carries its billing situation passes unchanged and isn't noted again.
  if (!failure || failure.billing) return event;
  const said = `${failure.kind} ${failure.message}`;
  const { status } = failure;
  noteBillingFailure(said, { status });
  const found = billingSituationFor(said, { status });
  if (!found) return event;
  // Without a situation of its own, the kind of the notice serves as one, such as { kind:
  // 'balance' }.
  const { notice, situation = { kind: notice.kind } } = found;
  return { ...event, failure: { ...failure, message: notice.message, billing: situation } };
}

/** The turn is over, whatever its listeners do. */
function quietly(work: () => void): void {
  try {
    work();
  } catch {}
}
