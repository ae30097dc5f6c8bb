// What the main process tells a page, in order. The first message leaves at once; while the page takes it in, the next ones
// gather and go along together. So neither side drowns when there is more to tell than the page can follow.

/** Characters in one delivery, so that the page can draw and answer its user in between. */
const MAX_DELIVERY = 256 * 1024;

export class Outbox {
  /** Gets a JSON list; settles when the page has taken it in. */
  readonly #deliver: (messages: string) => Promise<unknown>;
  #waiting: string[] = [];
  #delivery: Promise<void> | undefined;

  constructor(deliver: (messages: string) => Promise<unknown>) {
    this.#deliver = deliver;
  }

  /** The message as JSON. */
  add(message: string): void {
    this.#waiting.push(message);
    if (!this.#delivery) this.#next();
  }

  /** The page is gone and will never say that it took the last delivery in. */
  startOver(): void {
    this.#waiting = [];
    this.#delivery = undefined;
  }

  #next(): void {
    let [count, size] = [0, 0];
    while (count < this.#waiting.length && size < MAX_DELIVERY) size += this.#waiting[count++]?.length ?? 0;
    if (count === 0) return;
    const delivery: Promise<void> = this.#deliver(`[${this.#waiting.splice(0, count).join()}]`).then(
      () => this.#delivered(delivery),
      () => this.#delivered(delivery), // that page was just left, or isn't there yet: nobody in it waits
    );
    this.#delivery = delivery;
  }

  #delivered(delivery: Promise<void>): void {
    if (delivery !== this.#delivery) return;
    this.#delivery = undefined;
    this.#next();
  }
}
