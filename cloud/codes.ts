// Verification codes. Nothing is sent from here: a code is read on the cloud's console. Each is good for one address,
// one purpose, one use, five minutes and five guesses.

import { randomInt, randomUUID } from 'node:crypto';

const LIFETIME_SECONDS = 300;
const MAX_GUESSES = 5;

interface SentCode {
  readonly target: string;
  readonly purpose: string;
  readonly code: string;
  readonly requestId: string;
  readonly sentAt: number;
  guesses: number;
}

export class VerificationCodes {
  readonly #log: (line: string) => void;
  /** The newest of an address and purpose; it replaces the one before. */
  readonly #sent = new Map<string, SentCode>();

  constructor(log: (line: string) => void) {
    this.#log = log;
  }

  send(target: string, purpose: string) {
    const code = String(randomInt(1_000_000)).padStart(6, '0');
    const requestId = randomUUID();
    this.#sent.set(`${purpose} ${target}`, { target, purpose, code, requestId, sentAt: Date.now(), guesses: 0 });
    this.#log(`Verification code for ${target} (${purpose}): ${code}`);
    return { ok: true, requestId, ttlSec: LIFETIME_SECONDS };
  }

  secondsSinceLast(target: string, purpose: string): number {
    return (Date.now() - (this.#sent.get(`${purpose} ${target}`)?.sentAt ?? 0)) / 1000;
  }

  /** Whether the code is right; a right one is used up. */
  redeem(target: string, purpose: string, code: string): boolean {
    const key = `${purpose} ${target}`;
    const sent = this.#sent.get(key);
    if (!sent || this.secondsSinceLast(target, purpose) > LIFETIME_SECONDS || ++sent.guesses > MAX_GUESSES)
      return false;
    return sent.code === code.trim() && this.#sent.delete(key);
  }

  all(): readonly Pick<SentCode, 'target' | 'purpose' | 'code'>[] {
    return [...this.#sent.values()].map(({ target, purpose, code }) => ({ target, purpose, code }));
  }
}
