// Subtasks that the agent hands to helpers of its own: their start, progress and end.

import { finiteNumber, type Loose, number, present, text } from '../../../base/loose.ts';
import { id, turnIdOf } from './fields.ts';
import { SUBAGENT_PROGRESS_KINDS } from './frames.ts';

/**
 * Shared by all three records, so that a start, its progress and its end can be matched. An id
 * that is missing or empty is left out, never passed on as an empty text.
 */
export interface SubagentIdentity {
  readonly subagentId?: string;
  /** The tool call that started it. */
  readonly parentToolUseId?: string;
  readonly turnId?: string;
}

export interface SubagentStart extends SubagentIdentity {
  /**
   * Required, unlike taskCount, which stays absent unless the frame has a finite number.
   */
  readonly taskIndex: number;
  readonly taskCount?: number;
  readonly goal?: string;
  readonly stepName?: string;
  readonly model?: string;
}

export interface SubagentProgress extends SubagentIdentity {
  readonly taskIndex: number;
  /**
   * A kind that isn't in the known list is read as "thinking", so progress of a new kind still
   * arrives.
   */
  readonly kind: (typeof SUBAGENT_PROGRESS_KINDS)[number];
  readonly preview: string;
  readonly toolName?: string;
}

export interface SubagentComplete extends SubagentIdentity {
  readonly taskIndex: number;
  /**
   * Anything other than "ok" or "skipped", a missing status included, counts as "error".
   */
  readonly status: 'ok' | 'error' | 'skipped';
  readonly summary: string;
  readonly durationMs?: number;
  /**
   * Taken from the frame's exit_reason, and only when the status reads as "error".
   */
  readonly errorMessage?: string;
  readonly model?: string;
}

/**
 * The ids become undefined when empty because present leaves out undefined fields, not empty
 * texts.
 */
export const subagentIdentity = (frame: Loose): SubagentIdentity =>
  present({
    subagentId: id(frame.subagent_id, 256) || undefined,
    parentToolUseId: id(frame.parent_tool_use_id, 256) || undefined,
    ...turnIdOf(frame),
  });

export const mapSubagentStartPayload = (frame: Loose): SubagentStart =>
  present({
    ...subagentIdentity(frame),
    taskIndex: number(frame.task_index),
    taskCount: finiteNumber(frame.task_count),
    goal: given(frame.goal),
    stepName: given(frame.step_name),
    model: given(frame.model),
  });

export const mapSubagentProgressPayload = (frame: Loose): SubagentProgress =>
  present({
    ...subagentIdentity(frame),
    taskIndex: number(frame.task_index),
    kind: SUBAGENT_PROGRESS_KINDS.find((kind) => kind === frame.kind) ?? 'thinking',
    preview: text(frame.preview),
    toolName: given(frame.tool_name),
  });

/**
 * A frame with status "timeout" and exit_reason "slow" gives status "error" and errorMessage
 * "slow"; with status "ok" the same reason is ignored.
 */
export const mapSubagentCompletePayload = (frame: Loose): SubagentComplete => {
  const status = frame.status === 'ok' || frame.status === 'skipped' ? frame.status : 'error';
  return present({
    ...subagentIdentity(frame),
    taskIndex: number(frame.task_index),
    status,
    summary: text(frame.summary),
    durationMs: finiteNumber(frame.duration_ms),
    errorMessage: status === 'error' ? given(frame.exit_reason) : undefined,
    model: given(frame.model),
  });
};

/**
 * Keeps an empty text, so "sent but empty" stays distinct from "not sent"; text() is used where
 * the field must always be there.
 */
const given = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined);
