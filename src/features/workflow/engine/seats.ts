// The seats of one run: how many employees may work at once. Whoever waits is served by the step's place in the graph, so
// that the same workflow always queues the same way.

import { untilAborted } from '../../../base/untilAborted.ts';

/** The usual number of seats: what the setting `workflow.seatCap` says when nobody changed it. */
export const DEFAULT_SEAT_CAP = 5;

export interface SeatEvent {
  readonly action: 'wait' | 'acquire' | 'release';
  readonly nodeId: string;
  readonly sub?: string | undefined;
  readonly seats: number;
  /** Seats taken after the event. */
  readonly inUse: number;
  /** Milliseconds since 1970. */
  readonly at: number;
}

export interface SeatPlace {
  /** Lower ones first, then whoever came first. */
  readonly order: number;
  readonly nodeId: string;
  /** The part of a step that does several things at once. */
  readonly sub?: string | undefined;
}

interface Waiting {
  readonly place: SeatPlace;
  readonly wanted: number;
  readonly granted: (seats: number) => void;
}

export interface Seats {
  readonly count: number;
  /** Once more does nothing. */
  release(): void;
  takeAgain(signal: AbortSignal): Promise<void>;
}

export class SeatPool {
  readonly #capNow: () => number;
  readonly #tell: (event: SeatEvent) => void;
  readonly #queue: Waiting[] = [];
  #inUse = 0;

  constructor(cap: () => number, tell: (event: SeatEvent) => void = () => {}) {
    this.#capNow = () => Math.max(1, Math.floor(cap()) || 1);
    this.#tell = tell;
  }

  get cap(): number {
    return this.#capNow();
  }

  /** At most so many seats, as far as they are free and nobody waits for them: maybe none. */
  takeFree(wanted: number, place: SeatPlace): Seats {
    const free = this.#queue.length > 0 ? 0 : this.cap - this.#inUse;
    const count = Math.max(0, Math.min(wanted, free));
    this.#inUse += count;
    if (count > 0) this.#report('acquire', place, count);
    return this.#taken(place, count);
  }

  /** Who wants more seats than there are gets all of them. Throws the signal's reason when it aborts before. */
  async acquire(wanted: number, place: SeatPlace, signal: AbortSignal): Promise<Seats> {
    return this.#taken(place, await this.#grant(wanted, place, signal));
  }

  #taken(place: SeatPlace, count: number): Seats {
    let taken = count;
    return {
      count,
      release: () => {
        if (taken > 0) this.#release(place, taken);
        taken = 0;
      },
      takeAgain: async (again) => {
        taken = await this.#grant(count, place, again);
      },
    };
  }

  async #grant(wanted: number, place: SeatPlace, signal: AbortSignal): Promise<number> {
    signal.throwIfAborted();
    const grant = Promise.withResolvers<number>();
    const waiting = { place, wanted, granted: grant.resolve };
    const behind = this.#queue.findIndex((other) => other.place.order > place.order);
    this.#queue.splice(behind < 0 ? this.#queue.length : behind, 0, waiting);
    this.#serve();
    if (this.#queue.includes(waiting)) this.#report('wait', place, wanted);
    try {
      return await untilAborted(grant.promise, signal);
    } catch (error) {
      const at = this.#queue.indexOf(waiting);
      if (at >= 0) this.#queue.splice(at, 1);
      // Granted in the same moment in which the run was stopped.
      else this.#release(place, await grant.promise);
      this.#serve();
      throw error;
    }
  }

  #serve(): void {
    for (let next = this.#queue[0]; next; next = this.#queue[0]) {
      const cap = this.#capNow();
      const seats = Math.min(next.wanted, cap);
      if (this.#inUse + seats > cap) return;
      this.#queue.shift();
      this.#inUse += seats;
      this.#report('acquire', next.place, seats);
      next.granted(seats);
    }
  }

  #release(place: SeatPlace, seats: number): void {
    this.#inUse -= seats;
    this.#report('release', place, seats);
    this.#serve();
  }

  #report(action: SeatEvent['action'], { nodeId, sub }: SeatPlace, seats: number): void {
    this.#tell({ action, nodeId, sub, seats, inUse: this.#inUse, at: Date.now() });
  }
}
