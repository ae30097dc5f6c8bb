// Notes what an employee's turn in a workflow took: among the account's usage, and in the trace of its run.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import type { CompletionStats } from '../../../core/engines/protocol/turnEnd.ts';
import type { RunTraceRecorder } from '../../../core/telemetry/traces/recorder.ts';
import { modelSharesOf } from '../../../core/telemetry/usage/modelShares.ts';
import type { TokenTracker } from '../../../core/telemetry/usage/tracker.ts';

export interface NodeUsageNeeds {
  readonly tokenTracker?: Pick<TokenTracker, 'record'> | undefined;
  readonly runTraces?: Pick<RunTraceRecorder, 'noteLlmCall'> | undefined;
  readonly activeWorkspaceId?: () => string | undefined;
  readonly log: Pick<Log, 'warn'>;
}

export interface NodeTurnUsage {
  readonly roleId: string;
  readonly sessionId: string;
  /** What the session reports, if anything. */
  readonly usage?: Partial<CompletionStats> | undefined;
  readonly inputText: string;
  readonly replyText: string;
  /** Milliseconds since 1970. */
  readonly turnStartedAt: number;
  readonly model?: string | undefined;
  readonly runId?: string | undefined;
  readonly nodeId?: string | undefined;
  /** The group conversation that watches the run. */
  readonly groupSessionId?: string | undefined;
}

const TOKENS_PER_CHARACTER = 0.6;

/** Once for each turn. Never fails. */
export function recordNodeTurnUsage(needs: NodeUsageNeeds, turn: NodeTurnUsage): void {
  const { roleId, sessionId, runId, nodeId, groupSessionId, inputText } = turn;
  try {
    const timestamp = Date.now();
    const stats = statsOf(turn, timestamp);
    const { durationMs } = stats;
    // Without a group all steps of a run count as one conversation.
    const call = { roleId, sessionId, conversationId: groupSessionId || runId, runId, nodeId, durationMs };
    const workspaceId = needs.activeWorkspaceId?.();
    for (const { cacheReadTokens, ...share } of modelSharesOf(stats, turn.model || 'unknown')) {
      needs.tokenTracker?.record({ timestamp, ...call, workspaceId, ...share, cachedTokens: cacheReadTokens });
      if (runId && nodeId) {
        needs.runTraces?.noteLlmCall(runId, nodeId, { ...share, prompt: inputText, cacheReadTokens });
      }
    }
  } catch (error) {
    needs.log.warn('groupRelay', 'tokenTracker.record 失败', { error: messageOf(error) });
  }
}

/** Estimated by the length of the texts where the session counted nothing. */
function statsOf({ usage = {}, inputText, replyText, turnStartedAt }: NodeTurnUsage, now: number): CompletionStats {
  const { tokensIn = 0, tokensOut = 0, durationMs = now - turnStartedAt } = usage;
  const rest = { toolsUsed: [], ...usage, durationMs };
  if (tokensIn > 0 || tokensOut > 0) return { ...rest, tokensIn, tokensOut };
  const estimate = (text: string) => Math.round(text.length * TOKENS_PER_CHARACTER);
  return { ...rest, tokensIn: estimate(inputText), tokensOut: estimate(replyText) };
}
