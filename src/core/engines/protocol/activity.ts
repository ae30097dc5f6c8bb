// What a turn is doing, while it does it: live output of tools, file changes as they are written, retries, background
// commands and presented files. Each reader gives nothing for a frame of another type or one without its essentials.

import { TOOL_OUTPUT_DELTA_MAX_CHARS } from '../../../../agent/contract.ts';
import { finiteNumber, type Loose, list, number, present, record, text } from '../../../base/loose.ts';
import { cut, id, path, turnIdOf } from './fields.ts';
import { CHANGE_KINDS, MAX_DELIVERABLES, MAX_DESCRIPTION, MAX_DIFF_FILES } from './frames.ts';

/**
 * The optional fields are missing, not undefined, when the frame gives no usable value.
 */
export interface ToolOutputDelta {
  readonly turnId?: string;
  readonly toolUseId: string;
  readonly stream: 'stdout' | 'stderr';
  /** The end of a long piece. */
  readonly text: string;
  /**
   * 0 when the frame gives none, so a 0 here doesn't prove that the frame carried a number.
   */
  readonly seq: number;
  readonly totalLines?: number;
}

/**
 * An id of more than 256 characters reads as empty and drops the whole piece, since output without
 * its tool call has nowhere to go.
 */
export function mapToolOutputDelta(frame: Loose): ToolOutputDelta | undefined {
  const toolUseId = id(frame.tool_use_id, 256);
  const output = text(frame.text);
  if (frame.type !== 'toolOutputDelta' || !toolUseId || !output) return undefined;
  // -1 stands for "not given", which keeps a reported 0 apart from a missing count: 0 stays 0,
  // 12.7 becomes 12, and a negative or missing figure leaves the field out.
  const totalLines = finiteNumber(frame.total_lines) ?? -1;
  return present({
    ...turnIdOf(frame),
    toolUseId,
    stream: frame.stream === 'stderr' ? 'stderr' : 'stdout',
    text: output.slice(-TOOL_OUTPUT_DELTA_MAX_CHARS),
    seq: count(frame.seq),
    totalLines: totalLines >= 0 ? Math.floor(totalLines) : undefined,
  });
}

/** One piece of a file change. */
export interface PatchPreview {
  readonly turnId?: string;
  readonly toolUseId?: string;
  readonly toolCallIndex: number;
  readonly toolName: string;
  readonly path?: string;
  /**
   * Stays right for a shortened piece, because mapPatchPreview cuts the text at its end and not at
   * its start.
   */
  readonly offset: number;
  /** The beginning of a long piece. */
  readonly text: string;
  readonly seq: number;
  /**
   * Repeats the frame's own flag. The cut in mapPatchPreview doesn't set it: 20,000 characters
   * come out as 16,384 with false here.
   */
  readonly truncated: boolean;
  /** The last piece; it may be empty. */
  readonly done: boolean;
}

/**
 * The text must be a string even in the last piece: done with an empty text passes, done without a
 * text field gives nothing. Testing the type directly keeps those two cases apart.
 */
export function mapPatchPreview(frame: Loose): PatchPreview | undefined {
  const done = frame.done === true;
  if (frame.type !== 'patchPreview' || typeof frame.text !== 'string' || (!frame.text && !done)) return undefined;
  return present({
    ...turnIdOf(frame),
    toolUseId: id(frame.tool_use_id, 256) || undefined,
    toolCallIndex: count(frame.tool_call_index),
    toolName: cut(frame.tool_name, 128),
    path: cut(frame.path, 1024) || undefined,
    offset: count(frame.offset),
    text: frame.text.slice(0, TOOL_OUTPUT_DELTA_MAX_CHARS),
    seq: count(frame.seq),
    truncated: frame.truncated === true,
    done,
  });
}

/** The files that the turn changed. */
export interface TurnDiff {
  readonly turnId?: string;
  readonly files: readonly ChangedFile[];
}

export interface ChangedFile {
  readonly path: string;
  /** Lines. */
  readonly added: number;
  readonly removed: number;
  readonly change: (typeof CHANGE_KINDS)[number];
  /** Only for "rename". */
  readonly oldPath?: string;
}

/**
 * The limit applies before entries without a usable path are dropped, so later files don't move up
 * into their places. An empty list still gives a record with no files, whereas mapDeliverables
 * gives undefined.
 */
export function mapTurnDiff(frame: Loose): TurnDiff | undefined {
  if (frame.type !== 'turnDiff' || !Array.isArray(frame.files)) return undefined;
  const files = frame.files.slice(0, MAX_DIFF_FILES).map(record).map(changedFile);
  return { ...turnIdOf(frame), files: files.filter((file) => file.path !== '') };
}

/**
 * A kind that isn't in CHANGE_KINDS becomes "modify". A rename whose old path can't be used stays
 * a rename, only without oldPath, so callers must allow for that.
 */
function changedFile(entry: Loose): ChangedFile {
  const change = CHANGE_KINDS.find((kind) => kind === entry.change) ?? 'modify';
  return present({
    path: path(entry.path),
    added: count(entry.added),
    removed: count(entry.removed),
    change,
    oldPath: change === 'rename' ? path(entry.old_path) || undefined : undefined,
  });
}

/**
 * Holds 1 <= attempt <= maxAttempts and 0 <= waitSeconds <= 86,400, so a display can count
 * attempts and time without checking again.
 */
export interface RetryStatus {
  readonly turnId?: string;
  readonly attempt: number;
  readonly maxAttempts: number;
  readonly waitSeconds: number;
  /** A short word such as "rate_limit". */
  readonly reasonKind: string;
}

const ONE_DAY_IN_SECONDS = 86_400;

/**
 * A missing attempt counts as 0 and drops the frame. Raising the maximum to the attempt also
 * covers a missing maximum: attempt 2 without max_attempts gives 2 of 2. A reason with blanks or
 * more than 48 characters becomes "other".
 */
export function mapRetryStatus(frame: Loose): RetryStatus | undefined {
  const attempt = count(frame.attempt);
  if (frame.type !== 'retryStatus' || attempt < 1) return undefined;
  return {
    ...turnIdOf(frame),
    attempt,
    maxAttempts: Math.max(count(frame.max_attempts), attempt),
    waitSeconds: Math.min(Math.max(number(frame.wait_seconds), 0), ONE_DAY_IN_SECONDS),
    reasonKind: /^[\w.-]{1,48}$/.test(text(frame.reason_kind)) ? text(frame.reason_kind) : 'other',
  };
}

/**
 * Carries no turn id, unlike the other records of a turn's activity here.
 */
export interface BackgroundProcess {
  readonly processId: string;
  readonly command: string;
  /**
   * Any text of up to 32 characters, not a fixed set of words; "running" when the frame gives
   * none.
   */
  readonly status: string;
  readonly conversationSessionId?: string;
}

export function mapBackgroundProcess(frame: Loose): BackgroundProcess | undefined {
  const processId = id(frame.process_id, 200);
  if (frame.type !== 'backgroundProcess' || !processId) return undefined;
  return present({
    processId,
    command: cut(frame.command, 500),
    status: text(frame.status, 'running').slice(0, 32),
    conversationSessionId: id(frame.conversation_session_id, 256) || undefined,
  });
}

/** A file that the agent presents to the user. */
export interface Deliverable {
  readonly path: string;
  /** In bytes; 0 when unknown. */
  readonly size: number;
  readonly description?: string;
}

/**
 * Blank paths are dropped after the cut to the limit, so they use up places. Trimming only decides
 * whether a path is blank; the path itself keeps the blanks at its ends.
 */
export function mapDeliverables(frame: Loose): readonly Deliverable[] | undefined {
  const entries = list(frame.files).slice(0, MAX_DELIVERABLES).map(record);
  const files = entries
    .filter((entry) => text(entry.path).trim() !== '')
    .map((entry) =>
      present({
        path: text(entry.path),
        size: Math.max(number(entry.size), 0),
        description: text(entry.description).trim().slice(0, MAX_DESCRIPTION) || undefined,
      }),
    );
  // Callers get undefined instead of an empty list and so have one case for "nothing to present".
  return files.length > 0 ? files : undefined;
}

/** A whole number of 0 or more. */
const count = (value: unknown): number => Math.max(Math.floor(number(value)), 0);
