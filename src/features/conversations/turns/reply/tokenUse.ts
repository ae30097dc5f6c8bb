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
  const { tokensIn, tokensOut, cacheReadTokens: cachedTokens, durationMs } = stats;
  const { sessionId } = session;
  try {
    tokenTracker.record({
      timestamp: Date.now(),
      roleId,
      sessionId,
      conversationId,
      model,
      tokensIn,
      tokensOut,
      cachedTokens,
      durationMs,
    });
  } catch {
    // The reply counts more than its price.
  }
}
