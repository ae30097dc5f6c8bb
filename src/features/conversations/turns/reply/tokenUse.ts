// Hands the tokens of every turn to whoever counts them.

import type { TokenUse } from '../../../../bridge/requests/usage.ts';
import type { CompletionStats, ModelShare } from '../../../../core/engines/protocol/turnEnd.ts';
import { modelSharesOf } from '../../../../core/telemetry/usage/modelShares.ts';
import type { AutonomousContext } from '../engineTurn.ts';
import type { RunningTurn } from '../runningTurns.ts';

export interface TokenUseNeeds {
  readonly tokenTracker?: { record(use: TokenUse): unknown };
}

/** A session tells of its last turn until the next one has ended. */
const counted = new WeakSet<CompletionStats>();

/** Each turn counts once, however often it is told. Never fails. */
export function recordTokenUse(
  needs: TokenUseNeeds,
  conversationId: string,
  { roleId, session, model = '' }: Pick<RunningTurn, 'roleId' | 'session' | 'model'>,
  stats: CompletionStats | undefined,
): void {
  if (!session || !stats || counted.has(stats)) return;
  counted.add(stats);
  const { sessionId } = session;
  record(needs, { conversationId, roleId, sessionId, durationMs: stats.durationMs }, modelSharesOf(stats, model));
}

/** What an agent asked between two turns. */
export function recordSpent(
  needs: TokenUseNeeds,
  { conversationId, roleId, transcriptRef: sessionId }: AutonomousContext,
  share: ModelShare,
): void {
  record(needs, { conversationId, roleId, sessionId, durationMs: 0 }, [share]);
}

function record(
  { tokenTracker }: TokenUseNeeds,
  call: Pick<TokenUse, 'conversationId' | 'roleId' | 'sessionId' | 'durationMs'>,
  shares: readonly ModelShare[],
): void {
  const timestamp = Date.now();
  try {
    for (const { model, tokensIn, tokensOut, cacheReadTokens: cachedTokens } of shares) {
      if (tokensIn + tokensOut === 0) continue;
      tokenTracker?.record({ timestamp, ...call, model, tokensIn, tokensOut, cachedTokens });
    }
  } catch {
    // The reply counts more than its price.
  }
}
