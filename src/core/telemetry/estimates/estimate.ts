// What a task may cost: its steps, each with the tokens that steps took lately, at today's price.

import { t } from '../../../base/texts/translate.ts';
import type {
  CostEstimate,
  EstimateQuestion,
  EstimateShape,
  PricingDetail,
  TokenUsageEntry,
} from '../../../bridge/requests/usage.ts';
import { costOf } from '../prices/modelPrices.ts';

/**
 * Counts calls, both for one family of models and for all models together. With fewer, the usual
 * figures per shape are used.
 */
const MIN_SAMPLES = 8;
/**
 * The upper end is never more than this many times the lower one, however far apart the measured
 * calls lie.
 */
const MAX_WIDTH_RATIO = 5;
const RETRY_HEADROOM = 2.2;
const CHARS_PER_TOKEN = 2.5;
/** Names of one family of models begin alike. */
const FAMILY_LENGTH = 12;

interface Tokens {
  readonly tokensIn: number;
  readonly tokensOut: number;
}

/**
 * Stands for both ends of the range while there is no calibration, so only the floors and the
 * retry headroom then set them apart.
 */
const DEFAULT_PER_STEP: Readonly<Record<EstimateShape, Tokens>> = {
  chat: { tokensIn: 3000, tokensOut: 800 },
  workflow: { tokensIn: 4000, tokensOut: 1200 },
  collab: { tokensIn: 6000, tokensOut: 1500 },
  deliverable: { tokensIn: 8000, tokensOut: 2000 },
  cluster: { tokensIn: 4000, tokensOut: 1200 },
};
/** An employee reads its instructions and tools in each step. */
const AGENT_STEP_FLOOR = { low: { tokensIn: 9000, tokensOut: 400 }, high: { tokensIn: 16_000, tokensOut: 1500 } };

export const ESTIMATE_SHAPES = Object.keys(DEFAULT_PER_STEP) as EstimateShape[];

export interface Calibration {
  readonly low: Tokens;
  readonly high: Tokens;
  readonly samples: number;
}

/** What most calls took: a single word and a call that ran away would make the range useless. Nothing after few calls. */
export function calibrate(records: readonly TokenUsageEntry[], model: string): Calibration | null {
  // A shorter name is compared whole. 'pro-2026-03-latest' becomes 'pro-2026-03-', which
  // 'pro-2026-03-05' begins with too.
  const family = model.toLowerCase().slice(0, FAMILY_LENGTH);
  const alike = records.filter((entry) => entry.model.toLowerCase().startsWith(family));
  const pool = alike.length >= MIN_SAMPLES ? alike : records;
  if (pool.length < MIN_SAMPLES) return null;
  // Inputs and outputs are sorted apart, so one end may join figures of two different calls. The
  // sort works on the copy that map made and leaves the records in their order.
  const inputs = pool.map(({ tokensIn }) => tokensIn).sort((one, other) => one - other);
  const outputs = pool.map(({ tokensOut }) => tokensOut).sort((one, other) => one - other);
  const at = (share: number): Tokens => {
    // The nearest rank, counted from 0: of 20 calls the low end is the 5th and the high end the
    // 18th. With 8 or 9 calls the high end is still the largest one.
    const place = Math.ceil(pool.length * share) - 1;
    return { tokensIn: inputs[place] ?? 0, tokensOut: outputs[place] ?? 0 };
  };
  return { low: at(0.25), high: at(0.9), samples: pool.length };
}

export function estimateCost(
  { shape, model, ...size }: EstimateQuestion,
  calibration: Calibration | null,
  { pricing }: Pick<PricingDetail, 'pricing'>,
): Pick<CostEstimate, 'lowCNY' | 'highCNY' | 'basis' | 'assumptions'> {
  const { steps = 1, clusterNodes = 1, inputChars = 0, adversarialRounds = 0 } = size;
  // Rounds come on top of the first pass: 3 nodes with 1 more round and 1 step each make 3 × 2 =
  // 6.
  const count = steps * clusterNodes * (1 + adversarialRounds);
  const usual = DEFAULT_PER_STEP[shape];
  const price = (end: 'low' | 'high') => {
    const { tokensIn, tokensOut } = calibration?.[end] ?? usual;
    // A floor for each step, except in a chat. It also lifts measured figures, which may come from
    // short chats.
    const least = shape === 'chat' ? { tokensIn: 0, tokensOut: 0 } : AGENT_STEP_FLOOR[end];
    const all = {
      tokensIn: Math.max(tokensIn, least.tokensIn) * count + inputChars / CHARS_PER_TOKEN,
      tokensOut: Math.max(tokensOut, least.tokensOut) * count,
    };
    return pricing ? costOf(all, pricing) : 0;
  };
  const lowCNY = price('low');
  return {
    lowCNY,
    highCNY: Math.min(price('high') * RETRY_HEADROOM, lowCNY * MAX_WIDTH_RATIO),
    basis: calibration
      ? t('按本机最近 {count} 次模型调用的用量估算', { count: calibration.samples })
      : t('按同类工作的常见用量估算'),
    assumptions: [
      t('共 {count} 步，上限已计入重试', { count }),
      pricing ? t('按 {model} 今天的价格', { model }) : t('{model} 没有已知价格，费用按 0 计', { model }),
    ],
  };
}
