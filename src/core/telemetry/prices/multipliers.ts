// How much more or less the platform's models cost than the one in use, or than the one in the middle.

import type { CostMultiplier, CostMultipliers, TokenPrice } from '../../../bridge/requests/usage.ts';
import type { ModelPrices } from './modelPrices.ts';

/** A chat sends about three times as much as it gets back. */
const COST_BLEND_INPUT_WEIGHT = 3;
/**
 * Short words such as "tts" or "ocr" count only between separators or at an end of the name, so
 * they don't match by chance inside another word. The longer ones match anywhere, in any letter
 * case.
 */
const NON_CHAT_MODEL =
  /embed|rerank|whisper|(?:^|[-_/])(?:tts|asr|stt|ocr)(?:[-_]|$)|speech|audio|image|dall-e|flux|video|sora|veo|music|moderation/i;

export interface MultiplierOptions {
  readonly includeNonChat?: boolean;
  readonly baselineModel?: string;
}

/**
 * Each price becomes one blended number, the numbers are sorted, and each is divided by that of
 * the baseline. Blends of 2, 4 and 6 without a priced baseline model give 0.5, 1 and 1.5.
 */
export function computeCostMultipliers(
  prices: Pick<ModelPrices, 'matchDynamicPricing' | 'platformModels'>,
  models: readonly string[] = [],
  { includeNonChat = false, baselineModel = '' }: MultiplierOptions = {},
): CostMultipliers {
  const blendOf = (model: string) => blend(prices.matchDynamicPricing(model));
  const wanted = models.length > 0 ? models : prices.platformModels();
  // Names are cleaned before the Set sees them; otherwise two spellings of a model would count
  // twice and shift the middle.
  const names = [...new Set(wanted.map((name) => name.toLowerCase().trim()))];
  const priced = names
    .filter((name) => includeNonChat || !NON_CHAT_MODEL.test(name))
    .map((model) => ({ model, blendedCNYPer1M: blendOf(model) }))
    .filter(({ blendedCNYPer1M }) => blendedCNYPer1M > 0)
    .sort((one, other) => one.blendedCNYPer1M - other.blendedCNYPer1M);
  // With an even number this is the dearer of the two in the middle: of four models, index 2.
  const middle = priced[Math.floor(priced.length / 2)];
  if (!middle) return { baseline: null, baselineKind: 'none', byModel: {} };

  // The baseline model needn't be among the listed ones, nor pass the chat filter; it only needs a
  // price above 0.
  const active = { model: baselineModel.toLowerCase().trim(), blendedCNYPer1M: blendOf(baselineModel) };
  const isActive = active.blendedCNYPer1M > 0;
  const baseline = isActive ? active : middle;
  const entries = priced.map((entry): [string, CostMultiplier] => [
    entry.model,
    { ...entry, multiplier: entry.blendedCNYPer1M / baseline.blendedCNYPer1M },
  ]);
  return {
    baseline: { ...baseline, multiplier: 1 },
    baselineKind: isActive ? 'active' : 'median',
    byModel: Object.fromEntries(entries),
  };
}

/** 0 for a model without a price. */
function blend(price: TokenPrice | undefined): number {
  if (!price) return 0;
  // An input price of 3 and an output price of 15 make (3 * 3 + 15) / 4 = 6.
  return (price.input * COST_BLEND_INPUT_WEIGHT + price.output) / (COST_BLEND_INPUT_WEIGHT + 1);
}
