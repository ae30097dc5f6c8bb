// Hands the tokens of every turn to whoever counts them.

import type { CompletionStats } from '../../../../core/engines/protocol/turnEnd.ts';
import type { RunningTurn } from '../runningTurns.ts';

export interface TokenUse {
  readonly timestamp: number;
  readonly roleId: string;
  readonly sessionId: string;
  readonly conversationId: string;
  readonly model: string;
  readonly tokensIn: number;
  readonly tokensOut: number;
  readonly durationMs: number;
}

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
  const { tokensIn, tokensOut, durationMs } = stats;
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
      durationMs,
    });
  } catch {
    // The reply counts more than its price.
  }
}
