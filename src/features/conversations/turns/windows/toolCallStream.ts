// Shows the windows the tool calls of running turns: only what changed, a few times a second, long outputs as previews.
// The whole outputs stay at hand until the turn's transcript has them.

import { type EventBus, getEventBus } from '../../../../bridge/eventBus.ts';
import { broadcast } from '../../../../bridge/pushes.ts';
import { previewOutput } from '../../transcripts/toolOutputs.ts';
import type { ToolCallRecord } from '../../transcripts/utterance.ts';

export const TOOL_PUSH_INTERVAL_MS = 250;

interface Stream {
  readonly turn: unknown;
  speakerName: string;
  /** By tool-use id: the records last taken, and what waits to be pushed. */
  readonly taken: Map<string, ToolCallRecord>;
  readonly pending: Map<string, ToolCallRecord>;
  readonly segments: Map<string, number>;
  readonly wholeOutputs: Map<string, string>;
  lastAt: number;
  timer: NodeJS.Timeout | undefined;
}

export class ToolCallStream {
  readonly #streams = new Map<string, Stream>();
  readonly #eventBus: Pick<EventBus, 'emit'>;
  readonly #now: () => number;

  constructor(eventBus: Pick<EventBus, 'emit'> = getEventBus(), now: () => number = Date.now) {
    this.#eventBus = eventBus;
    this.#now = now;
  }

  /** `calls` are all of the turn so far. A call that changed comes as a new record. */
  pushToolCalls(
    conversationId: string,
    speakerName: string,
    calls: readonly ToolCallRecord[],
    turn?: unknown,
    segmentOf: (toolUseId: string) => number | undefined = () => undefined,
  ): void {
    const stream = this.#streamOf(conversationId, turn);
    stream.speakerName = speakerName;
    for (const call of calls) {
      const { toolUseId, toolName } = call;
      const taken = stream.taken.get(toolUseId);
      if (!toolUseId || taken === call) continue;
      stream.taken.set(toolUseId, call);
      stream.pending.set(toolUseId, outgoing(call, stream.wholeOutputs));
      const segment = segmentOf(toolUseId);
      if (segment !== undefined) stream.segments.set(toolUseId, segment);
      if (!taken) this.#announce(conversationId, toolUseId, toolName);
    }
    if (stream.pending.size === 0 || stream.timer) return;
    const wait = stream.lastAt + TOOL_PUSH_INTERVAL_MS - this.#now();
    if (wait <= 0) this.#send(conversationId, stream);
    else stream.timer = setTimeout(() => this.#send(conversationId, stream), wait).unref();
  }

  /** Pushes at once what waits. */
  flushToolCalls(conversationId: string): void {
    const stream = this.#streams.get(conversationId);
    if (stream && stream.pending.size > 0) this.#send(conversationId, stream);
  }

  /** Pushes every call of the running turn again, for a window that was reloaded. */
  resendToolCalls(conversationId: string): void {
    const stream = this.#streams.get(conversationId);
    if (!stream) return;
    for (const [id, call] of stream.taken) stream.pending.set(id, outgoing(call, stream.wholeOutputs));
    this.flushToolCalls(conversationId);
  }

  /** The whole output of a call whose pushed copy is a preview. */
  liveToolOutput(conversationId: string, toolUseId: string): string | undefined {
    return this.#streams.get(conversationId)?.wholeOutputs.get(toolUseId);
  }

  /** The turn has ended and its transcript holds the outputs. */
  clearToolOutput(conversationId: string): void {
    this.flushToolCalls(conversationId);
    this.#streams.delete(conversationId);
  }

  #streamOf(conversationId: string, turn: unknown): Stream {
    const running = this.#streams.get(conversationId);
    if (running && (turn === undefined || turn === running.turn)) return running;
    this.flushToolCalls(conversationId);
    const stream: Stream = {
      turn,
      speakerName: '',
      taken: new Map(),
      pending: new Map(),
      segments: new Map(),
      wholeOutputs: new Map(),
      lastAt: 0,
      timer: undefined,
    };
    this.#streams.set(conversationId, stream);
    return stream;
  }

  #send(conversationId: string, stream: Stream): void {
    clearTimeout(stream.timer);
    stream.timer = undefined;
    const toolCalls = [...stream.pending.values()];
    const segments = toolCalls.flatMap(({ toolUseId }) => {
      const segment = stream.segments.get(toolUseId);
      return segment === undefined ? [] : [[toolUseId, segment] as const];
    });
    const toolSegments = segments.length > 0 && { toolSegments: Object.fromEntries(segments) };
    const { speakerName } = stream;
    stream.pending.clear();
    stream.lastAt = this.#now();
    broadcast('CONVERSATION_TOOL_CALLS', {
      conversationId,
      speakerName,
      toolCalls,
      ...toolSegments,
    });
  }

  #announce(sessionId: string, toolUseId: string, toolName: string): void {
    try {
      this.#eventBus.emit({ type: 'session.tool.use', sessionId, toolUseId, toolName });
    } catch {
      // A listener's failure is no reason to stop the turn.
    }
  }
}

function outgoing(call: ToolCallRecord, wholeOutputs: Map<string, string>): ToolCallRecord {
  if (typeof call.output !== 'string') return call;
  const { text, truncated } = previewOutput(call.output);
  if (!truncated) return call;
  wholeOutputs.set(call.toolUseId, call.output);
  return { ...call, output: text, outputTruncated: true };
}
