// Prices by model name. A name needn't be written as in the table: letter case, the vendor in front and what follows the
// name, such as a date, make no difference.

import type { TokenPrice } from '../../../bridge/requests/usage.ts';

export class PriceTable {
  readonly #prices: ReadonlyMap<string, TokenPrice>;
  readonly #longestFirst: readonly string[];
  readonly #vendor: RegExp;

  /** `vendor` matches what may stand in front of a name. Prices that aren't numbers are left out. */
  constructor(prices: Iterable<readonly [name: string, TokenPrice]>, vendor: RegExp) {
    const usable = [...prices].filter(
      ([name, { input, output }]) => name !== '' && Number.isFinite(input) && Number.isFinite(output),
    );
    this.#prices = new Map(usable.map(([name, price]) => [name.toLowerCase(), price]));
    this.#longestFirst = [...this.#prices.keys()].sort((one, other) => other.length - one.length);
    this.#vendor = vendor;
  }

  names(): readonly string[] {
    return this.#longestFirst;
  }

  match(model: string): TokenPrice | undefined {
    const whole = model.toLowerCase().trim();
    if (whole === '') return undefined;
    const bare = whole.replace(this.#vendor, '');
    const isStart = (name: string) => bare.startsWith(name) || whole.startsWith(name);
    const name = [whole, bare].find((one) => this.#prices.has(one)) ?? this.#longestFirst.find(isStart);
    return name === undefined ? undefined : this.#prices.get(name);
  }
}
