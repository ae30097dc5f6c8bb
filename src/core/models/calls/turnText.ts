// The whole text of a turn that used tools. The engine's final message holds only what was written after the last tool
// call; what was written before goes in front of it, unless the final message says it again.

import { learnPlaceholderValues, PLACEHOLDER } from './maskedValues.ts';

/** For these reasons the engine starts the same request over: what the attempt has said is void. */
const DISCARDED_ATTEMPT_REASONS: ReadonlySet<unknown> = new Set([
  'truncated_tool_args',
  'invalid_tool_args',
  'request_rejected',
]);

export const isDiscardedAttemptRetry = (reasonKind: unknown): boolean => DISCARDED_ATTEMPT_REASONS.has(reasonKind);

export class TurnTextCollector {
  readonly #closed: string[] = [];
  #current = '';
  #toolCalls = 0;

  get toolCallCount(): number {
    return this.#toolCalls;
  }

  onToken(text: string): void {
    this.#current += text;
  }

  onToolUse(): void {
    this.#toolCalls++;
    if (this.#current.trim()) this.#closed.push(this.#current);
    this.#current = '';
  }

  /** The engine drops what it began and writes it again. */
  onRetry(): void {
    this.#current = '';
  }

  /** What was written before each tool call. */
  earlierSegments(): string[] {
    return [...this.#closed];
  }

  /** The final message as it was streamed. */
  tailStreamed(): string {
    return this.#current;
  }

  assemble(finalMessage: string): TurnText {
    return assembleTurnText(this.#closed, this.#current, finalMessage);
  }
}

export interface TurnText {
  readonly text: string;
  readonly keptEarlier: number;
  readonly droppedAsDuplicate: number;
  /** Masked values in the kept segments that nothing reveals. */
  readonly unresolvedPlaceholders: number;
}

export function assembleTurnText(earlier: readonly string[], tailStreamed: string, finalMessage: string): TurnText {
  const segments = earlier.map((segment) => segment.trim()).filter(Boolean);
  const values = learnPlaceholderValues(segments.length > 0 ? tailStreamed : '', finalMessage);
  const said = [readingOf(finalMessage)];
  const kept: string[] = [];
  for (const segment of segments) {
    const unmasked = segment.replace(PLACEHOLDER, (placeholder) => values.get(placeholder) ?? placeholder);
    const reading = readingOf(unmasked);
    if (said.some((other) => covers(other, reading))) continue;
    said.push(reading);
    kept.push(unmasked);
  }
  const text = kept.length > 0 ? [...kept, finalMessage.trim()].filter(Boolean).join('\n\n') : finalMessage;
  return {
    text,
    keptEarlier: kept.length,
    droppedAsDuplicate: segments.length - kept.length,
    unresolvedPlaceholders: kept.join('\n').match(PLACEHOLDER)?.length ?? 0,
  };
}

/** Whether the final text says what the segment says, as far as two texts can be compared by their characters. */
export const segmentCoveredBy = (segment: string, final: string): boolean =>
  covers(readingOf(final), readingOf(segment));

const SHORT_SEGMENT = 8;
const COVERED_SHARE = 0.7;

/** A text without what doesn't count: letter case, blanks and punctuation. */
interface Reading {
  readonly plain: string;
  /** Each two characters that stand side by side. */
  readonly pairs: ReadonlySet<string>;
}

function readingOf(text: string): Reading {
  const plain = text.toLowerCase().replace(/[\s\p{P}]+/gu, '');
  const pairs = new Set<string>();
  for (let at = 1; at < plain.length; at++) pairs.add(plain.slice(at - 1, at + 1));
  return { plain, pairs };
}

function covers(whole: Reading, segment: Reading): boolean {
  if (!segment.plain || !whole.plain) return !segment.plain;
  if (whole.plain.includes(segment.plain)) return true;
  if (segment.plain.length < SHORT_SEGMENT) return false;
  const found = [...segment.pairs].filter((pair) => whole.pairs.has(pair));
  return found.length >= segment.pairs.size * COVERED_SHARE;
}
