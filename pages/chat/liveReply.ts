// The reply that is being written at the moment. It takes every piece as it comes and shows what has changed once a frame.

import { shallowRef } from 'vue';
import type { StreamToken, ToolCallsPush } from '../bridge.ts';
import { oncePerFrame } from './perFrame.ts';
import { isRunning, type ReplyPart, withCall, withPart } from './replyParts.ts';

/** Characters: of what runs, people want to see where it is. */
const MAX_RUNNING_OUTPUT = 20_000;

export interface ShownReply {
  readonly parts: readonly ReplyPart[];
  readonly reasoning: string;
}

export class LiveReply {
  #parts: readonly ReplyPart[] = [];
  #reasoning = '';
  readonly shown = shallowRef<ShownReply>({ parts: [], reasoning: '' });
  readonly #show = oncePerFrame(() => {
    this.shown.value = { parts: this.#parts, reasoning: this.#reasoning };
  });

  takeText({ delta, segment = Math.max(this.#parts.length - 1, 0), replay }: StreamToken): void {
    // The calls are not sent again with the text.
    if (replay === 'start') this.#parts = this.#parts.map(({ calls }) => ({ text: '', calls }));
    this.#parts = withPart(this.#parts, segment, ({ text, calls }) => ({ text: text + delta, calls }));
    this.#show();
  }

  takeCalls({ toolCalls, toolSegments = {} }: ToolCallsPush): void {
    for (const call of toolCalls) {
      const segment = toolSegments[call.toolUseId] ?? Math.max(this.#parts.length - 1, 0);
      this.#parts = withPart(this.#parts, segment, ({ text, calls }) => ({ text, calls: withCall(calls, call) }));
    }
    this.#show();
  }

  /** What a call says until it ends; then its whole output comes. */
  takeOutput(toolUseId: string, piece: string): void {
    this.#parts = this.#parts.map(({ text, calls }) => ({
      text,
      calls: calls.map((call) => {
        if (call.toolUseId !== toolUseId || !isRunning(call)) return call;
        return { ...call, output: `${call.output ?? ''}${piece}`.slice(-MAX_RUNNING_OUTPUT) };
      }),
    }));
    this.#show();
  }

  takeReasoning(piece: string): void {
    this.#reasoning += piece;
    this.#show();
  }
}
