/*
 * Checks what happens to a card that nobody answers: which default it gets, how the note of its
 * release words the time, how long the wait may be, and how timers begin anew. The first two are
 * tables of cases, each turned into a test of its own. The timer test runs on a mocked clock, so
 * nothing really waits.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import type { WorkflowNode } from '../document/definition.ts';
import { humanConfirmUnattended, UnattendedTimers, unattendedNote, unattendedReleaseMsIn } from './unattended.ts';

const confirm = (config: WorkflowNode['config'] = {}): WorkflowNode => ({
  ...{ id: 'ok', name: 'Check', type: 'human_confirm', next: [] },
  config,
});

for (const [what, card, expected] of [
  ['a question of the employee: it assumes something', { source: 'agent_request', node: confirm() }, [true, undefined]],
  [
    'a card about money: the cheap answer',
    { rejectLabel: '跳过' },
    [false, undefined, '按「跳过」（不多花费）', '跳过'],
  ],
  ['a step with a time-out: its own', { node: confirm({ timeoutSec: 300 }) }, undefined],
  ['a payment: it waits', { node: confirm(), question: '确认付款？' }, [false, true, '高风险，需人工确认']],
  [
    'what the step says to publish: it waits',
    { node: confirm({ goal: 'Publish it' }) },
    [false, true, '高风险，需人工确认'],
  ],
  ['any other confirmation: it waits', { node: confirm(), question: 'Is the design fine?' }, [false, true, '待你处理']],
] as const) {
  test(`nobody answers ${what}`, () => {
    const spec = humanConfirmUnattended(card);
    // Only as many fields are compared as the case lists: [true, undefined] checks `approved` and
    // `manual` and leaves the texts alone. Without a spec both sides are undefined.
    const { approved, manual, label, action } = spec ?? {};
    assert.deepEqual(spec && [approved, manual, label, action].slice(0, expected?.length), expected);
  });
}

// The edges of rounding: 400 ms would round to 0 and is raised to 1 second, and 2.5 minutes become
// 3.
for (const [ms, said] of [
  [400, '1 秒'],
  [45_000, '45 秒'],
  [90_000, '2 分钟'],
  [150_000, '3 分钟'],
] as const) {
  test(`a note says ${said} for ${ms} ms`, () => assert.match(unattendedNote('x', ms), new RegExp(`^${said}内`)));
}

test('a default never comes after the agent has given up', () => {
  const { unattendedReleaseMs: chosen, ...others } = { unattendedReleaseMs: 900_000 };
  assert.equal(unattendedReleaseMsIn({ workflow: others }), 300_000);
  // 600 seconds of agent wait halve to 300,000 ms, which is less than the 900,000 chosen.
  assert.equal(unattendedReleaseMsIn({ workflow: { unattendedReleaseMs: chosen } }, 600), 300_000);
});

test('a card that is shown again has its whole time again', () => {
  // Date is mocked too, since `arm` adds the interval to it: 60 + 100 = 160.
  mock.timers.enable({ apis: ['setTimeout', 'Date'] });
  const fired: string[] = [];
  const timers = new UnattendedTimers(
    (key) => fired.push(`${key} ${timers.has(key)}`),
    () => 100,
  );
  timers.arm('run:answered');
  timers.arm('run:open');
  mock.timers.tick(60);
  assert.equal(timers.arm('run:open'), 160);
  timers.clear('run:answered');
  mock.timers.tick(60);
  // At 120 the first timer of "run:open" would have fired at 100, had arming it again not cleared
  // it.
  assert.deepEqual(fired, []);
  mock.timers.tick(40);
  assert.deepEqual(fired, ['run:open false']);
  mock.timers.reset();
});
