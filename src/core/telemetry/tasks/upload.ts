// Sends the queue to the vendor's telemetry service, a small batch at a time, each of one user. While the service can't be
// reached, everything waits, and the attempts grow rarer.

import { randomUUID } from 'node:crypto';
import { brandRequestHeaders } from '../../../base/brand/accountService.ts';
import { type Loose, record, text } from '../../../base/loose.ts';
import { parseRetryAfter } from '../../../base/retry.ts';
import { mayCarryCredentials, normalizeBaseUrl } from '../../accounts/cloudAddresses.ts';
import type { DiagnosticCounts } from './counts.ts';
import type { TelemetryIdentity } from './identity.ts';
import type { EventBatch, EventQueue, EventSource } from './queue.ts';

/**
 * The limit also covers reading the answer's body, because the signal stays attached to the
 * response.
 */
const TIMEOUT_MS = 5000;
const MAX_DELAY_MS = 60_000;
/**
 * Starting from 1000 ms, the sixth doubling gives 64,000, which MAX_DELAY_MS cuts to 60,000, so
 * further failures no longer lengthen the wait.
 */
const MAX_DOUBLINGS = 6;
/** The batch itself is refused: the next one may be another. */
const BATCH_REFUSED = [400, 413];

export interface UploadNeeds {
  readonly source: EventSource;
  /** Empty while there is no service to tell. */
  readonly baseUrl: () => string;
  readonly fetch: typeof fetch;
  readonly identity: () => TelemetryIdentity | undefined;
  readonly queue: EventQueue;
  readonly counts: DiagnosticCounts;
  readonly now: () => number;
  readonly random: () => number;
}

export class Upload {
  readonly #needs: UploadNeeds;
  readonly #stopping = new AbortController();
  /** The service may be told once for each run who was signed in already when it began. */
  readonly #restoreUserId: string | undefined;
  #isRestored = false;
  /**
   * Kept apart from #retryAt, so that a failed restore doesn't hold up the batches.
   */
  #restoreAt = 0;
  #isBusy = false;
  #failures = 0;
  #retryAt = 0;
  #clock: { readonly offset_ms: number; readonly measured_at: string } | undefined;

  constructor(needs: UploadNeeds) {
    this.#needs = needs;
    // Read only here: if nobody is signed in at this moment, this object never sends a restore.
    this.#restoreUserId = needs.identity()?.userId;
  }

  /** Milliseconds since 1970; 0 when nothing has failed. */
  get retryAt(): number {
    return this.#retryAt;
  }

  /** One pass, unless one runs already or it is too early for another attempt. Never fails. */
  async flush(tidyUp: () => void): Promise<void> {
    const { baseUrl, counts, now } = this.#needs;
    if (this.#isBusy || this.#stopping.signal.aborted || now() < this.#retryAt) return;
    // Set before the first await, so that a call arriving while this pass waits for the network
    // returns at once.
    this.#isBusy = true;
    try {
      // Runs even when there is no address to send to. If it throws, that counts as a failed
      // upload and delays the next pass.
      tidyUp();
      if (baseUrl()) await this.#pass();
    } catch {
      // Stopping aborts the request under way, which is no failure of the service, so nothing is
      // counted or delayed. The finally block still clears #isBusy.
      if (this.#stopping.signal.aborted) return;
      counts.note('upload_failed');
      this.#backOff();
    } finally {
      this.#isBusy = false;
    }
  }

  stop(): void {
    this.#stopping.abort();
  }

  async #pass(): Promise<void> {
    const { identity, queue } = this.#needs;
    const user = identity();
    await this.restoreSession(user);
    // Another user may have signed in while the restore was awaited, and the token in hand would
    // be their predecessor's. The next flush starts over with the new one.
    if (identity()?.userId !== user?.userId) return;
    const batch = queue.nextBatch(user?.userId ?? null);
    if (!batch) return;
    await this.#send(batch, user);
    // Identity is read afresh, since sending took time. If the first restore of this pass worked,
    // or failed less than a minute ago, this returns without a request.
    await this.restoreSession(identity());
  }

  async #send(batch: EventBatch, user: TelemetryIdentity | undefined): Promise<void> {
    const { counts, now, queue } = this.#needs;
    const startedAt = now();
    const body = { batch_id: randomUUID(), events: batch.events, ...(this.#clock && { clock: this.#clock }) };
    // Events that belong to no user go without a token, even if somebody is signed in.
    const response = await this.#post('batch', body, batch.userId === null ? undefined : user?.token);
    if (response.status !== 200) {
      counts.note(`http_${response.status}`);
      this.#backOff(response);
      // Replaces the time #backOff has just set: the pause is a full minute even after a first
      // failure, where it would have been about a second.
      if (BATCH_REFUSED.includes(response.status)) this.#retryAt = now() + MAX_DELAY_MS;
      return;
    }
    const { results, server_time } = record(await response.json().catch(() => undefined));
    if (!Array.isArray(results)) {
      counts.note('invalid_response');
      this.#backOff(response);
      return;
    }
    const isSettled = queue.settle(batch, results);
    const serverTime = Date.parse(text(server_time));
    if (!Number.isNaN(serverTime)) {
      // The server is taken to have read its clock halfway through the exchange. Sent at 1000 and
      // answered at 1200, a server time of 1600 gives 1600 - 1100 = 500: the server is ahead.
      const offset = Math.round(serverTime - (startedAt + now()) / 2);
      this.#clock = { offset_ms: offset, measured_at: text(server_time) };
    }
    if (isSettled) this.#failures = this.#retryAt = 0;
    else this.#backOff(response);
  }

  /** Waits as long as the service asks for, and longer after each failure. */
  #backOff(response?: Response): void {
    const { now, random } = this.#needs;
    const delay = Math.min(1000 * 2 ** Math.min(this.#failures, MAX_DOUBLINGS), MAX_DELAY_MS);
    // Up to a fifth is added at random, so that clients which failed together don't return
    // together. The fourth failure in a row waits 8000 to 9600 ms; at 60,000 the cap leaves no
    // spread.
    const spread = Math.min(delay * (1 + random() * 0.2), MAX_DELAY_MS);
    const wished = parseRetryAfter(response?.headers.get('retry-after'), now()) ?? 0;
    this.#failures += 1;
    this.#retryAt = now() + Math.max(wished, spread);
  }

  async restoreSession(user: TelemetryIdentity | undefined): Promise<void> {
    const { counts, identity, now, queue, source } = this.#needs;
    const isDue = !this.#isRestored && now() >= this.#restoreAt;
    if (!isDue || !user || user.userId !== this.#restoreUserId || identity()?.userId !== user.userId) return;
    const { appVersion, os, edition } = source;
    const { installId, appSessionId } = queue;
    const facts = { install_id: installId, app_session_id: appSessionId, app_version: appVersion, os, edition };
    // A refusal, an unreadable body and a network error all become undefined, so a failed restore
    // doesn't reach the catch in flush and the batch is still tried.
    const reply = await this.#post('session/restore', facts, user.token)
      .then((response) => (response.ok ? response.json() : undefined))
      .catch(() => undefined);
    this.#isRestored = Boolean(record(reply).auth_session_id);
    if (this.#isRestored || this.#stopping.signal.aborted) return;
    this.#restoreAt = now() + MAX_DELAY_MS;
    counts.note('restore_unavailable');
  }

  async #post(path: string, body: Loose, token: string | undefined): Promise<Response> {
    const url = `${normalizeBaseUrl(this.#needs.baseUrl())}/api/telemetry/v1/client/${path}`;
    // Applies without a token too. From #send the error ends in flush as upload_failed;
    // restoreSession treats it like any failed restore.
    if (!mayCarryCredentials(url)) throw new Error(`Nothing is told to ${URL.parse(url)?.origin}: it isn't encrypted`);
    return this.#needs.fetch(url, {
      method: 'POST',
      headers: {
        ...brandRequestHeaders(),
        'Content-Type': 'application/json',
        ...(token && { Authorization: `Bearer ${token}` }),
      },
      body: JSON.stringify(body),
      redirect: 'manual',
      credentials: 'omit',
      signal: AbortSignal.any([this.#stopping.signal, AbortSignal.timeout(TIMEOUT_MS)]),
    });
  }
}
