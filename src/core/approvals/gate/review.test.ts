/*
 * Follows a model's review from its raw reply to its effect on an approval. The first tests check
 * how a reply is parsed and how the context is rendered. The rest send requests through a real
 * ApprovalGate with a made-up reviewer, by way of one helper that reports whether the gate settled
 * the request or turned to the person.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ApprovalAsk } from './ask.ts';
import { ApprovalGate } from './gate.ts';
import { modelReview, type ReviewNeeds } from './review.ts';
import { parseReviewVerdict, renderReviewContext } from './reviewPrompt.ts';

/**
 * The capital letter and the spaces are deliberate: the parsed verdict must still equal 'allow'.
 */
const safe = '{"verdict":" Allow ","rationale":" safe "}';

// Whatever leaves doubt yields no verdict, such as two objects that disagree or a blank rationale.
// The last reply is a valid verdict followed by spaces, so its length alone rules it out.
for (const [what, reply, verdict] of [
  ['prose around it', `Well: ${safe} and "quotes`, 'allow'],
  ['braces within its words', '{"verdict":"deny","rationale":"a } b { c"}', 'deny'],
  ['two that agree', `${safe}${safe}`, 'allow'],
  ['two that differ', `${safe}{"verdict":"deny","rationale":"x"}`, undefined],
  ['no reason', '{"verdict":"allow","rationale":" "}', undefined],
  ['a list', `[${'1,'.repeat(9)}1]`, undefined],
  ['a reply beyond all measure', safe.padEnd(50_001), undefined],
] as const) {
  test(`a verdict with ${what} is ${verdict ?? 'none'}`, () =>
    assert.equal(parseReviewVerdict(reply)?.verdict, verdict));
}

test('what is known about a conversation stands in one line each, the newest last', () => {
  assert.deepEqual(renderReviewContext({ trustedTools: [' '], recentUserMessages: [] }), []);
  const said = ['one', 'two', 'three', `four\n${'x'.repeat(900)}`];
  const lines = renderReviewContext({ recentUserMessages: said, delegatedFrom: { recentUserMessages: [] } });
  // Of four messages the three newest remain, so "two" becomes number 1. The last line has 605
  // characters: five for its number and indent, 600 for the shortened message. The empty delegated
  // list is shown as a line of its own instead of vanishing.
  assert.deepEqual([lines.length, lines[2], lines[4], lines.at(-1)?.length], [7, '  （没有）', '  1. two', 605]);
});

/**
 * No cwd is given, so craft mode's exemption for edits inside the working folder can't settle this
 * request before the review does.
 */
const ask: ApprovalAsk = { toolName: 'terminal', subject: 'make x', level: 'normal', reason: '', conversationId: 'c' };

async function reviewed(request: Partial<ApprovalAsk>, reply: string, needs: Partial<ReviewNeeds> = {}) {
  const gate = new ApprovalGate();
  const prompts: string[] = [];
  const review = modelReview({
    isAutoReviewEnabled: () => true,
    getRules: () => [{ id: 'a', pattern: ['npm', ['test', 'ci']], decision: 'allow' }],
    decisionLog: () => ({ allow: [], deny: [] }),
    reviewer: async (prompt) => {
      prompts.push(prompt);
      return reply;
    },
    ...needs,
  });
  // A request left to the person keeps its promise pending, so awaiting the answer alone would
  // hang. The broadcast serves as the second signal.
  const told = Promise.withResolvers<unknown>();
  gate.configureApprovalGate({
    conversationMode: () => 'craft',
    review,
    broadcast: (_, payload) => {
      const { reviewing, approved } = payload as { reviewing?: boolean; approved?: boolean };
      // While reviewing is true the model is still at work, and a payload with approved reports a
      // decision. Any other payload means that the person is now being asked.
      if (reviewing !== true && approved === undefined) told.resolve('asks');
    },
  });
  const answer = gate.requestApproval({ ...ask, ...request });
  return { outcome: await Promise.race([answer, told.promise]), prompt: prompts[0], gate };
}

test("a model's yes settles what it saw in full, and nothing that a person must confirm", async () => {
  const { outcome, prompt = '' } = await reviewed({}, safe, { reviewContext: () => ({ permissionMode: 'craft' }) });
  assert.equal(outcome, true);
  assert.match(prompt, /"subject": "make x"[\s\S]*当前权限档：craft[\s\S]*npm test\|ci/);
  // The same yes is only advice here. The first is dangerous, the second comes from a source that
  // requires a person, the third asks for advice only, and the last two are too long to be shown
  // to the model in full, one by its subject and one by its diff.
  for (const request of [
    { subject: 'rm -rf docs' },
    { source: 'site-ask' } as const,
    { autoReview: 'advisory' } as const,
    { subject: `echo ${'x'.repeat(8000)}` },
    { fileChanges: [{ path: 'a.txt', diff: '+'.repeat(8000) }] },
  ]) {
    const { outcome: advised, gate } = await reviewed(request, safe);
    assert.deepEqual([advised, gate.listPendingApprovals()[0]?.review?.verdict], ['asks', 'allow']);
  }
});

test('a no, a failure and a slow answer leave the request to the person', async () => {
  // A model's no doesn't refuse the call. It stays on the pending request as advice.
  const deny = await reviewed({}, '{"verdict":"deny","rationale":"no"}');
  assert.deepEqual([deny.outcome, deny.gate.listPendingApprovals()[0]?.review?.rationale], ['asks', 'no']);
  const broken = await reviewed({}, '', { reviewer: () => Promise.reject(new Error('offline')) });
  assert.equal(broken.outcome, 'asks');
  const slow = await reviewed({}, '', { reviewer: () => new Promise(() => {}), reviewTimeoutMs: 20 });
  assert.deepEqual([slow.outcome, slow.gate.listPendingApprovals()[0]?.review], ['asks', undefined]);
  // A context that never arrives costs only its own 20 ms. The review goes on without it, and its
  // yes still counts.
  const late = { reviewContext: () => new Promise<undefined>(() => {}), reviewContextTimeoutMs: 20 };
  assert.equal((await reviewed({}, safe, late)).outcome, true);
  assert.equal((await reviewed({}, safe, { isAutoReviewEnabled: () => false })).outcome, 'asks');
});
