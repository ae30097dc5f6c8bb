// Hands the tokens of every turn to whoever counts them.

import type { TokenUse } from '../../../../bridge/requests/usage.ts';
import type { CompletionStats } from '../../../../core/engines/protocol/turnEnd.ts';
import { modelSharesOf } from '../../../../core/telemetry/usage/modelShares.ts';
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
  const { durationMs } = stats;
  const call = { timestamp: Date.now(), roleId, sessionId: session.sessionId, conversationId, durationMs };
  try {
    for (const { cacheReadTokens: cachedTokens, ...share } of modelSharesOf(stats, model)) {
      tokenTracker.record({ ...call, ...share, cachedTokens });
    }
  } catch {
    // The reply counts more than its price.
  }
}
