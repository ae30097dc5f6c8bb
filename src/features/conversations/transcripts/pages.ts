// Cuts a transcript into what the window asks for: its last page, an earlier one, one run, the files it names, or the
// whole output of one tool call. Odd requests give an empty page, never an error.

import type {
  FileRefs,
  RunRange,
  TranscriptPage,
  TranscriptPageRequest,
} from '../../../bridge/requests/transcripts.ts';
import { writtenArtifactPaths } from './toolOutputs.ts';
import { type Count, countOf, nothingBefore, type TranscriptEnd } from './transcriptEnd.ts';
import type { Utterance } from './utterance.ts';

/**
 * Stands in when the limit is missing, zero or no number.
 */
const TRANSCRIPT_PAGE_DEFAULT = 50;
const TRANSCRIPT_PAGE_MAX = 500;

export type { FileRefs, TranscriptPage, TranscriptPageRequest };

/**
 * All are optional: without them utterances go out as they are, and outputs come from the
 * transcript's own records.
 */
export interface PageSources {
  /** How the window gets to see an utterance. */
  readonly map?: (utterance: Utterance) => Utterance;
  /** The whole output of a call of the running turn. */
  readonly liveOutput?: (toolUseId: string) => string | undefined;
  /**
   * Gets the name kept in the call's outputFile; undefined makes the stored output serve instead.
   */
  readonly spilledOutput?: (fileName: string) => string | undefined;
}

/**
 * A request with none of these set gets the plain list. An empty `ids` counts as set and so gives
 * an empty page.
 */
const pageFields = ['ids', 'range', 'runId', 'limit', 'beforeId', 'nodeId', 'fileRefs', 'toolUseId'] as const;
const nothing: TranscriptPage = { utterances: [], hasMore: false };
const unchanged = (utterance: Utterance) => utterance;

/** Whether the end of a transcript is all that the answer needs. */
export function isAnsweredBy({ utterances, before }: TranscriptEnd, request: TranscriptPageRequest): boolean {
  // What stays in `others` (ids, range, runId, nodeId, fileRefs) may concern utterances before the
  // end, so any of it calls for the whole transcript.
  const { limit, beforeId, toolUseId, ...others } = request;
  if (before.utterances === 0) return true;
  if (Object.values(others).some((value) => value !== undefined)) return false;
  if (toolUseId) return findToolOutput(utterances, toolUseId) !== undefined;
  // Position 0 isn't enough: the page before it would be empty though earlier utterances exist.
  return beforeId ? utterances.findIndex(({ id }) => id === beforeId) > 0 : limit !== undefined;
}

/** The whole list when the request asks for no page. */
export function transcriptPageOrAll(
  utterances: readonly Utterance[],
  request: TranscriptPageRequest = {},
  sources: PageSources = {},
  before: Count = nothingBefore,
): readonly Utterance[] | TranscriptPage {
  const { map = unchanged, liveOutput, spilledOutput } = sources;
  if (pageFields.every((field) => request[field] === undefined)) return utterances.map(map);
  if (request.fileRefs) return { ...nothing, fileRefs: fileRefsOf(utterances) };
  if (request.toolUseId) {
    // The running turn comes first, as its output may not be stored yet. An empty text counts as
    // an output; only null or undefined moves on to the next source.
    const toolOutput = liveOutput?.(request.toolUseId) ?? findToolOutput(utterances, request.toolUseId, spilledOutput);
    return toolOutput === undefined ? nothing : { ...nothing, toolOutput };
  }
  return pageTranscript(utterances, request, map, before);
}

/**
 * The first that applies decides: ids, then a run or range, then a page that ends before
 * `beforeId` or at the list's end. Only that last kind uses `before`, the count of what lies ahead
 * of the given list.
 */
export function pageTranscript(
  utterances: readonly Utterance[],
  request: TranscriptPageRequest,
  map: (utterance: Utterance) => Utterance = unchanged,
  before: Count = nothingBefore,
): TranscriptPage {
  const { ids, range, runId, beforeId, nodeId } = request;
  if (ids) {
    const wanted = new Set(ids);
    return { utterances: utterances.filter(({ id }) => wanted.has(id)).map(map), hasMore: false };
  }
  if (runId || isFiniteRange(range))
    return { utterances: runUtterances(utterances, runId, range).map(map), hasMore: false };
  const end = beforeId ? utterances.findLastIndex(({ id }) => id === beforeId) : utterances.length;
  // The node's newest utterance before the page's end. Without a node the anchor is the end itself
  // and leaves the start to the page size.
  const anchor = nodeId
    ? utterances.findLastIndex((utterance, position) => position < end && utterance.nodeId === nodeId)
    : end;
  if (end < 0 || anchor < 0) return nothing;
  // The earlier of the two starts wins, so a page may exceed its size to reach the node. With end
  // 200, size 50 and anchor 100 it starts at 100; with anchor 180 it starts at 150.
  const start = Math.max(0, Math.min(anchor, end - pageSize(request.limit)));
  const page = utterances.slice(start, end).map(map);
  const earlier = countOf(utterances.slice(0, start), before);
  if (earlier.utterances === 0) return { utterances: page, hasMore: false };
  return { utterances: page, hasMore: true, userTurnsBefore: earlier.userTurns };
}

/**
 * Fractions are rounded down before the check for zero: 0.5 gives 50, -3 gives 1 and 10000 gives
 * 500.
 */
export function pageSize(limit: unknown): number {
  const size = typeof limit === 'number' ? Math.floor(limit) : 0;
  return Math.min(Math.max(size || TRANSCRIPT_PAGE_DEFAULT, 1), TRANSCRIPT_PAGE_MAX);
}

/**
 * A run with its trigger goes before positions, and positions go before the run alone. The trigger
 * is matched by id because it may lack the runId.
 */
export function runUtterances(utterances: readonly Utterance[], runId?: string, range: RunRange = {}): Utterance[] {
  const { triggerId } = range;
  if (runId && triggerId) return utterances.filter((each) => each.runId === runId || each.id === triggerId);
  // `to` is exclusive. Negative positions become 0, as slice would otherwise count them from the
  // end.
  if (isFiniteRange(range)) return utterances.slice(Math.max(0, range.from), Math.max(0, range.to));
  return runId ? utterances.filter((each) => each.runId === runId) : [];
}

const isFiniteRange = (range: RunRange | undefined): range is { readonly from: number; readonly to: number } =>
  Number.isFinite(range?.from) && Number.isFinite(range?.to);

/** The newest call with this id decides. */
export function findToolOutput(
  utterances: readonly Utterance[],
  toolUseId: string,
  spilledOutput: (fileName: string) => string | undefined = () => undefined,
): string | undefined {
  const holdsCall = (utterance: Utterance) => utterance.toolCalls?.some((call) => call.toolUseId === toolUseId);
  const call = utterances.findLast(holdsCall)?.toolCalls?.find((each) => each.toolUseId === toolUseId);
  const whole = call?.outputFile ? spilledOutput(call.outputFile) : undefined;
  if (whole !== undefined) return whole;
  // A missing or null output ends as undefined, which callers take for "not found"; objects are
  // given as JSON.
  return typeof call?.output === 'string' ? call.output : JSON.stringify(call?.output ?? undefined);
}

export function fileRefsOf(utterances: readonly Utterance[]): FileRefs {
  const lines = utterances.flatMap(({ content }) => (content.includes(']') ? content.split('\n') : []));
  // Text before the bracket stays in the line; only the blanks around it go.
  return {
    attachmentLines: lines.map((line) => line.trim()).filter((line) => line.includes('[') && line.endsWith(']')),
    written: writtenArtifactPaths(utterances.flatMap(({ toolCalls = [] }) => toolCalls)),
  };
}
