// What providers ask for their models when people use keys of their own. A model that isn't here counts as one without a
// known price; longer names hold before shorter ones, so a dearer sister of a model needs a row of its own.

import type { TokenPrice } from '../../../bridge/requests/usage.ts';
import { PriceTable } from './priceTable.ts';

export interface OfficialPrice extends TokenPrice {
  readonly source: string;
  /** The day of the price list. */
  readonly verifiedAt: string;
}

const YUAN_PER_DOLLAR = 7.1;

interface PriceList {
  readonly source: string;
  readonly day: string;
  readonly currency: 'yuan' | 'dollar';
  /** Input and output, for a million tokens. */
  readonly prices: Readonly<Record<string, readonly [input: number, output: number]>>;
}

const lists: readonly PriceList[] = [
  {
    source: 'https://api-docs.deepseek.com/zh-cn/quick_start/pricing',
    day: '2025-09-29',
    currency: 'yuan',
    prices: { 'deepseek-chat': [2, 3], 'deepseek-reasoner': [2, 3] },
  },
  {
    source: 'https://www.anthropic.com/pricing',
    day: '2025-11-24',
    currency: 'dollar',
    prices: { 'claude-opus-4-5': [5, 25], 'claude-sonnet-4-5': [3, 15], 'claude-haiku-4-5': [1, 5] },
  },
  {
    source: 'https://openai.com/api/pricing',
    day: '2025-10-06',
    currency: 'dollar',
    prices: {
      'gpt-5': [1.25, 10],
      'gpt-5-mini': [0.25, 2],
      'gpt-5-nano': [0.05, 0.4],
      'gpt-5-pro': [15, 120],
      'gpt-4.1': [2, 8],
      'gpt-4.1-mini': [0.4, 1.6],
      'gpt-4.1-nano': [0.1, 0.4],
      'gpt-4o': [2.5, 10],
      'gpt-4o-mini': [0.15, 0.6],
    },
  },
  {
    source: 'https://ai.google.dev/gemini-api/docs/pricing',
    day: '2025-07-22',
    currency: 'dollar',
    prices: { 'gemini-2.5-pro': [1.25, 10], 'gemini-2.5-flash': [0.3, 2.5], 'gemini-2.5-flash-lite': [0.1, 0.4] },
  },
  {
    source: 'https://docs.x.ai/docs/models',
    day: '2025-09-19',
    currency: 'dollar',
    prices: { 'grok-4': [3, 15], 'grok-4-fast': [0.2, 0.5], 'grok-3-mini': [0.3, 0.5] },
  },
  {
    source: 'https://platform.moonshot.cn/docs/pricing/chat',
    day: '2025-11-06',
    currency: 'yuan',
    prices: { 'kimi-k2-0905': [4, 16], 'kimi-k2-thinking': [4, 16], 'kimi-k2-thinking-turbo': [8, 58] },
  },
  {
    source: 'https://platform.minimaxi.com/document/Price',
    day: '2025-10-27',
    currency: 'yuan',
    prices: { 'minimax-m2': [2.1, 8.4] },
  },
];

const inYuan = ({ source, day, currency, prices }: PriceList) =>
  Object.entries(prices).map(([model, [input, output]]) => {
    const factor = currency === 'dollar' ? YUAN_PER_DOLLAR : 1;
    return [model, { input: input * factor, output: output * factor, source, verifiedAt: day }] as const;
  });

export const OFFICIAL_PRICING = new PriceTable<OfficialPrice>(lists.flatMap(inYuan), /^[a-z0-9_-]+\//);
