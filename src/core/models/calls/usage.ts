// The tokens that a call took, whatever names the provider gives them, or an estimate when it reported none.

import { outputTokensOf } from '../../../base/billing/outputTokens.ts';
import { type Loose, record, text } from '../../../base/loose.ts';

export interface CompletionUsage {
  /** What was read from and written to the provider's cache included. */
  readonly promptTokens: number;
  readonly completionTokens: number;
  readonly cachedTokens?: number;
  /** The model that answered, as it calls itself. */
  readonly model?: string;
}

export type OnUsage = (usage: CompletionUsage) => void;

export interface UsageRecord {
  readonly tokensIn: number;
  readonly tokensOut: number;
  readonly cachedTokens?: number;
  readonly source: 'real' | 'estimated';
}

const ESTIMATE_TOKENS_PER_CHAR = 0.6;

/** Nothing when the response reports no usage. */
export function usageFromCompletion(response: unknown): CompletionUsage | undefined {
  const { usage: reported, model } = record(response);
  const usage = record(reported);
  const cacheRead = count(usage, 'cache_read_input_tokens');
  const cacheWrite = count(usage, 'cache_creation_input_tokens');
  const uncached = count(usage, 'input_tokens');
  const promptTokens =
    count(usage, 'prompt_tokens') ??
    (uncached === undefined ? undefined : uncached + (cacheRead ?? 0) + (cacheWrite ?? 0));
  const completionTokens = outputTokensOf(usage) || count(usage, 'completion_tokens', 'output_tokens');
  if (!promptTokens && !completionTokens) return undefined;

  const details = record(usage.prompt_tokens_details ?? usage.promptTokensDetails);
  const cachedTokens =
    count(details, 'cached_tokens') ?? count(usage, 'prompt_cache_hit_tokens', 'cached_tokens') ?? cacheRead;
  const name = text(model).trim();
  return {
    promptTokens: promptTokens ?? 0,
    completionTokens: completionTokens ?? 0,
    ...(cachedTokens !== undefined && { cachedTokens }),
    ...(name && { model: name }),
  };
}

/** The first of these fields that holds a number, each also in the spelling that the runtime service's client gives. */
function count(fields: Loose, ...names: readonly string[]): number | undefined {
  const spellings = names.flatMap((name) => [name, name.replace(/_([a-z])/g, (_, letter) => letter.toUpperCase())]);
  return spellings.map((name) => fields[name]).find((value) => typeof value === 'number');
}

export function reportUsage(onUsage: OnUsage | undefined, response: unknown): void {
  const usage = onUsage && usageFromCompletion(response);
  if (usage) onUsage(usage);
}

export function usageForRecord(usage: CompletionUsage | undefined, prompt = '', reply = ''): UsageRecord {
  if (!usage) return { tokensIn: estimate(prompt), tokensOut: estimate(reply), source: 'estimated' };
  const { promptTokens, completionTokens, cachedTokens } = usage;
  return {
    tokensIn: promptTokens,
    tokensOut: completionTokens,
    ...(cachedTokens !== undefined && { cachedTokens }),
    source: 'real',
  };
}

const estimate = (text: string) => Math.round(text.length * ESTIMATE_TOKENS_PER_CHAR);
