// Keeps the structure of a reply while it streams: how text and tool calls alternated, the reasoning's begin and end, the
// outcome, the changed and presented files, and the questions that are still open. Windows number their blocks by these
// segments. A very long reply loses its segments, never its text.

import type { ChannelReplyKind } from '../../../../base/billing/channelReply.ts';
import type { ChangedFile, Deliverable } from '../../../../core/engines/protocol/activity.ts';
import type { TurnFailure, TurnOutcome } from '../../../../core/engines/protocol/turnEnd.ts';
import type { Segment } from '../../transcripts/utterance.ts';

export const MAX_SEGMENT_TEXT_CHARS = 200_000;
const MAX_SEGMENTS = 400;
const MAX_TOOLS_PER_SEGMENT = 100;
export const MAX_REASONING_CHARS = 20_000;
const MAX_OUTPUT_CHARS = 100_000;
const HALF_REASONING = MAX_REASONING_CHARS / 2;

/** What a person needs to know of a failed turn. */
export type ReplyFailure = Omit<TurnFailure, 'kind'> & {
  readonly kind: string;
  /** The model's channel answered with an error notice instead of a reply. */
  readonly channelReply?: ChannelReplyKind;
  readonly billing?: unknown;
};

export type ReplyOutcome = Omit<TurnOutcome, 'failure'> & { readonly failure?: ReplyFailure };

export interface ReasoningRecord {
  readonly text: string;
  readonly startedAt: number;
  readonly endedAt: number;
  readonly truncated?: true;
}

export interface ReplyStructure {
  readonly reasoning?: ReasoningRecord;
  readonly segments?: readonly Segment[];
  readonly failure?: ReplyFailure;
  readonly turnDiff?: readonly ChangedFile[];
  readonly declaredDeliverables?: readonly Deliverable[];
}

export class TurnRecorder {
  /** Kind by id of the questions that the turn has opened and nobody has answered yet. */
  readonly openRequests = new Map<string, string>();
  readonly #now: () => number;
  readonly #segments: Segment[] = [];
  readonly #segmentOfTool = new Map<string, number>();
  readonly #declared = new Map<string, Deliverable>();
  readonly #outputs = new Map<string, string>();
  #turnDiff: readonly ChangedFile[] = [];
  #outcome: ReplyOutcome | undefined;
  /** Streamed since the last new tool call. */
  #tail = '';
  #length = 0;
  /** Where in the streamed text the tool calls began. */
  readonly #breaks: number[] = [];
  #segmentChars = 0;
  #frozenSegment: number | undefined;
  #reasoning: { startedAt: number; endedAt: number; head: string; tail: string; total: number } | undefined;

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  /** The number of the segment that the piece belongs to. */
  onText(delta: string): number {
    this.#tail += delta;
    this.#length += delta.length;
    if (delta === '' || this.#frozenSegment !== undefined) return this.currentSegment();
    this.#segmentChars += delta.length;
    const last = this.#segments.at(-1);
    if (this.#segmentChars > MAX_SEGMENT_TEXT_CHARS) return this.#dropSegments();
    if (last?.type === 'text') return this.#replaceLast({ type: 'text', text: last.text + delta });
    return this.#open({ type: 'text', text: delta });
  }

  /** The number of the segment that shows the call. */
  onTool(toolUseId: string): number {
    if (toolUseId === '') return this.currentSegment();
    const known = this.#segmentOfTool.get(toolUseId);
    if (known !== undefined) return known;
    if (this.#tail !== '') this.#breaks.push(this.#length);
    this.#tail = '';
    if (this.#frozenSegment !== undefined) return this.#frozenSegment;
    const last = this.#segments.at(-1);
    const hasRoom = last?.type === 'tools' && last.toolUseIds.length < MAX_TOOLS_PER_SEGMENT;
    const segment = hasRoom
      ? this.#replaceLast({ type: 'tools', toolUseIds: [...last.toolUseIds, toolUseId] })
      : this.#open({ type: 'tools', toolUseIds: [toolUseId] });
    if (this.#frozenSegment === undefined) this.#segmentOfTool.set(toolUseId, segment);
    return segment;
  }

  segmentOfTool(toolUseId: string): number | undefined {
    return this.#segmentOfTool.get(toolUseId);
  }

  onToolOutput(toolUseId: string, piece: string): void {
    this.#outputs.set(toolUseId, (this.outputOf(toolUseId) + piece).slice(-MAX_OUTPUT_CHARS));
  }

  /** The end of what a call has said, before its result came. */
  outputOf(toolUseId: string): string {
    return this.#outputs.get(toolUseId) ?? '';
  }

  onReasoning(chunk: unknown): void {
    if (typeof chunk !== 'string' || chunk === '') return;
    const now = this.#now();
    this.#reasoning ??= { startedAt: now, endedAt: now, head: '', tail: '', total: 0 };
    const reasoning = this.#reasoning;
    const room = HALF_REASONING - reasoning.head.length;
    reasoning.endedAt = now;
    reasoning.total += chunk.length;
    reasoning.head += chunk.slice(0, room);
    if (chunk.length > room) reasoning.tail = (reasoning.tail + chunk.slice(room)).slice(-HALF_REASONING);
  }

  /** A later one replaces it. */
  onOutcome(outcome: ReplyOutcome): void {
    this.#outcome = outcome;
  }

  onTurnDiff(files: readonly ChangedFile[]): void {
    this.#turnDiff = files;
  }

  onDeliverables(files: readonly Deliverable[]): void {
    for (const file of files) this.#declared.set(file.path, file);
  }

  /** Voids the current attempt. The caller takes the returned text off the end of its own. */
  dropAttempt(): string {
    const dropped = this.#tail;
    const last = this.#segments.at(-1);
    this.#outcome = undefined;
    this.#length -= dropped.length;
    this.#tail = '';
    if (dropped === '' || this.#frozenSegment !== undefined) return dropped;
    if (last?.type !== 'text' || !last.text.endsWith(dropped)) return dropped;
    const kept = last.text.slice(0, -dropped.length);
    if (kept === '') this.#segments.pop();
    else this.#replaceLast({ type: 'text', text: kept });
    return dropped;
  }

  /** What stands behind the last tool call reads like this in the end. */
  endWith(text: string): void {
    if (this.#frozenSegment !== undefined) return;
    if (this.#segments.at(-1)?.type === 'text') this.#replaceLast({ type: 'text', text });
    else this.#open({ type: 'text', text });
  }

  get outcome(): ReplyOutcome | undefined {
    return this.#outcome;
  }

  get failure(): ReplyFailure | undefined {
    return this.#outcome?.failure;
  }

  /** The segment now being written. */
  currentSegment(): number {
    return this.#frozenSegment ?? Math.max(this.#segments.length - 1, 0);
  }

  /** For a window that was reloaded. */
  textSegments(): readonly { readonly segment: number; readonly text: string }[] {
    if (this.#frozenSegment !== undefined) return [];
    return this.#segments.flatMap((entry, segment) => (entry.type === 'text' ? [{ segment, text: entry.text }] : []));
  }

  /** The reply without what a channel's error notice left at its end. */
  keptText(accumulated: string): string {
    const isVoid = this.#isAttemptDiscarded && this.#tail !== '' && accumulated.endsWith(this.#tail);
    return isVoid ? accumulated.slice(0, -this.#tail.length) : accumulated;
  }

  /**
   * All words of the reply. `ending` is what came behind the last tool call: the segments have the rest, and without them
   * it stands in front.
   */
  wholeReply(accumulated: string, ending: string): string {
    if (this.#frozenSegment === undefined || ending.length >= accumulated.length) return ending;
    const earlier = this.#breaks.map((end, index) => accumulated.slice(this.#breaks[index - 1] ?? 0, end));
    return [...earlier, ending].map((piece) => piece.trim()).join('\n\n');
  }

  reasoningRecord(): ReasoningRecord | undefined {
    if (!this.#reasoning) return undefined;
    const { head, tail, total, startedAt, endedAt } = this.#reasoning;
    const isTruncated = total > head.length + tail.length;
    const text = isTruncated ? `${head}\n…\n${tail}` : head + tail;
    return { text, startedAt, endedAt, ...(isTruncated && { truncated: true }) };
  }

  /** The facts that go into the transcript beside the reply's text. */
  replyMeta(): ReplyStructure {
    const reasoning = this.reasoningRecord();
    const segments = this.#segmentsToKeep();
    const { failure } = this;
    return {
      ...(reasoning?.text.trim() && { reasoning }),
      ...(segments && { segments }),
      ...(failure && { failure: { ...failure } }),
      ...(this.#turnDiff.length > 0 && { turnDiff: this.#turnDiff.map((file) => ({ ...file })) }),
      ...(this.#declared.size > 0 && { declaredDeliverables: [...this.#declared.values()] }),
    };
  }

  /** What streamed last was the error notice, not a reply. */
  get #isAttemptDiscarded(): boolean {
    return this.failure?.channelReply !== undefined;
  }

  /** Plain text, or one block of tools, needs no structure. */
  #segmentsToKeep(): readonly Segment[] | undefined {
    if (this.#frozenSegment !== undefined) return undefined;
    const endsInVoidText = this.#isAttemptDiscarded && this.#segments.at(-1)?.type === 'text';
    const segments = endsInVoidText ? this.#segments.slice(0, -1) : [...this.#segments];
    return segments.length > 1 && segments.some(({ type }) => type === 'tools') ? segments : undefined;
  }

  #open(segment: Segment): number {
    if (this.#segments.length >= MAX_SEGMENTS) return this.#dropSegments();
    this.#segments.push(segment);
    return this.#segments.length - 1;
  }

  #replaceLast(segment: Segment): number {
    const last = this.#segments.length - 1;
    this.#segments[last] = segment;
    return last;
  }

  #dropSegments(): number {
    this.#frozenSegment = this.currentSegment();
    return this.#frozenSegment;
  }
}
