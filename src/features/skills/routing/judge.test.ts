import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createRoutingJudge, isJudgeWorthyQuery, type JudgeCall, judgeWithinBudget } from './judge.ts';

/**
 * Neither resolves nor rejects, so only the budget can end the wait.
 */
const never = () => new Promise<never>(() => {});

test('a judge that never answers is given up, and its call is cut off', async () => {
  let call: AbortSignal | undefined;
  const run = (_: JudgeCall, { signal }: { signal: AbortSignal }) => {
    call = signal;
    return never();
  };
  const { judge } = createRoutingJudge(run, { windowMs: 0 });
  await assert.rejects(judgeWithinBudget(judge, 'Which?', { budgetMs: 200 }), { message: 'routing judge timeout' });
  // The only asker has gone, so the abort must reach the signal that `run` was given.
  assert.equal(call?.aborted, true);
});

test('two questions of a turn are one call, and a third comes too late', async () => {
  const calls: JudgeCall[] = [];
  const routing = createRoutingJudge(async (call, { timeoutMs }) => {
    calls.push(call);
    // Timers take nothing else.
    assert.ok(Number.isInteger(timeoutMs) && timeoutMs <= 1200);
    // The words before the object must not disturb the reading, and the missing q2 must fail the
    // second question alone.
    return 'Sure: {"q1":{"pick":"a"}}';
  });
  const answers = await Promise.allSettled(['First?', 'Second?'].map((prompt) => routing.judge(prompt)));
  assert.deepEqual(
    answers.map((answer) => (answer.status === 'fulfilled' ? answer.value : answer.reason.message)),
    ['{"pick":"a"}', 'routing judge: no answer for this question'],
  );
  assert.equal(calls[0]?.questions, 2);
  assert.match(calls[0]?.prompt ?? '', /### q1\nFirst\?\n\n### q2\nSecond\?/);
  // The batch has been sent, so a late question is refused instead of causing a second call.
  await assert.rejects(routing.judge('Third?'), { message: 'routing judge busy' });
  assert.equal(routing.calls, 1);
});

test('when one of two gives up, the other still gets its answer; when the turn ends, nobody does', async () => {
  const [impatient, turn] = [new AbortController(), new AbortController()];
  const reply = Promise.withResolvers<string>();
  let call: AbortSignal | undefined;
  const run = (_: JudgeCall, { signal }: { signal: AbortSignal }) => {
    call = signal;
    return reply.promise;
  };
  const first = createRoutingJudge(run);
  const answers = Promise.allSettled([first.judge('1', { signal: impatient.signal }), first.judge('2')]);
  impatient.abort();
  // The second question filled the batch, so `run` was called before this abort. One asker still
  // waits, and the shared call must live on.
  assert.equal(call?.aborted, false);
  reply.resolve('{"q1":{},"q2":{"ok":1}}');
  assert.deepEqual(
    (await answers).map(({ status }) => status),
    ['rejected', 'fulfilled'],
  );

  // A single question waits for the window to pass; the turn ends before that, so `run` is never
  // reached and `calls` stays 0.
  const second = createRoutingJudge(run, { signal: turn.signal });
  const asked = second.judge('1');
  turn.abort();
  await assert.rejects(asked, { message: 'routing judge aborted' });
  assert.equal(second.calls, 0);
});

// "thank you." has exactly the 8 letters required, so only the small-talk pattern turns it down,
// while "写首诗" fails by its 3.
for (const [query, isWorthy] of [
  ['谢谢！', false],
  ['thank you.', false],
  ['写首诗', false],
  ['只回复数字：这份合同有几页', false],
  ['不要使用任何工具，解释什么是复利', false],
  ['Reply with only one word: what is this about', false],
  ['帮我审一下这份采购合同的风险', true],
  ['Write the weekly report from these notes', true],
] as const) {
  test(`"${query}" is ${isWorthy ? '' : 'not '}worth a question to a model`, () => {
    assert.equal(isJudgeWorthyQuery(query), isWorthy);
  });
}
