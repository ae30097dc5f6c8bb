// What a session tells its listeners. Events come in the order of the agent's frames, while the frame is handled. A
// listener that throws is logged and keeps nobody else from hearing the event.

import type { TurnKind } from '../../../agent/contract.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import type { SessionState } from './protocol/frames.ts';
import type { PermissionRequestPayload } from './protocol/permissionRequest.ts';
import type { FrameRuntimeEvent } from './protocol/runtimeFrames.ts';
import type { SubagentComplete, SubagentProgress, SubagentStart } from './protocol/subagents.ts';
import type { ToolResult, ToolUse } from './protocol/toolCalls.ts';
import type { CompletionStats, ContextUsage, ModelShare, TurnOutcome } from './protocol/turnEnd.ts';
import type { Receipt } from './protocol/warnings.ts';

/** Stands in every payload of a turn that the agent started by itself, with its `turnId`; listeners of a user's turn
 * pass those over. */
export interface TurnMark {
  readonly turnId?: string;
  readonly autonomous?: true;
}

export interface StateChange {
  readonly state: SessionState;
  readonly detail?: string;
  /** The turn waits for a free worker. */
  readonly queued?: true;
  readonly queuePosition?: number;
  readonly etaSeconds?: number;
}

export interface TurnError {
  readonly code: string;
  readonly message: string;
  readonly engineId: string;
  /** False when the same request would fail again. */
  readonly recoverable: boolean;
  readonly cause?: unknown;
}

export interface TurnComplete {
  /** The whole reply. */
  readonly finalMessage: string;
  readonly stats: CompletionStats;
  readonly outcome?: TurnOutcome;
}

/** Listeners pass over kinds that they don't know. */
export type RuntimeEvent =
  | FrameRuntimeEvent
  | Receipt
  /** Comes again and again while the wait lasts. */
  | { readonly kind: 'waiting-network' }
  | { readonly kind: 'network-restored'; readonly waitedMs: number }
  | { readonly kind: 'approval-required-hint'; readonly toolUseId: string; readonly toolName?: string }
  | { readonly kind: 'context-usage'; readonly usage: ContextUsage }
  | ({ readonly kind: 'turn-outcome' } & TurnOutcome);

export interface SessionEvents {
  readonly token: { readonly text: string };
  /** A `toolUseId` that comes again renews the name and input of the same call. */
  readonly toolUse: ToolUse;
  readonly toolResult: ToolResult;
  readonly permissionRequest: PermissionRequestPayload;
  readonly stateChange: StateChange;
  readonly warning: { readonly code: string; readonly message: string };
  readonly error: TurnError;
  readonly complete: TurnComplete;
  readonly runtimeEvent: RuntimeEvent;
  /** A call to a model between two turns, such as whether a goal is reached. */
  readonly spent: ModelShare;
  /** Only for turns that the agent starts by itself. */
  readonly turnStarted: { readonly turnId: string; readonly kind: Exclude<TurnKind, 'user'> };
  readonly subagentStart: SubagentStart;
  readonly subagentProgress: SubagentProgress;
  readonly subagentComplete: SubagentComplete;
}

export type SessionEvent = keyof SessionEvents;
export type SessionPayload<Event extends SessionEvent> = SessionEvents[Event] & TurnMark;
type Listener<Event extends SessionEvent> = (payload: SessionPayload<Event>) => void;

export abstract class SessionEmitter {
  abstract readonly engineId: string;
  protected readonly log: Log;
  readonly #listeners = new Map<SessionEvent, Set<{ readonly hear: Listener<never> }>>();

  constructor(log: Log) {
    this.log = log;
  }

  /** Returns the function that ends the subscription. */
  on<Event extends SessionEvent>(event: Event, hear: Listener<Event>): () => void {
    const listeners = this.#listeners.get(event) ?? new Set();
    const listener = { hear };
    this.#listeners.set(event, listeners.add(listener));
    return () => listeners.delete(listener);
  }

  /** Whoever subscribes while an event is told hears the next one first. An error that nobody hears is logged. */
  emit<Event extends SessionEvent>(event: Event, payload: SessionPayload<Event>): void {
    const listeners = this.#listeners.get(event);
    if (!listeners?.size) {
      if (event === 'error') this.#logUnheard(payload as SessionPayload<'error'>);
      return;
    }
    for (const listener of [...listeners]) {
      if (!listeners.has(listener)) continue;
      try {
        listener.hear(payload as never);
      } catch (error) {
        this.log.error(this.engineId, `A listener of "${event}" failed`, { message: messageOf(error) });
      }
    }
  }

  protected dropListeners(): void {
    for (const listeners of this.#listeners.values()) listeners.clear();
  }

  #logUnheard({ code, message }: TurnError): void {
    this.log.warn(this.engineId, `[${this.engineId}] error 事件无监听者，仅记录不抛`, {
      code,
      message: message.slice(0, 200),
    });
  }
}
