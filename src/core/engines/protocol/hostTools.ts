// Tools that the application offers to the agent and carries out itself. The agent gets exactly one answer to each valid
// call that it didn't withdraw, also when the tool fails.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { isRecord, type Loose } from '../../../base/loose.ts';
import { type Frame, MAX_HOST_TOOLS } from './frames.ts';
import {
  buildHostToolResultFrame,
  type HostToolCall,
  parseHostToolCallFrame,
  parseHostToolCancelledFrame,
} from './hostToolFrames.ts';

export interface HostToolResult {
  readonly ok: boolean;
  /** Text or any JSON value. */
  readonly content: unknown;
}

export interface HostToolContext {
  readonly sessionId: string;
  /** Fires when nobody waits for the result any more. */
  readonly signal: AbortSignal;
}

/** Nothing for a tool that it doesn't know. */
export type HostToolDispatcher = (
  call: HostToolCall,
  context: HostToolContext,
) => HostToolResult | Promise<HostToolResult> | undefined;

/** Carries out the calls of all sessions; absent until a component offers tools. */
let hostToolDispatcher: HostToolDispatcher | undefined;

export function setHostToolDispatcher(dispatcher: HostToolDispatcher | undefined): void {
  hostToolDispatcher = dispatcher;
}

/** The definitions that have a name, in the flat form or wrapped as `function`. */
export function hostToolsToWire(definitions: unknown): Loose[] | undefined {
  if (!Array.isArray(definitions)) return undefined;
  const named = definitions.filter(isRecord).filter((entry) => {
    const { name } = isRecord(entry.function) ? entry.function : entry;
    return typeof name === 'string' && name.trim() !== '';
  });
  return named.slice(0, MAX_HOST_TOOLS).map((entry) => ({ ...entry }));
}

interface BrokerNeeds {
  /** Whether the frame was written. */
  readonly writeLine: (frame: Frame) => boolean;
  readonly sessionId: () => string;
  readonly log: Log;
}

const SOURCE = 'quorvane-agent';

/** One session's calls. Tools that ignore their signal run on, but nobody hears of them. */
export class HostToolCallBroker {
  readonly #needs: BrokerNeeds;
  readonly #running = new Map<string, AbortController>();

  constructor(needs: BrokerNeeds) {
    this.#needs = needs;
  }

  /** False for a frame that concerns no host tool. */
  handleFrame(frame: Frame): boolean {
    if (frame.type === 'hostToolCall') this.#call(frame);
    else if (frame.type === 'hostToolCancelled') this.#cancel(frame);
    else return false;
    return true;
  }

  /** Ends every call without an answer. */
  abortAll(reason: string): void {
    const calls = [...this.#running.values()];
    this.#running.clear();
    for (const call of calls) call.abort(reason);
  }

  #call(frame: Frame): void {
    const call = parseHostToolCallFrame(frame);
    if (!call) {
      this.#needs.log.warn(SOURCE, '[quorvane-agent] 宿主工具调用帧不合格，已忽略', { fields: Object.keys(frame) });
      return;
    }
    const running = new AbortController();
    try {
      const outcome = hostToolDispatcher?.(call, { sessionId: this.#needs.sessionId(), signal: running.signal });
      if (!outcome) {
        this.#answer(call, { ok: false, content: `The desktop has no handler for the tool "${call.tool}"` });
        return;
      }
      this.#running.set(call.callId, running);
      void this.#finish(call, running, outcome);
    } catch (error) {
      this.#answer(call, failure(error));
    }
  }

  async #finish(call: HostToolCall, running: AbortController, outcome: HostToolResult | Promise<HostToolResult>) {
    const result = await Promise.resolve(outcome).then(checked, failure);
    if (this.#running.get(call.callId) !== running) return;
    this.#running.delete(call.callId);
    this.#answer(call, result);
  }

  #cancel(frame: Frame): void {
    const cancelled = parseHostToolCancelledFrame(frame);
    const running = cancelled && this.#running.get(cancelled.callId);
    if (!running) return;
    this.#running.delete(cancelled.callId);
    running.abort(cancelled.reason);
  }

  #answer({ callId, tool }: HostToolCall, { ok, content }: HostToolResult): void {
    if (this.#needs.writeLine(buildHostToolResultFrame(callId, ok, content))) return;
    this.#needs.log.warn(SOURCE, '[quorvane-agent] 宿主工具结果写失败', { callId, tool });
  }
}

const checked = (result: unknown): HostToolResult =>
  isRecord(result) && typeof result.ok === 'boolean'
    ? { ok: result.ok, content: result.content }
    : { ok: false, content: 'host tool returned an invalid result' };

const failure = (error: unknown): HostToolResult => ({
  ok: false,
  content: messageOf(error).slice(0, 2000) || 'host tool failed',
});
