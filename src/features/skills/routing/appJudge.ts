// The judge of the application: the model for small questions, asked through the runtime service. What it takes is counted
// for the conversation.

import { messageOf } from '../../../base/errors/messageOf.ts';
import { type LlmNeeds, llmOnce } from '../../../core/models/calls/llmOnce.ts';
import { type CompletionUsage, usageForRecord } from '../../../core/models/calls/usage.ts';
import { defaultModelRef } from '../../../core/models/settings/modelSettings.ts';
import { createRoutingJudge, type JudgeCall, type RoutingJudge } from './judge.ts';

/**
 * The limit grows with the batch: two questions in one call may take 2 × 256 = 512 tokens.
 */
const REPLY_TOKENS_PER_QUESTION = 256;
const LOGGED_ERROR_LENGTH = 120;
const SOURCE = 'routing-judge';

export interface JudgedTurn {
  readonly conversationId?: string;
  /** The turn's. */
  readonly signal?: AbortSignal;
}

/**
 * `createRoutingJudge` gathers a turn's questions and calls `run` at most once, so usage is
 * counted for the call and not for each question. A new turn needs a new judge.
 */
export function createAppRoutingJudge(needs: LlmNeeds, { conversationId, signal }: JudgedTurn): RoutingJudge {
  const run = async ({ prompt, questions }: JudgeCall, limits: { signal: AbortSignal; timeoutMs: number }) => {
    const startedAt = Date.now();
    let usage: CompletionUsage | undefined;
    try {
      const reply = await llmOnce(needs, {
        purpose: SOURCE,
        via: 'agent-api',
        plainCompletion: true,
        jsonObject: true,
        temperature: 0,
        maxTokens: REPLY_TOKENS_PER_QUESTION * questions,
        tier: 'economy',
        systemPrompt: `[task:${SOURCE}]`,
        prompt,
        ...limits,
        // Usage comes by this callback and not with the reply. It stays undefined if none is
        // reported, and the record is then made from prompt and reply.
        onUsage: (reported) => {
          usage = reported;
        },
      });
      // Measured once, so that the log and the usage record tell the same duration.
      const ms = Date.now() - startedAt;
      const took = { conversationId, prompt, reply, usage, ms };
      needs.log.info(SOURCE, 'done', { questions, ms, ...recordRoutingJudgeUsage(needs, took) });
      return reply;
    } catch (error) {
      const message = messageOf(error).slice(0, LOGGED_ERROR_LENGTH);
      const ms = Date.now() - startedAt;
      // `aborted` tells a call that was given up from one that failed by itself.
      needs.log.info(SOURCE, 'dropped', { questions, ms, aborted: limits.signal.aborted, error: message });
      // Thrown on so that the waiting questions are rejected; whoever asked then goes on without
      // an answer.
      throw error;
    }
  };
  return createRoutingJudge(run, { signal });
}

export interface JudgeUse {
  readonly conversationId: string | undefined;
  readonly prompt: string;
  readonly reply: string;
  /** As the provider reported it. */
  readonly usage: CompletionUsage | undefined;
  readonly ms: number;
}

/** Tells what was counted. */
export function recordRoutingJudgeUsage(needs: LlmNeeds, { conversationId, prompt, reply, usage, ms }: JudgeUse) {
  // `source` is kept apart because the other members are spread into the record as token counts;
  // it only goes back to the caller, as `usage`.
  const { source, ...tokens } = usageForRecord(usage, prompt, reply);
  const economyModel = needs.tierModel?.('economy');
  // Without a tracker nothing is stored, yet the counts are still returned for the log. The
  // session is "routing-judge-" and the conversation's id, or "routing-judge-turn" without one. An
  // empty model name counts as none, so the next candidate is taken.
  needs.tokenTracker?.record({
    timestamp: Date.now(),
    roleId: 'routing_judge',
    sessionId: `${SOURCE}-${conversationId ?? 'turn'}`,
    ...(conversationId && { conversationId }),
    model: economyModel || usage?.model || defaultModelRef(needs.appConfig).model || 'unknown',
    ...tokens,
    durationMs: ms,
  });
  return { ...tokens, usage: source, model: economyModel ?? 'default' };
}
