// What models cost, by their names. The platform's prices and who serves each model are told while the application runs;
// until then its own models have no price. What people see never contains a guess: a model without a known price costs
// nothing.

import type { PricingDetail, TokenPrice } from '../../../bridge/requests/usage.ts';
import { OFFICIAL_PRICING } from './officialPrices.ts';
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

export class ModelPrices {
  #platform = new PriceTable([], vendorInFront);
  #servedBy: ReadonlyMap<string, ProviderKind> = new Map();

  /** The platform's prices, in place of those before. */
  setPricingSource(prices: ReadonlyMap<string, TokenPrice>): void {
    this.#platform = new PriceTable(prices, vendorInFront);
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
    const official = OFFICIAL_PRICING.match(model);
    if (!official) return { tier: 'unsupported', pricing: null };
    const { input, output, source, verifiedAt } = official;
    return { tier: 'official', pricing: { input, output }, source, verifiedAt };
  }

  #kindOf(model: string): ProviderKind | undefined {
    return this.#servedBy.get(model.toLowerCase().trim());
  }
}

export const costOf = (
  { tokensIn, tokensOut }: { readonly tokensIn: number; readonly tokensOut: number },
  { input, output }: TokenPrice,
): number => (tokensIn * input + tokensOut * output) / 1_000_000;
