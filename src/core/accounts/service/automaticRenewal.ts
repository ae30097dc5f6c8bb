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
  #timer: NodeJS.Timeout | undefined;
  #failures = 0;

  constructor(accessToken: () => string | undefined, renew: () => Promise<unknown>) {
    this.#accessToken = accessToken;
    this.#renew = renew;
  }

  /** Follows the token that is saved now. */
  arm(): void {
    this.stop();
    const expiresAt = parseJwtExpMs(this.#accessToken() ?? '');
    if (expiresAt === undefined) return;
    const due = Math.max(SHORTEST_WAIT_MS, expiresAt - LEAD_MS - Date.now());
    if (due > LONGEST_WAIT_MS) this.#wait(LONGEST_WAIT_MS, () => this.arm());
    else this.#wait(due, () => void this.#renewNow());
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

/** When a JWT expires, in milliseconds since 1970. Its signature is the service's to check. */
export function parseJwtExpMs(token: string): number | undefined {
  try {
    const { exp } = record(JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString()));
    return typeof exp === 'number' ? exp * 1000 : undefined;
  } catch {
    return undefined; // another form of token
  }
}
