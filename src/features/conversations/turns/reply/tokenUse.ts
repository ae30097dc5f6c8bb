// Hands the tokens of every turn to whoever counts them.

import type { TokenUse } from '../../../../bridge/requests/usage.ts';
import type { CompletionStats } from '../../../../core/engines/protocol/turnEnd.ts';
import type { RunningTurn } from '../runningTurns.ts';

export interface TokenUseNeeds {
  readonly tokenTracker?: { record(use: TokenUse): unknown };
}

/** Never fails. */
export function recordTokenUse(
  { tokenTracker }: TokenUseNeeds,
  conversationId: string,
  { roleId, session, model = '' }: RunningTurn,
  stats: CompletionStats | undefined,
): void {
  if (!tokenTracker || !session || !stats) return;
  const { durationMs, others = [] } = stats;
  const call = { timestamp: Date.now(), roleId, sessionId: session.sessionId, conversationId, durationMs };
  const sum = (field: 'tokensIn' | 'tokensOut' | 'cacheReadTokens') =>
    others.reduce((total, share) => total + (share[field] ?? 0), 0);
  const own = {
    model,
    tokensIn: stats.tokensIn - sum('tokensIn'),
    tokensOut: stats.tokensOut - sum('tokensOut'),
    cacheReadTokens: stats.cacheReadTokens && stats.cacheReadTokens - sum('cacheReadTokens'),
  };
  try {
    // Each model has its own price.
    for (const { cacheReadTokens: cachedTokens, ...share } of [own, ...others]) {
      tokenTracker.record({ ...call, ...share, cachedTokens });
    }
  } catch {
    // The reply counts more than its price.
  }
}
