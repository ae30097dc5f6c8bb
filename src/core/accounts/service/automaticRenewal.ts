// Renews the access token shortly before it expires, as long as the saved token tells when that is. While the
// service can't be reached it tries again, ever more rarely. It never keeps the process alive.

import { record } from '../../../base/loose.ts';
import { diagnose } from './diagnostics.ts';

const LEAD_MS = 90_000;
const SHORTEST_WAIT_MS = 5_000;
/** Timers can't count much further than three weeks. */
const LONGEST_WAIT_MS = 86_400_000;
const FIRST_BACK_OFF_MS = 60_000;
const LONGEST_BACK_OFF_MS = 300_000;

export class AutomaticRenewal {
  readonly #accessToken: () => string | undefined;
  readonly #renew: () => Promise<unknown>;
  readonly #now: () => number;
  #timer: NodeJS.Timeout | undefined;
  /** `endsAt` is a time of the steady clock. */
  #known: { readonly token: string; readonly endsAt: number } | undefined;
  #failures = 0;

  /** `now` never goes back. */
  constructor(accessToken: () => string | undefined, renew: () => Promise<unknown>, now = () => performance.now()) {
    this.#accessToken = accessToken;
    this.#renew = renew;
    this.#now = now;
  }

  /** Follows the token that is saved now. */
  arm(): void {
    this.stop();
    const left = this.#leftOf(this.#accessToken() ?? '');
    if (left === undefined) return;
    const due = Math.max(SHORTEST_WAIT_MS, left - LEAD_MS);
    if (due > LONGEST_WAIT_MS) this.#wait(LONGEST_WAIT_MS, () => this.arm());
    else this.#wait(due, () => void this.#renewNow());
  }

  /**
   * How long the token is still good. The computer's clock may be wrong, so a token that took the place of another one lives
   * from its arrival; only for the first, which may be from an earlier run, the clock has to do.
   */
  #leftOf(token: string): number | undefined {
    const times = jwtTimes(token);
    if (!times) return undefined;
    if (this.#known?.token !== token) {
      const life = this.#known && times.issuedAt !== undefined ? times.expiresAt - times.issuedAt : undefined;
      this.#known = { token, endsAt: this.#now() + (life ?? times.expiresAt - Date.now()) };
    }
    return this.#known.endsAt - this.#now();
  }

  stop(): void {
    clearTimeout(this.#timer);
  }

  async #renewNow(): Promise<void> {
    const token = this.#accessToken();
    await this.#renew();
    if (this.#accessToken() !== token) {
      this.#failures = 0;
      this.arm();
      return;
    }
    diagnose('scheduleAutoRefresh refresh 失败:', 'token renewal did not succeed (server unreachable), session kept');
    const backOff = Math.min(FIRST_BACK_OFF_MS * 2 ** this.#failures, LONGEST_BACK_OFF_MS);
    this.#failures += 1;
    this.#wait(backOff, () => this.arm());
  }

  #wait(delay: number, next: () => void): void {
    this.stop();
    this.#timer = setTimeout(next, delay).unref();
  }
}

/** Of a JWT, in milliseconds since 1970. Its signature is the service's to check. */
function jwtTimes(token: string): { readonly expiresAt: number; readonly issuedAt: number | undefined } | undefined {
  try {
    const { exp, iat } = record(JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString()));
    if (typeof exp !== 'number') return undefined;
    return { expiresAt: exp * 1000, issuedAt: typeof iat === 'number' ? iat * 1000 : undefined };
  } catch {
    return undefined; // another form of token
  }
}
