// Keeps late and overtaken events from bringing back what is over. By the key of the work that they tell of.

const MAX_KEYS = 200;
/** Work that is told of so soon after the end was done before it. */
const LATE_WORK_MS = 1500;

export type EventKind = 'start' | 'continue' | 'wait' | 'terminal';

export class OrderingGuard {
  readonly #seen = new Map<string, { lastTs: number; endedAt: number }>();
  readonly #isAlive: (key: string) => boolean;

  /** What is alive is never forgotten. */
  constructor(isAlive: (key: string) => boolean) {
    this.#isAlive = isAlive;
  }

  /** Whether the event counts. `ts` is its own time, 0 when it has none. */
  admit(key: string, ts: number, kind: EventKind, now: number): boolean {
    const seen = this.#of(key);
    if (kind !== 'terminal' && ts > 0 && ts < seen.lastTs) return false;
    if (kind === 'continue' && now - seen.endedAt < LATE_WORK_MS) return false;
    seen.lastTs = Math.max(seen.lastTs, ts);
    if (kind === 'start') seen.endedAt = Number.NEGATIVE_INFINITY;
    return true;
  }

  noteEnd(key: string, now: number): void {
    this.#of(key).endedAt = now;
  }

  clear(): void {
    this.#seen.clear();
  }

  #of(key: string): { lastTs: number; endedAt: number } {
    const known = this.#seen.get(key);
    if (known) return known;
    const fresh = { lastTs: 0, endedAt: Number.NEGATIVE_INFINITY };
    this.#seen.set(key, fresh);
    if (this.#seen.size > MAX_KEYS) {
      const oldest = [...this.#seen.keys()].find((other) => other !== key && !this.#isAlive(other));
      if (oldest !== undefined) this.#seen.delete(oldest);
    }
    return fresh;
  }
}
