// What a turn took, by model: each has its own price. The chat's own model comes last.

import type { CompletionStats, ModelShare } from '../../engines/protocol/turnEnd.ts';

export function modelSharesOf(stats: CompletionStats, model: string): readonly ModelShare[] {
  const { others = [] } = stats;
  const rest = (field: 'tokensIn' | 'tokensOut' | 'cacheReadTokens') =>
    others.reduce((left, share) => left - (share[field] ?? 0), stats[field] ?? 0);
  const [tokensIn, tokensOut, cacheReadTokens] = [rest('tokensIn'), rest('tokensOut'), rest('cacheReadTokens')];
  return [...others, { model, tokensIn, tokensOut, ...(cacheReadTokens > 0 && { cacheReadTokens }) }];
}
