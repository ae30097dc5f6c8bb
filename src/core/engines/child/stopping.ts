// Stops turns gently: the agent gets a moment to end them by itself and keep what was done; after it, force is used.

export class Stopping {
  #end: (() => void) | undefined;
  /** Resolves when the next turn may begin. */
  over: Promise<unknown> = Promise.resolve();

  /** `force` gives a promise for the end of the process. A stop that is under way isn't prolonged. */
  begin(graceMs: number, force: () => Promise<unknown>): void {
    if (this.#end) return;
    const { promise, resolve } = Promise.withResolvers<unknown>();
    const timer = setTimeout(() => {
      this.#end = undefined;
      resolve(force());
    }, graceMs);
    this.#end = () => {
      clearTimeout(timer);
      resolve(undefined);
    };
    this.over = promise;
  }

  get isUnderWay(): boolean {
    return this.#end !== undefined;
  }

  /** The agent has ended everything that was to be stopped. */
  end(): void {
    this.#end?.();
    this.#end = undefined;
  }
}
