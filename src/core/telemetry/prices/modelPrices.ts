// What models cost, by their names. All prices and who serves each model are told while the application runs. What people
// see never contains a guess: a model without a known price costs nothing.

import type { PricingDetail, TokenPrice, TokenUse } from '../../../bridge/requests/usage.ts';
import { PriceTable } from './priceTable.ts';

/** Who is paid for a model: the platform, its provider, or whoever runs the user's own channel. */
export type ProviderKind = 'platform' | 'official' | 'custom';

/** Only for the amount that is kept with a record. */
const DEFAULT_PRICE: TokenPrice = { input: 4, output: 16 };
const FREE: TokenPrice = { input: 0, output: 0 };

const vendors = [
  ...['poloapi', 'openai', 'anthropic', 'google', 'gemini', 'deepseek', 'qwen', 'moonshot', 'zhipu', 'mistral'],
  ...['meta', 'together', 'fireworks', 'groq', 'xai', 'baidu', 'alibaba', 'aliyun', 'dashscope'],
];
const vendorInFront = new RegExp(`^(?:${vendors.join('|')})/`);
const anyNameInFront = /^[a-z0-9_-]+\//;

export interface PriceListOrigin {
  readonly source: string;
  /** When it was read, in ISO form. */
  readonly fetchedAt: string;
}

export class ModelPrices {
  #platform = new PriceTable([], vendorInFront);
  #official: { readonly prices: PriceTable; readonly origin: PriceListOrigin } | undefined;
  #servedBy: ReadonlyMap<string, ProviderKind> = new Map();

  /** The platform's prices, in place of those before. */
  setPricingSource(prices: ReadonlyMap<string, TokenPrice>): void {
    this.#platform = new PriceTable(prices, vendorInFront);
  }

  /** What providers ask of people with keys of their own, in place of what was known before. */
  setOfficialPricingSource(prices: ReadonlyMap<string, TokenPrice>, origin: PriceListOrigin): void {
    this.#official = { prices: new PriceTable(prices, anyNameInFront), origin };
  }

  /** By model name in lower case, in place of those before. Any other model is the platform's. */
  setModelProviderHints(hints: ReadonlyMap<string, ProviderKind>): void {
    this.#servedBy = hints;
  }

  matchDynamicPricing(model: string): TokenPrice | undefined {
    return this.#platform.match(model);
  }

  /** Those that the platform has a price for. */
  platformModels(): readonly string[] {
    return this.#platform.names();
  }

  /** For the amount that is kept with a record. */
  resolvePricing(model: string): TokenPrice {
    const kind = this.#kindOf(model);
    if (kind === 'custom') return FREE;
    return this.resolvePricingDetailed(model).pricing ?? (kind === 'official' ? FREE : DEFAULT_PRICE);
  }

  /** For every amount that people see. */
  resolvePricingDetailed(model: string): PricingDetail {
    const kind = this.#kindOf(model);
    if (kind === 'custom') return { tier: 'unsupported', pricing: null };
    const ofPlatform = kind === 'official' ? undefined : this.#platform.match(model);
    if (ofPlatform) return { tier: 'velmaro', pricing: ofPlatform };
    const pricing = this.#official?.prices.match(model);
    if (!this.#official || !pricing) return { tier: 'unsupported', pricing: null };
    const { source, fetchedAt } = this.#official.origin;
    return { tier: 'official', pricing, source, verifiedAt: fetchedAt.slice(0, 10) };
  }

  #kindOf(model: string): ProviderKind | undefined {
    return this.#servedBy.get(model.toLowerCase().trim());
  }
}

/** An employee sends the whole talk anew with each step, so most of its input is cached. */
export function costOf(
  { tokensIn, tokensOut, cachedTokens = 0 }: Pick<TokenUse, 'tokensIn' | 'tokensOut' | 'cachedTokens'>,
  { input, output, cachedInput = input }: TokenPrice,
): number {
  const cached = Math.min(cachedTokens, tokensIn);
  return ((tokensIn - cached) * input + cached * cachedInput + tokensOut * output) / 1_000_000;
}
