// The fast pushes of running turns: streamed text, who is typing, notices and signs of life. A window that was reloaded
// gets the reply so far again.

import { present } from '../../../../base/loose.ts';
import { type AppEvent, type EventBus, getEventBus } from '../../../../bridge/eventBus.ts';
import { broadcast } from '../../../../bridge/pushes.ts';
import type { Warning } from '../../../../bridge/requests/conversations.ts';
import type { QueuePlace } from '../reply/reply.ts';
import type { RunningTurn, RunningTurns } from '../runningTurns.ts';
import type { ToolCallStream } from './toolCallStream.ts';

export interface StreamPushesNeeds {
  readonly turns: Pick<RunningTurns, 'of'>;
  readonly toolCalls: Pick<ToolCallStream, 'flushToolCalls' | 'resendToolCalls'>;
  readonly eventBus?: Pick<EventBus, 'emit'>;
}

export type TurnWarning = Omit<Warning, 'conversationId' | 'speakerName'>;

export class StreamPushes {
  readonly #turns: StreamPushesNeeds['turns'];
  readonly #toolCalls: StreamPushesNeeds['toolCalls'];
  readonly #eventBus: Pick<EventBus, 'emit'>;

  constructor({ turns, toolCalls, eventBus = getEventBus() }: StreamPushesNeeds) {
    this.#turns = turns;
    this.#toolCalls = toolCalls;
    this.#eventBus = eventBus;
  }

  /** `segment` is the block of the reply that the text belongs to. */
  emitStreamToken(conversationId: string, speakerName: string, delta: string, segment?: number): void {
    const token = present({ conversationId, speakerName, delta, segment });
    broadcast('CONVERSATION_STREAM_TOKEN', token);
    this.#announce({ type: 'session.token', sessionId: conversationId, delta });
  }

  emitTyping(conversationId: string, typing: boolean, speakerName: string): void {
    if (!typing) this.#toolCalls.flushToolCalls(conversationId);
    broadcast('CONVERSATION_TYPING', { conversationId, typing, speakerName });
    const [from, to] = typing ? ['idle', 'typing'] : ['typing', 'idle'];
    const change = { sessionId: conversationId, from, to, reason: speakerName, ts: Date.now() };
    this.#announce({ type: 'session.state.change', ...change });
  }

  /** To be called when a turn has ended: windows take it for the last one, but another may run on. */
  keepTyping(conversationId: string): void {
    const turn = this.#turns.of(conversationId);
    if (turn) this.emitTyping(conversationId, true, turn.speakerName);
  }

  emitWarning(conversationId: string, speakerName: string, warning: TurnWarning): void {
    broadcast('CONVERSATION_WARNING', { conversationId, speakerName, ...warning });
  }

  /** The turn says nothing, but works or waits. */
  emitProgress(
    conversationId: string,
    speakerName: string,
    progress: { readonly seconds: number; readonly toolName: string } & Partial<QueuePlace>,
  ): void {
    broadcast('CONVERSATION_PROGRESS', { conversationId, speakerName, ...progress });
  }

  /** For a window that was reloaded: who is typing, and the running reply with its tool calls. */
  resyncTurn(conversationId: string): void {
    const turn = this.#turns.of(conversationId);
    if (turn) this.emitTyping(conversationId, true, turn.speakerName);
    this.resyncTurnText(conversationId);
    this.#toolCalls.resendToolCalls(conversationId);
  }

  resyncTurnText(conversationId: string): void {
    const turn = this.#turns.of(conversationId);
    if (turn && !turn.state.flushed && turn.state.text !== '') this.#replay(conversationId, turn);
  }

  /** After an attempt that counts no more: the window can't know how much of the text to drop. */
  replaceTurnText(conversationId: string): void {
    const turn = this.#turns.of(conversationId);
    if (turn && !turn.state.flushed) this.#replay(conversationId, turn);
  }

  #replay(conversationId: string, { speakerName, state: { recorder, text } }: RunningTurn): void {
    const segments = recorder.textSegments();
    const pieces = segments.length > 0 ? segments : [{ segment: recorder.currentSegment(), text }];
    for (const [position, piece] of pieces.entries()) {
      broadcast('CONVERSATION_STREAM_TOKEN', {
        conversationId,
        speakerName,
        delta: piece.text,
        segment: piece.segment,
        replay: position === 0 ? 'start' : 'more',
      });
    }
  }

  #announce(event: AppEvent): void {
    try {
      this.#eventBus.emit(event);
    } catch {
      // A listener's failure is no reason to stop the turn.
    }
  }
}
