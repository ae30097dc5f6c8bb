// The frames of host tools: the agent's calls and withdrawals as records, and the result that goes back.

import type { DesktopFrame } from '../../../../agent/contract.ts';
import { type Loose, record, text } from '../../../base/loose.ts';

export interface HostToolCall {
  readonly callId: string;
  /** As the agent knows it, with its prefix. */
  readonly name: string;
  /** As the application knows it. */
  readonly tool: string;
  readonly args: Loose;
}

const CALL_ID_RE = /^[\w.:-]{1,128}$/;
const HOST_TOOL_PREFIX = 'host__';

/** Nothing for a call without a usable id or any name. */
export function parseHostToolCallFrame(frame: Loose): HostToolCall | undefined {
  const callId = text(frame.call_id);
  const name = text(frame.name).trim().slice(0, 200);
  const ownName = name.startsWith(HOST_TOOL_PREFIX) ? name.slice(HOST_TOOL_PREFIX.length) : name;
  const tool = (text(frame.tool).trim() || ownName).slice(0, 200);
  if (frame.type !== 'hostToolCall' || !CALL_ID_RE.test(callId) || !(name || tool)) return undefined;
  return { callId, name: name || `${HOST_TOOL_PREFIX}${tool}`, tool, args: record(frame.args) };
}

export function parseHostToolCancelledFrame(
  frame: Loose,
): { readonly callId: string; readonly reason: string } | undefined {
  const callId = text(frame.call_id);
  if (frame.type !== 'hostToolCancelled' || !CALL_ID_RE.test(callId)) return undefined;
  return { callId, reason: text(frame.reason).trim().slice(0, 64) || 'cancelled' };
}

/** What can't be written as JSON becomes a failure, so that the agent always gets a frame that it can read. */
export function buildHostToolResultFrame(
  callId: string,
  ok: boolean,
  content: unknown,
): Extract<DesktopFrame, { readonly type: 'host_tool_result' }> {
  const answer = { type: 'host_tool_result', call_id: callId } as const;
  const given = content ?? (ok ? '' : 'host tool failed');
  if (isJson(given)) return { ...answer, ok, content: given };
  return { ...answer, ok: false, content: 'host tool returned a value that cannot be serialized' };
}

function isJson(value: unknown): boolean {
  if (typeof value === 'string') return true;
  try {
    return JSON.stringify(value) !== undefined;
  } catch {
    return false;
  }
}
