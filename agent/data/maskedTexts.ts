// Texts that were masked for a model, and what really stands there. It is kept in memory only: once the service has ended,
// what is masked stays so.

import { createHmac, randomBytes, randomUUID } from 'node:crypto';
import { BoundedMap } from '../../src/base/boundedMap.ts';
import { MASKED_WORD } from '../contract.ts';
import { type Kind, maskText } from './masking.ts';

const MOST_SESSIONS = 2000;
const TOKEN_DIGITS = 12;

export class MaskedTexts {
  /** So that a value gets the same word everywhere, and nobody can find it by trying all phone numbers. */
  readonly #secret = randomBytes(32);
  /** By session: the values by their words. */
  readonly #sessions = new BoundedMap<string, ReadonlyMap<string, string>>(MOST_SESSIONS);

  mask(written: string, terms: readonly string[]): { readonly masked_text: string; readonly session_id: string } {
    const values = new Map<string, string>();
    const masked_text = maskText(written, terms, (value, kind) => {
      const word = this.#wordFor(value, kind);
      values.set(word, value);
      return word;
    });
    const session_id = randomUUID();
    this.#sessions.set(session_id, values);
    return { masked_text, session_id };
  }

  /** Nothing when the session isn't known. */
  restore(sessionId: string, written: string): string | undefined {
    const values = this.#sessions.get(sessionId);
    return values && written.replace(new RegExp(MASKED_WORD, 'g'), (word) => values.get(word) ?? word);
  }

  #wordFor(value: string, kind: Kind): string {
    const digest = createHmac('sha256', this.#secret).update(value).digest('hex');
    return `[${kind}-${digest.slice(0, TOKEN_DIGITS)}]`;
  }
}
