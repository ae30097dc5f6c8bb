// Listeners by event name. One that fails is reported and stops nobody else.

import type { Off } from './index.ts';

type Listener<Values extends unknown[]> = (...values: Values) => unknown;

export class Listeners<Events extends { [E in keyof Events]: unknown[] }> {
  readonly #listeners = new Map<keyof Events, Set<Listener<never[]>>>();
  readonly #failed: (error: unknown) => void;

  constructor(failed: (error: unknown) => void) {
    this.#failed = failed;
  }

  on<E extends keyof Events>(event: E, listener: Listener<Events[E]>): Off {
    const heard = (...values: Events[E]) => listener(...values);
    const all = this.#listeners.get(event) ?? new Set();
    this.#listeners.set(event, all.add(heard as Listener<never[]>));
    return () => all.delete(heard as Listener<never[]>);
  }

  /** Calls everybody at once; resolves when their promises have settled. */
  async emit<E extends keyof Events>(event: E, ...values: Events[E]): Promise<void> {
    const calls = [...(this.#listeners.get(event) ?? [])].map(async (listener) => {
      try {
        await (listener as Listener<Events[E]>)(...values);
      } catch (error) {
        this.#failed(error);
      }
    });
    await Promise.all(calls);
  }
}
