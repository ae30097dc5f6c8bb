// How windows hear of the helpers to which an agent hands subtasks.

import { finiteNumber, present, record } from '../../../../base/loose.ts';
import type { SubagentEvent } from '../../../../bridge/requests/conversations.ts';
import { SUBAGENT_PROGRESS_KINDS } from '../../../../core/engines/protocol/frames.ts';
import type { SubagentPhase } from '../reply/reply.ts';

/**
 * These limits count UTF-16 units, as slice does; a longer text is cut without a mark.
 */
const MAX_PREVIEW = 500;
const MAX_SUMMARY = 4000;
const MAX_ERROR = 1000;
const ENDINGS = ['ok', 'error', 'skipped'] as const;

/**
 * Builds the event field by field from a payload of unknown shape. A value of the wrong type is
 * left out instead of failing, except for the task index, which falls back to 0. The progress kind
 * is read only in the "progress" phase.
 */
export function subagentEvent(phase: SubagentPhase, payload: object): SubagentEvent {
  const told = record(payload);
  // Without a limit, slice(0, undefined) keeps the whole text. An empty string counts as absent.
  const said = (value: unknown, longest?: number) =>
    typeof value === 'string' && value !== '' ? value.slice(0, longest) : undefined;
  return present({
    kind: 'subagent',
    phase,
    taskIndex: finiteNumber(told.taskIndex) ?? 0,
    subagentId: said(told.subagentId),
    parentToolUseId: said(told.parentToolUseId),
    taskCount: finiteNumber(told.taskCount),
    goal: said(told.goal),
    stepName: said(told.stepName),
    progressKind: phase === 'progress' ? SUBAGENT_PROGRESS_KINDS.find((kind) => kind === told.kind) : undefined,
    preview: said(told.preview, MAX_PREVIEW),
    toolName: said(told.toolName),
    status: ENDINGS.find((status) => status === told.status),
    summary: said(told.summary, MAX_SUMMARY),
    durationMs: finiteNumber(told.durationMs),
    errorMessage: said(told.errorMessage, MAX_ERROR),
    model: said(told.model),
  });
}
