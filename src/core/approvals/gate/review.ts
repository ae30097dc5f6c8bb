// Lets a model look at an approval request while the person does. Whatever goes wrong leaves the request to the person.

import { setTimeout as wait } from 'node:timers/promises';
import { isRecord, list } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { alternatives, type ExecPolicyRule } from '../rules/rule.ts';
import type { CheckedAsk } from './ask.ts';
import type { DecisionLog } from './grants.ts';
import type { Preparation } from './prepare.ts';
import type { ReviewVerdict } from './request.ts';
import {
  buildReviewPrompt,
  parseReviewVerdict,
  type ReviewContext,
  type ReviewRequest,
  reviewedSubject,
} from './reviewPrompt.ts';

/** Answers a prompt with the model's reply. */
export type Reviewer = (prompt: string, options: { readonly timeoutMs: number }) => Promise<string>;

export interface ReviewNeeds {
  readonly isAutoReviewEnabled: () => boolean;
  readonly reviewer: Reviewer;
  /** What is known about the conversation. */
  readonly reviewContext?: (ask: CheckedAsk) => ReviewContext | undefined | Promise<ReviewContext | undefined>;
  readonly getRules: (cwd?: string) => readonly ExecPolicyRule[] | Promise<readonly ExecPolicyRule[]>;
  /**
   * Asked only when the preparation has a session key, which is the conversation's id or else the
   * session's.
   */
  readonly decisionLog: (sessionKey: string) => DecisionLog;
  readonly reviewTimeoutMs?: number;
  readonly reviewContextTimeoutMs?: number;
}

const REVIEW_TIMEOUT_MS = 60_000;
/**
 * This wait comes before the model's, not within it: by default up to 3 seconds for the context,
 * then up to 60 for the reply.
 */
const CONTEXT_TIMEOUT_MS = 3000;

/** The gate's `review`: nothing while the user hasn't switched it on. */
export const modelReview =
  (needs: ReviewNeeds) =>
  (ask: CheckedAsk, preparation: Preparation): Promise<ReviewVerdict | undefined> | undefined =>
    needs.isAutoReviewEnabled() ? startAutoReview(ask, preparation, needs) : undefined;

async function startAutoReview(
  ask: CheckedAsk,
  preparation: Preparation,
  needs: ReviewNeeds,
): Promise<ReviewVerdict | undefined> {
  // The subject is the same text whose length reviewModeOf measures, so a model that may decide
  // has been given all of it. Keep both on reviewedSubject.
  const request: ReviewRequest = {
    toolName: ask.toolName,
    subject: reviewedSubject(ask),
    reason: ask.reason,
    highRisk: preparation.alwaysConfirmReasons.map((reason) => t(reason)),
    context: await gatherReviewContext(ask, preparation, needs),
  };
  return runAutoReview(request, needs.reviewer, needs.reviewTimeoutMs);
}

export async function runAutoReview(
  request: ReviewRequest,
  reviewer: Reviewer,
  timeoutMs = REVIEW_TIMEOUT_MS,
): Promise<ReviewVerdict | undefined> {
  // The reviewer is told the limit so that it can stop by itself, but inTime stops waiting either
  // way. The prompt is built inside the callback, so an error there also ends as no reply.
  const reply = inTime(() => reviewer(buildReviewPrompt(request), { timeoutMs }), timeoutMs);
  return parseReviewVerdict(await reply);
}

async function gatherReviewContext(
  ask: CheckedAsk,
  { cwd, sessionKey }: Preparation,
  { getRules, decisionLog, reviewContext, reviewContextTimeoutMs = CONTEXT_TIMEOUT_MS }: ReviewNeeds,
): Promise<ReviewContext> {
  const base: ReviewContext = {
    ...(cwd !== undefined && { cwd }),
    ...(sessionKey !== undefined && { priorDecisions: decisionLog(sessionKey) }),
    trustedTools: await trustedFromRules(() => getRules(cwd)),
  };
  // The async wrapper lets a missing, a synchronous and a throwing reviewContext all pass through
  // inTime. The cwd handed over is the preparation's, which may come from the arguments when the
  // ask has none.
  const found = await inTime(async () => reviewContext?.({ ...ask, cwd }), reviewContextTimeoutMs);
  if (!isRecord(found)) return base;
  // What was found replaces the cwd and prior decisions of the base, but trusted tools are joined,
  // so those from the rules aren't lost.
  return { ...base, ...found, trustedTools: [...(base.trustedTools ?? []), ...(list(found.trustedTools) as string[])] };
}

/** What rules allow, as people would write it. */
async function trustedFromRules(getRules: () => ReturnType<ReviewNeeds['getRules']>): Promise<readonly string[]> {
  try {
    const allowing = (await getRules()).filter(({ decision }) => decision === 'allow');
    // Alternatives within one element are joined by a bar: ['npm', ['test', 'ci']] becomes "npm
    // test|ci".
    return allowing.map(({ pattern }) => pattern.map((element) => alternatives(element).join('|')).join(' '));
  } catch {
    // Rules that can't be loaded only shorten the prompt; the review still takes place.
    return [];
  }
}

/** Nothing when it fails or takes too long. */
async function inTime<Answer>(ask: () => Promise<Answer>, timeoutMs: number): Promise<Answer | undefined> {
  const timer = new AbortController();
  // Aborting makes the wait reject, and the catch turns that into undefined, so no rejection is
  // left unhandled even if ask throws before the race begins. With ref false the timer doesn't
  // keep the process alive.
  const timeUp = wait(timeoutMs, undefined, { signal: timer.signal, ref: false }).catch(() => undefined);
  try {
    // Calling ask inside the try also covers an error thrown before it returns a promise. The
    // loser isn't cancelled; a late answer is simply ignored.
    return await Promise.race([ask(), timeUp]);
  } catch {
    return undefined;
  } finally {
    // Without this the timer would run on for its full time after a quick answer.
    timer.abort();
  }
}
