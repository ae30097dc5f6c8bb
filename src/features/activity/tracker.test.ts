/*
 * Drives a whole AgentActivityTracker through the channels that windows listen to and checks the
 * picture that comes out. Each test opens its own tracker on a clock that it moves by hand, feeds
 * it events, and reads either the current sessions or the list of statuses that onChange got.
 * Reading the sessions works at once, while onChange comes only after a burst, so just the tests
 * about what was told have to wait. The last part checks the names on their own, without a
 * tracker.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as afterBurst } from 'node:timers/promises';
import { IPC_CHANNELS } from '../../bridge/channels/index.ts';
import type { ActivityStatus } from '../../bridge/requests/activity.ts';
import { withFewBubbles } from './bubbles.ts';
import { sanitizeSessionName } from './names.ts';
import { AgentActivityTracker, type TrackerNeeds } from './tracker.ts';

/**
 * The clock stands still until pass moves it, so events in a row share one time. Real timers don't
 * follow it; what has run out disappears because getStatus prunes by this clock. Needs given by a
 * test come last and replace the defaults.
 */
function openTracker(needs: Partial<TrackerNeeds> = {}) {
  let now = 1_000_000;
  const told: ActivityStatus[] = [];
  const tracker = new AgentActivityTracker({ onChange: (status) => told.push(status), now: () => now, ...needs });
  return {
    tracker,
    told,
    pass: (ms: number) => {
      now += ms;
    },
    hear: (channel: keyof typeof IPC_CHANNELS, payload: object) => tracker.handleEvent(IPC_CHANNELS[channel], payload),
    // The event carries the clock's time as its own; a test can override it through more.
    turn: (kind: string, more: object = {}) =>
      tracker.handleEvent(IPC_CHANNELS.CONVERSATION_RUNTIME_EVENT, { conversationId: 'c1', kind, at: now, ...more }),
    phases: () => tracker.getStatus().sessions.map(({ key, phase }) => `${key} ${phase}`),
  };
}

test('a stopped turn is never shown as done, not even for a moment', async () => {
  const { hear, turn, told, phases } = openTracker();
  turn('turn-started', { turnId: 't1' });
  hear('CONVERSATION_STREAM_TOKEN', { conversationId: 'c1', speakerName: 'Mia', delta: 'a' });
  // The tracker queued its setImmediate during the events, before this one, so its onChange has
  // run by the time the wait is over.
  await afterBurst();
  // Both events fall into one burst. Whatever the end of typing alone would show is replaced
  // before onChange runs, which is why told goes straight from working to idle.
  hear('CONVERSATION_TYPING', { conversationId: 'c1', typing: false });
  turn('turn-finished', { turnId: 't1', interrupted: true });
  await afterBurst();
  assert.deepEqual(phases(), []);
  assert.deepEqual(
    told.map(({ phase }) => phase),
    ['working', 'idle'],
  );
});

test('reasoning between pieces of a reply is no change, a pause to think is', () => {
  const { hear, turn, pass, phases } = openTracker();
  const reply = { conversationId: 'c1', delta: 'a' };
  turn('turn-started', { turnId: 't1' });
  assert.deepEqual(phases(), ['conv:c1 thinking']);
  hear('CONVERSATION_STREAM_TOKEN', reply);
  // 200 ms after the piece of text lies within the 1500 ms of THINKING_HYSTERESIS_MS. The
  // reasoning at 5200 ms lies beyond, as reasoning in between doesn't restart that span.
  pass(200);
  turn('reasoning');
  assert.deepEqual(phases(), ['conv:c1 working']);
  pass(5000);
  turn('reasoning');
  assert.deepEqual(phases(), ['conv:c1 thinking']);
});

test('late work revives nothing, a new turn does; what is done disappears', () => {
  const { hear, turn, pass, phases } = openTracker();
  turn('turn-started', { turnId: 't1' });
  turn('turn-finished', { turnId: 't1' });
  assert.deepEqual(phases(), ['conv:c1 done']);
  pass(100);
  // Tool calls 100 ms after the end fall within the 1500 ms in which the guard takes work for
  // late.
  hear('CONVERSATION_TOOL_CALLS', { conversationId: 'c1', toolCalls: [] });
  assert.deepEqual(phases(), ['conv:c1 done']);
  turn('turn-started', { turnId: 't2' });
  // The end of t1 comes again while t2 is open, and must not close t2.
  turn('turn-finished', { turnId: 't1' });
  assert.deepEqual(phases(), ['conv:c1 thinking']);
  turn('turn-finished', { turnId: 't2', failure: { kind: 'network' } });
  assert.deepEqual(phases(), ['conv:c1 error']);
  // Ten minutes are far more than the one minute for which an error is shown.
  pass(600_000);
  assert.deepEqual(phases(), []);
});

test('a message that can’t be sent is no success, but changes nothing about a turn that goes on', () => {
  const { hear, turn, phases } = openTracker();
  const warn = () => hear('CONVERSATION_WARNING', { conversationId: 'c1', code: 'SEND_FAILED' });
  turn('turn-started', { turnId: 't1' });
  warn();
  assert.deepEqual(phases(), ['conv:c1 thinking']);
  // The same warning now meets a chat with no open turn, so it turns done into error.
  turn('turn-finished', { turnId: 't1' });
  warn();
  assert.deepEqual(phases(), ['conv:c1 error']);
});

test('approvals hold up the chat that asked, those of nobody stand together by name', () => {
  const { hear, turn, phases, tracker } = openTracker({ approvalHeadline: ({ toolName }) => `do ${toolName}` });
  turn('turn-started', { turnId: 't1' });
  hear('APPROVAL_REQUESTED', { id: 'a1', conversationId: 'c1', toolName: 'terminal' });
  hear('APPROVAL_REQUESTED', { id: 'a2', toolName: 'mail', connector: { name: 'Mail' } });
  // Same connector as a2, so it joins that entry, which keeps the key of the first: one session
  // with two waits.
  hear('APPROVAL_REQUESTED', { id: 'a3', toolName: 'mail', connector: { name: 'Mail' } });
  hear('APPROVAL_REQUESTED', { id: 'a4', toolName: 'pay' });
  assert.deepEqual(phases(), ['conv:c1 waiting', 'approval:a2 waiting', 'approval:a4 waiting']);
  const { waitingCount, sessions } = tracker.getStatus();
  // Four is 1 for the chat, 2 for Mail and 1 for pay: waits are counted, not sessions. The chat
  // has no name because no lookup was given.
  assert.deepEqual([waitingCount, sessions.map(({ name }) => name)], [4, [undefined, 'Mail', 'do pay']]);
  hear('APPROVAL_SETTLED', { id: 'a1', approved: true });
  // Mail still waits for a3, under the key of a2. The chat falls back to the thinking that it had
  // before it was held up.
  hear('APPROVAL_SETTLED', { id: 'a2', approved: true });
  assert.deepEqual(phases(), ['conv:c1 thinking', 'approval:a2 waiting', 'approval:a4 waiting']);
  // Without an id it settles all approvals that are left.
  hear('APPROVAL_SETTLED', {});
  assert.deepEqual(phases(), ['conv:c1 thinking']);
});

test('a run waits for people at a step, and is over when it says so', () => {
  const { hear, pass, phases } = openTracker();
  const run = (kind: string, more = {}) =>
    hear('WORKSPACE_TASK_RUN_EVENT', { kind, runId: 'r1', taskId: 'k1', taskName: 'Report', ...more });
  // Neither a foreign event on the shared channel nor unknown progress may open a run.
  hear('APP_EVENT', { type: 'session.token', sessionId: 'c1' });
  run('progress-nobody-knows');
  assert.deepEqual(phases(), []);
  run('run-started');
  run('human-confirm-requested', { nodeId: 'n1' });
  assert.deepEqual(phases(), ['run:r1 waiting']);
  run('human-confirm-resolved', { nodeId: 'n1' });
  run('run-completed');
  assert.deepEqual(phases(), ['run:r1 done']);
  // 2000 ms is past the guard's 1500 but within the 5000 of LATE_NEWS_MS, so it is the list of
  // ended runs that refuses the utterance. Done is shown for 8 seconds and is still there.
  pass(2000);
  run('utterance');
  assert.deepEqual(phases(), ['run:r1 done']);
  run('run-started');
  run('run-cancelled');
  assert.deepEqual(phases(), []);
});

test('names are looked up once and follow a renamed chat; an account switch forgets everything', async () => {
  const asked: string[] = [];
  const conversationTitle = async (id: string) => {
    asked.push(id);
    return 'Quarterly\nreport';
  };
  const { hear, turn, tracker, told } = openTracker({ lookup: { conversationTitle } });
  turn('turn-started');
  // A second event for the same chat must not ask for the title again.
  turn('tool-output');
  await afterBurst();
  await afterBurst();
  const name = () => tracker.getStatus().sessions[0]?.name;
  assert.deepEqual([asked, name()], [['c1'], 'Quarterly report']);
  hear('CONVERSATION_UPDATED', { id: 'c1', title: 'Numbers' });
  assert.equal(name(), 'Numbers');
  // Tells at once, without waiting for the burst, so told can be read on the next line.
  tracker.reset();
  assert.deepEqual([told.at(-1)?.phase, tracker.getSessionRef('conv:c1')], ['idle', undefined]);
});

test('few bubbles show what needs people first, in the order in which it began', () => {
  const { hear, pass, tracker } = openTracker();
  for (const conversationId of ['c1', 'c2', 'c3', 'c4', 'c5', 'c6']) {
    hear('CONVERSATION_RUNTIME_EVENT', { conversationId, kind: 'turn-started' });
    pass(10);
  }
  hear('APPROVAL_REQUESTED', { id: 'a1', conversationId: 'c2' });
  const keys = withFewBubbles(tracker.getStatus()).sessions.map(({ key }) => key);
  // Four places: c2 waits for a person and gets one though it is older, the newest three take the
  // rest, and c1 and c3 drop out. The order is that of their beginning, not of urgency.
  assert.deepEqual(keys, ['conv:c2', 'conv:c4', 'conv:c5', 'conv:c6']);
});

// Fifty characters become 39 and the ellipsis, 40 in all. The 'wechat:' name counts as an id for
// its many digits after a word, while a date after ordinary words stays.
for (const [given, shown] of [
  ['Monthly report', 'Monthly report'],
  ['发票 2026-03', '发票 2026-03'],
  ['123e4567-e89b-12d3-a456-426614174000', ''],
  ['session_0a1b2c3d4e5f', ''],
  ['dsh:anything', ''],
  ['wechat:user20261230', ''],
  ['\u0000 ', ''],
  ['好'.repeat(50), `${'好'.repeat(39)}…`],
] as const) {
  test(`"${given.slice(0, 20)}" is shown as "${shown.slice(0, 20)}"`, () => {
    assert.equal(sanitizeSessionName(given), shown);
  });
}
