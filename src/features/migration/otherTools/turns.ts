// Puts a session together from what another assistant has noted, turn by turn. Only what somebody said stays; of a very long
// session the beginning and the end.

import { isAbsolute } from 'node:path';
import { numeric, record, text } from '../../../base/loose.ts';
import { headOf } from '../../../base/texts/clip.ts';
import { deriveTitle } from '../../conversations/titles.ts';
import type { ForeignSession, ForeignTurn, SessionLimits } from './session.ts';

/** Assistants write these into the user's turns by themselves. */
const INJECTED_RE =
  /^\s*<(?:command-(?:name|message|args)|local-command-(?:stdout|stderr|caveat)|system-reminder|user-prompt-submit-hook|task-notification|bash-(?:input|stdout|stderr))(?![\w-])/i;
/** As a date can be. */
const LATEST_MS = 8.64e15;
/** A smaller number counts seconds. */
const FIRST_MS = 1e11;

export interface RawTurn {
  readonly role: unknown;
  readonly content: unknown;
  readonly at: number | null;
  /** Parts of one reply share it. */
  readonly replyId?: string;
}

export const isInjected = (words: string): boolean => INJECTED_RE.test(words);

export const textOfContent = (content: unknown): string =>
  Array.isArray(content)
    ? content
        .map(record)
        .filter((block) => block.type === 'text' && typeof block.text === 'string')
        .map((block) => text(block.text))
        .join('\n\n')
    : text(content);

/** An ISO time, or a number of seconds or milliseconds. */
export function timeOf(value: unknown): number | null {
  const count = numeric(value);
  return validTime(count === undefined ? Date.parse(text(value)) : count < FIRST_MS ? count * 1000 : count);
}

export const validTime = (ms: number): number | null => (ms > 0 && ms <= LATEST_MS ? Math.round(ms) : null);

export const absolutePath = (value: unknown): string => (isAbsolute(text(value)) ? text(value) : '');

/** Empty when nothing in the text can name a chat. */
export const titleFrom = (words: unknown): string => deriveTitle(cleaned(text(words))).title;

const cleaned = (words: string): string =>
  words
    .replace(/\r\n?/g, '\n')
    .replace(/[\0-\x08\x0b\x0c\x0e-\x1f\x7f]/g, '')
    .toWellFormed()
    .trim();

/** Never holds much more than it gives, however long the session is. */
export class Turns {
  readonly #limits: SessionLimits;
  readonly #turns: ForeignTurn[] = [];
  #lastReplyId = '';
  #firstWords: string | undefined;
  #isTruncated: boolean;

  constructor(limits: SessionLimits, isTruncated = false) {
    this.#limits = limits;
    this.#isTruncated = isTruncated;
  }

  add({ role, content, at, replyId = '' }: RawTurn): void {
    if (role !== 'user' && role !== 'assistant') return;
    const said = textOfContent(content);
    const words = cleaned(said);
    if (words === '' || (role === 'user' && isInjected(said))) return;
    const before = this.#turns.at(-1);
    const goesOn = role === 'assistant' && replyId !== '' && replyId === this.#lastReplyId;
    this.#lastReplyId = role === 'assistant' ? replyId : '';
    if (before && goesOn) {
      this.#turns.splice(-1, 1, { ...before, text: this.#clipped(`${before.text}\n\n${words}`) });
      return;
    }
    if (role === 'user') this.#firstWords ??= words;
    this.#turns.push({ role, text: this.#clipped(words), at });
    if (this.#turns.length > 2 * this.#limits.maxMessages) this.#dropMiddle();
  }

  markTruncated(): void {
    this.#isTruncated = true;
  }

  /** Nothing when the user never said anything. */
  session(id: string, cwd: string, title = ''): ForeignSession | undefined {
    if (this.#firstWords === undefined) return undefined;
    this.#dropMiddle();
    const times = this.#turns.flatMap(({ at }) => at ?? []);
    return {
      id,
      cwd,
      title: title || titleFrom(this.#firstWords) || id,
      startedAt: times.length > 0 ? Math.min(...times) : null,
      updatedAt: times.length > 0 ? Math.max(...times) : null,
      messages: this.#turns,
      truncated: this.#isTruncated,
    };
  }

  #clipped(words: string): string {
    const { maxMessageChars } = this.#limits;
    if (words.length > maxMessageChars) this.#isTruncated = true;
    return headOf(words, maxMessageChars);
  }

  #dropMiddle(): void {
    const { keepHead, maxMessages } = this.#limits;
    const tooMany = this.#turns.length - maxMessages;
    if (tooMany <= 0) return;
    this.#turns.splice(Math.min(keepHead, maxMessages), tooMany);
    this.#isTruncated = true;
  }
}
