// A small question to a model, asked while somebody waits for a reply: which of these candidates fits? The answer comes
// within a budget or not at all, and whoever asked goes on without it. What a turn asks at the same moment is one call:
//
//   const judge = createAppRoutingJudge(needs, { conversationId });                    once a turn
//   const reply = await judgeWithinBudget(judge.judge, prompt, { signal });            for each question; may fail

import { text } from '../../../base/loose.ts';
import { objectInReply } from '../../../core/models/replyJson/extract.ts';

/** What an answer may take of a turn's time. */
export const ROUTING_JUDGE_BUDGET_MS = 1200;
const BATCH_WINDOW_MS = 25;
const BATCH_QUESTIONS = 2;
const SHORTEST_BATCH_MS = 200;
const MIN_JUDGE_CONTENT = 8;

/** The turn was given up, the budget ran out, or the turn's call was on its way already. */
export class RoutingJudgeAborted extends Error {
  override readonly name = 'RoutingJudgeAborted';

  constructor(reason: 'aborted' | 'timeout' | 'busy') {
    super(`routing judge ${reason}`);
  }
}

export interface JudgeOptions {
  readonly signal?: AbortSignal | undefined;
  readonly timeoutMs?: number;
}

/** Gives the reply as the model wrote it, or fails. */
export type Judge = (prompt: string, options?: JudgeOptions) => Promise<string>;

/** Belongs to one turn. */
export interface RoutingJudge {
  readonly judge: Judge;
  /** Ends what it still asks. */
  readonly abort: () => void;
  /** Calls of the model so far. */
  readonly calls: number;
}

export interface JudgeBudget {
  readonly budgetMs?: number;
  readonly signal?: AbortSignal | undefined;
}

/** One question, whatever answers it. Nothing of it runs any more once this has settled. */
export async function judgeWithinBudget(judge: Judge, prompt: string, budget: JudgeBudget = {}): Promise<string> {
  const { signal } = budget;
  if (signal?.aborted) throw new RoutingJudgeAborted('aborted');
  const timeoutMs = Math.max(1, budget.budgetMs ?? ROUTING_JUDGE_BUDGET_MS);
  const call = new AbortController();
  const gaveUp = Promise.withResolvers<never>();
  const giveUp = (reason: 'aborted' | 'timeout') => {
    gaveUp.reject(new RoutingJudgeAborted(reason));
    call.abort();
  };
  const onAbort = () => giveUp('aborted');
  const timer = setTimeout(giveUp, timeoutMs, 'timeout');
  signal?.addEventListener('abort', onAbort, { once: true });
  try {
    return await Promise.race([gaveUp.promise, judge(prompt, { signal: call.signal, timeoutMs })]);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', onAbort);
    call.abort();
  }
}

export interface JudgeCall {
  readonly prompt: string;
  readonly questions: number;
}

export type RunJudgeCall = (call: JudgeCall, limits: { signal: AbortSignal; timeoutMs: number }) => Promise<string>;

export interface RoutingJudgeOptions {
  readonly windowMs?: number;
  /** The turn's. */
  readonly signal?: AbortSignal | undefined;
}

interface Question extends Required<Pick<JudgeOptions, 'timeoutMs'>> {
  readonly prompt: string;
  readonly signal: AbortSignal | undefined;
  readonly answer: PromiseWithResolvers<string>;
}

export function createRoutingJudge(run: RunJudgeCall, options: RoutingJudgeOptions = {}): RoutingJudge {
  const { windowMs = BATCH_WINDOW_MS, signal: turn } = options;
  const ended = new AbortController();
  const queued: Question[] = [];
  let firstAt = 0;
  let timer: NodeJS.Timeout | undefined;
  let isSent = false;
  let calls = 0;

  const isGone = () => ended.signal.aborted || turn?.aborted === true;

  const abort = () => {
    clearTimeout(timer);
    isSent = true;
    ended.abort();
    for (const { answer } of queued) answer.reject(new RoutingJudgeAborted('aborted'));
  };
  turn?.addEventListener('abort', abort, { once: true });

  const send = async () => {
    clearTimeout(timer);
    isSent = true;
    const asked = queued.filter(({ signal }) => !signal?.aborted);
    if (asked.length === 0 || isGone()) return;
    const nobodyWaits = new AbortController();
    const noteGone = () => {
      if (asked.every(({ signal }) => signal?.aborted)) nobodyWaits.abort();
    };
    for (const { signal } of asked) signal?.addEventListener('abort', noteGone, { once: true });
    const signal = AbortSignal.any([ended.signal, nobodyWaits.signal]);
    const longest = Math.max(...asked.map(({ timeoutMs }) => timeoutMs));
    const timeoutMs = Math.max(SHORTEST_BATCH_MS, Math.round(longest - (performance.now() - firstAt)));
    const prompts = asked.map(({ prompt }) => prompt);
    calls++;
    try {
      const prompt = prompts.length === 1 ? (prompts[0] ?? '') : buildCombinedJudgePrompt(prompts);
      const reply = await run({ prompt, questions: prompts.length }, { signal, timeoutMs });
      const answers = prompts.length === 1 ? [reply] : answersIn(reply, prompts.length);
      for (const [at, { answer }] of asked.entries()) {
        const own = answers[at];
        if (own === undefined) answer.reject(new Error('routing judge: no answer for this question'));
        else answer.resolve(own);
      }
    } catch (error) {
      for (const { answer } of asked) answer.reject(error);
    } finally {
      for (const question of asked) question.signal?.removeEventListener('abort', noteGone);
    }
  };

  return {
    judge: (prompt, { signal, timeoutMs = ROUTING_JUDGE_BUDGET_MS } = {}) => {
      if (isGone() || signal?.aborted) return Promise.reject(new RoutingJudgeAborted('aborted'));
      if (isSent) return Promise.reject(new RoutingJudgeAborted('busy'));
      const answer = Promise.withResolvers<string>();
      signal?.addEventListener('abort', () => answer.reject(new RoutingJudgeAborted('aborted')), { once: true });
      queued.push({ prompt, timeoutMs, signal, answer });
      if (queued.length === 1) {
        firstAt = performance.now();
        timer = setTimeout(send, windowMs);
      }
      if (queued.length === BATCH_QUESTIONS) void send();
      return answer.promise;
    },
    abort,
    get calls() {
      return calls;
    },
  };
}

export function buildCombinedJudgePrompt(prompts: readonly string[]): string {
  const names = prompts.map((_, at) => `q${at + 1}`);
  const members = names.map((name) => `"${name}": <JSON object answering question ${name}>`).join(', ');
  return [
    `You will answer ${prompts.length} independent routing questions. Answer each one on its own, following only its own rules and candidate list.`,
    `Reply ONLY with one JSON object: {${members}}`,
    ...prompts.flatMap((prompt, at) => ['', `### ${names[at]}`, prompt]),
  ].join('\n');
}

/** Each as its own question would have been answered. */
function answersIn(reply: string, questions: number): readonly (string | undefined)[] {
  const answers = objectInReply(reply) ?? {};
  return Array.from({ length: questions }, (_, at) => {
    const answer = answers[`q${at + 1}`];
    return answer === undefined || answer === null ? undefined : text(answer) || JSON.stringify(answer);
  });
}

const chitChat = new RegExp(
  `^(?:${[
    ...[
      '你好',
      '您好',
      '嗨',
      '哈喽',
      '早安',
      '晚安',
      '谢谢',
      '感谢',
      '好的',
      '好哒',
      '收到',
      '明白',
      '继续',
      '行',
      '可以',
    ],
    ...['嗯', '哦', '哈哈', '在吗', '你是谁', 'hi', 'hello', 'hey', 'thanks', 'thank you', 'ok', 'okay', 'yes', 'no'],
    ...['sure', 'continue'],
  ].join('|')})[!！。.?？~～\\s]*$`,
  'i',
);
/** Whoever prescribes the reply, or forbids tools, wants nothing looked up. */
const prescribesReply = new RegExp(
  [
    '只[需要]?(?:回复|回答|回|答|说|输出|返回)',
    '仅需?(?:回复|回答|输出|返回)',
    '不要(?:调用|使用)(?:任何)?工具',
    '\\b(?:reply|respond|answer)\\s+(?:with\\s+)?(?:only|just)\\b',
    '\\b(?:only|just)\\s+(?:reply|respond|answer|say|output|return)\\b',
  ].join('|'),
  'i',
);

/** Whether a request is worth a model's time. */
export function isJudgeWorthyQuery(query: string): boolean {
  const request = query.trim();
  const content = request.match(/[\p{L}\p{N}]/gu)?.length ?? 0;
  return content >= MIN_JUDGE_CONTENT && !chitChat.test(request) && !prescribesReply.test(request);
}
