// The tool calls of a running turn as they come in. A call that changed is a new record; any other stays the same object.

import { isDeepStrictEqual } from 'node:util';
import { isRecord, jsonIn, present, record, text } from '../../../../base/loose.ts';
import { isExploreToolCall } from '../../../../core/engines/protocol/exploring.ts';
import type { PermissionRequestPayload } from '../../../../core/engines/protocol/permissionRequest.ts';
import type { ToolResult, ToolUse } from '../../../../core/engines/protocol/toolCalls.ts';
import type { EngineSession } from '../../../../core/engines/session.ts';
import { normalizeSandboxRunResult } from '../../../../core/runtime/sandboxResult.ts';
import type { ToolCallRecord } from '../../transcripts/utterance.ts';
import type { TurnState } from '../runningTurns.ts';

/** A call may come again, then with its whole input. */
export function withToolUse(calls: readonly ToolCallRecord[], use: ToolUse): readonly ToolCallRecord[] {
  const { toolUseId, toolName, toolInput, parentToolUseId } = use;
  const known = calls.findIndex((call) => call.toolUseId === toolUseId);
  const call: ToolCallRecord = present({
    toolUseId,
    toolName,
    toolInput: isRecord(toolInput) ? toolInput : undefined,
    status: 'pending',
    startedAt: Date.now(),
    explore: isExploreToolCall(toolName, toolInput) || undefined,
    parentToolUseId,
  });
  return known < 0 ? [...calls, call] : calls.with(known, { ...calls[known], ...call });
}

/** A request doesn't name its call; it has the same tool and input. */
export function withFileChanges(
  calls: readonly ToolCallRecord[],
  { toolName, toolInput, fileChanges }: PermissionRequestPayload,
): readonly ToolCallRecord[] {
  const asked = calls.findLastIndex(
    (call) => call.status === 'pending' && call.toolName === toolName && isDeepStrictEqual(call.toolInput, toolInput),
  );
  const call = calls[asked];
  return fileChanges && call ? calls.with(asked, { ...call, fileChanges }) : calls;
}

/**
 * All that a turn has begun, when it ends. A call without a result keeps its output so far, and may have done its work; one
 * that still waited to be allowed has done nothing.
 */
export function begunCalls({
  toolCalls,
  pendingApprovals,
  recorder,
}: Pick<TurnState, 'toolCalls' | 'pendingApprovals' | 'recorder'>): readonly ToolCallRecord[] {
  const notAllowed = [...pendingApprovals.values()];
  return toolCalls.flatMap((call) => {
    if (call.status !== 'pending' && call.status !== 'running') return call;
    const { toolName, toolInput, toolUseId } = call;
    const request = notAllowed.findIndex(
      (asked) => asked.toolName === toolName && isDeepStrictEqual(asked.toolInput ?? {}, toolInput ?? {}),
    );
    if (request >= 0) {
      notAllowed.splice(request, 1);
      return [];
    }
    const output = recorder.outputOf(toolUseId);
    return { ...call, interrupted: true, ...(output && { output }) };
  });
}

export interface ToolExecution extends Pick<ToolCallRecord, 'toolName' | 'toolInput'> {
  readonly status: 'ok' | 'error' | 'denied';
  readonly durationMs: number;
  /** Whether the runtime service carried the turn, or an engine's own process; or that it was a step's. */
  readonly channel: 'worker' | 'engine' | 'workflow';
}

/** As an agent reports a call that a person, a rule or a hook has refused. */
const DENIED = /^.{0,40}\bdenied by (?:the |a )?(?:user|policy|hook)\b/i;

/** What the result ends. Nothing when it ends no call, or one that had ended before. */
export function endedExecution(
  calls: readonly ToolCallRecord[],
  { toolUseId, output, isError }: ToolResult,
  session: Pick<EngineSession, 'isWorkerSession'>,
): ToolExecution | undefined {
  const call = calls.find((known) => known.toolUseId === toolUseId);
  if (call?.status !== 'pending') return undefined;
  const { toolName, toolInput, startedAt = Date.now() } = call;
  const failure = DENIED.test(output) ? 'denied' : 'error';
  return {
    toolName,
    ...(toolInput && { toolInput }),
    status: isError ? failure : 'ok',
    durationMs: Math.max(Date.now() - startedAt, 0),
    channel: session.isWorkerSession ? 'worker' : 'engine',
  };
}

/** A result whose call was never seen counts as well. */
export function withToolResult(
  calls: readonly ToolCallRecord[],
  result: ToolResult,
  platform: string = process.platform,
): readonly ToolCallRecord[] {
  const { toolUseId } = result;
  const known = calls.findIndex((call) => call.toolUseId === toolUseId);
  const { output, isError } = asItRan(result, calls[known], platform);
  const ended: ToolCallRecord = {
    ...(calls[known] ?? { toolUseId: toolUseId || `tu_${Date.now()}_${calls.length}`, toolName: 'unknown' }),
    status: isError ? 'error' : 'success',
    output,
    isError,
    ...(isError && DENIED.test(output) && { denied: true }),
    completedAt: Date.now(),
  };
  return known < 0 ? [...calls, ended] : calls.with(known, ended);
}

/** Older agents report a command that never ran as done. */
function asItRan(result: ToolResult, call: ToolCallRecord | undefined, platform: string): ToolResult {
  const run = result.output.startsWith('{') ? record(jsonIn(result.output)) : {};
  if (typeof run.stdout !== 'string') return result;
  const command = text(call?.toolInput?.command);
  const ran = record(normalizeSandboxRunResult({ exitCode: run.exit_code, ...run }, { platform, command }));
  return ran.notExecuted ? { ...result, output: text(ran.stderr), isError: true } : result;
}
