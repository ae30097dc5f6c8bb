// A reply as it is read: stretches of text and the tool calls between them, in the order in which they came.

import type { ToolCall, Utterance } from '../bridge.ts';

/** The others are the user's lines, and what the system notes. */
export const isReply = ({ speakerId, kind }: Utterance): boolean => speakerId !== 'user' && kind !== 'system';

/** It may also wait to be allowed. */
export const isRunning = ({ status, interrupted }: ToolCall): boolean =>
  !interrupted && (status === 'pending' || status === 'running');

export type CallState = 'denied' | 'stopped' | 'failed' | 'running' | 'done';

export function stateOf(call: ToolCall): CallState {
  if (call.denied) return 'denied';
  if (call.interrupted) return 'stopped';
  if (call.isError || call.status === 'error') return 'failed';
  return isRunning(call) ? 'running' : 'done';
}

export interface ReplyPart {
  readonly text: string;
  readonly calls: readonly ToolCall[];
}

export function partsOf({ content, toolCalls = [], meta }: Utterance): readonly ReplyPart[] {
  // What went wrong is told apart from what was said.
  const text = content === meta?.failure?.message ? '' : content;
  const calls = toolCalls.length > 0 ? [{ text: '', calls: toolCalls }] : [];
  if (!meta?.segments) return [...calls, ...(text ? [{ text, calls: [] }] : [])];
  return meta.segments.map((segment) =>
    segment.type === 'text'
      ? { text: segment.text, calls: [] }
      : { text: '', calls: toolCalls.filter(({ toolUseId }) => segment.toolUseIds.includes(toolUseId)) },
  );
}

/** Puts what streamed into its part; a part that hasn't been seen yet begins. */
export function withPart(
  parts: readonly ReplyPart[],
  position: number,
  change: (part: ReplyPart) => ReplyPart,
): readonly ReplyPart[] {
  const nothing: ReplyPart = { text: '', calls: [] };
  const length = Math.max(parts.length, position + 1);
  return Array.from({ length }, (_, index) => {
    const part = parts[index] ?? nothing;
    return index === position ? change(part) : part;
  });
}

export const withCall = (calls: readonly ToolCall[], call: ToolCall): readonly ToolCall[] =>
  calls.some(({ toolUseId }) => toolUseId === call.toolUseId)
    ? calls.map((known) => (known.toolUseId === call.toolUseId ? call : known))
    : [...calls, call];
