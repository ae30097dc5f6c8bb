// Looks for words in the files of transcripts without reading these: it goes through the bytes as they lie there.

import { closeSync, openSync, readSync } from 'node:fs';
import { literally } from '../../../base/literally.ts';

/** Longer files are so few that they can be read. */
const MAX_BYTES = 1024 * 1024;
/** One for all: fresh memory costs more than reading. */
let buffer: Buffer | undefined;

export class StoredWords {
  readonly #pattern: RegExp;
  /** Slower, but not misled by the names of fields: "user" and "content" stand in every transcript. */
  readonly #patternInMessage: RegExp;

  /** They stand one after the other, with any blanks between them. */
  constructor(words: readonly string[]) {
    // Each byte is taken for a character, and line breaks stand there as JSON writes them.
    const pattern = words.map(storedForm).join('(?:[^!-~]|\\\\[nrtfv]|\\\\u[0-9a-f]{4})+');
    this.#pattern = new RegExp(pattern, 'i');
    this.#patternInMessage = new RegExp(String.raw`"content"\s*:\s*"(?:[^"\\]|\\.)*?${pattern}`, 'i');
  }

  mayStandIn(path: string): boolean {
    buffer ??= Buffer.allocUnsafeSlow(MAX_BYTES);
    let file: number | undefined;
    try {
      file = openSync(path, 'r');
      const length = readSync(file, buffer, 0, MAX_BYTES, 0);
      if (length === MAX_BYTES) return true;
      const content = buffer.toString('latin1', 0, length);
      return this.#pattern.test(content) && this.#patternInMessage.test(content);
    } catch {
      return true; // whoever reads it finds out more
    } finally {
      if (file !== undefined) closeSync(file);
    }
  }
}

const storedForm = (word: string): string =>
  [...JSON.stringify(word).slice(1, -1)]
    .map((character) => {
      const forms = new Set([character.toLowerCase(), character.toUpperCase()].map(bytesOf));
      return character > '\u007f' && forms.size > 1 ? `(?:${[...forms].join('|')})` : bytesOf(character);
    })
    .join('');

const bytesOf = (character: string): string => literally(Buffer.from(character).toString('latin1'));
