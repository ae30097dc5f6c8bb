import assert from 'node:assert/strict';
import { afterEach, mock, test } from 'node:test';
import { QuorvaneAgentSession } from './childSession.ts';
import { fakeAgent } from './testing/fakeAgent.ts';

afterEach(() => mock.timers.reset());

const turn_id = 't1';
const started = { type: 'turnStarted', turn_id, turn_kind: 'user' };
const said = { type: 'token', turn_id, text: 'Well' };
const finished = { type: 'complete', turn_id, completed: true, final_message: 'Well done' };
const answers = {
  finish: [started, said, finished],
  report: [started, { type: 'error', turn_id, code: 'broken', message: 'x' }],
  'lack files': [started, { type: 'error', turn_id, code: 'files_damaged', message: 'x' }],
  'restore history': [started, { type: 'error', turn_id, code: 'history_restore_required', message: 'x' }],
  vanish: [started, said, 0],
  crash: [started, 3],
  hang: [started, said],
  'be moderated': [started, { type: 'complianceEvent', kind: 'moderation_blocked', reason: 'x' }, said, finished],
  next: [
    { ...started, turn_id: 't2' },
    { type: 'complete', turn_id: 't2', completed: true, final_message: 'Next' },
  ],
};
const obedient = { ...answers, cancel: [{ ...finished, completed: false, exit_reason: 'interrupted' }] };

/** What is done to the session once the agent has spoken. */
type Blow = (session: QuorvaneAgentSession) => unknown;
const stop: Blow = (session) => session.cancel();
const pass =
  (milliseconds: number): Blow =>
  () =>
    mock.timers.tick(milliseconds);

for (const [what, message, script, ending, state, blow] of [
  ['finishes', 'finish', answers, 'complete finished', 'idle'],
  ['fails', 'report', answers, 'error broken', 'error'],
  ['lacks files of the agent', 'lack files', answers, 'error files_damaged', 'error'],
  ['needs its history', 'restore history', answers, 'history_restore_required', 'idle'],
  ['loses its process', 'vanish', answers, 'error PROCESS_EXIT', 'error'],
  ['crashes', 'crash', answers, 'error PROCESS_EXIT', 'error'],
  ['is blocked, whatever comes after', 'be moderated', answers, 'error moderation_blocked', 'error'],
  ['is stopped', 'hang', obedient, 'TURN_STOPPED', 'idle', stop],
  [
    'is stopped in vain',
    'hang',
    answers,
    'TURN_STOPPED',
    'idle',
    (it: QuorvaneAgentSession) => [stop(it), pass(5000)(it)],
  ],
  ['falls silent', 'hang', answers, 'error TURN_NO_FRAMES', 'error', pass(181_000)],
  ['is closed', 'hang', answers, 'SESSION_CLOSED', 'closed', (it: QuorvaneAgentSession) => it.close()],
] as const) {
  test(`a turn that ${what} ends once: ${ending}`, async () => {
    if (blow) mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
    const session = new QuorvaneAgentSession({}, fakeAgent({ capabilities: ['turn_ids'], answers: script }));
    const events: string[] = [];
    session.on('complete', () => events.push('complete'));
    session.on('error', ({ code }) => events.push('error', code));
    session.on('warning', ({ message: frame }) => {
      if (blow && frame.includes(`"message":"${message}"`)) setImmediate(() => blow(session));
    });

    const result = await session.sendMessage(message).then(
      () => 'finished',
      (error) => error.code,
    );
    assert.equal([...new Set([...events, result])].join(' '), ending);
    assert.equal(session.getState(), state);
    assert.equal(session.hasActiveTurn(), false);
    mock.timers.reset();
    if (state === 'closed') {
      await session.closeAndWait();
      return;
    }
    events.length = 0;
    let reply = '';
    session.on('complete', ({ finalMessage }) => {
      reply = finalMessage;
    });
    await session.sendMessage('next');
    assert.deepEqual([reply, events], ['Next', ['complete']]);
    await session.closeAndWait();
    assert.equal(session.isProcessAlive(), false);
  });
}

test('a turn that the agent started by itself and forgot ends, too', async () => {
  mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  const goal = { type: 'turnStarted', turn_id: 'g', turn_kind: 'goal_continue' };
  const program = fakeAgent({ capabilities: ['turn_ids'], answers: { finish: [...answers.finish, goal] } });
  const session = new QuorvaneAgentSession({}, program);
  const end = new Promise((resolve) =>
    session.on('complete', ({ autonomous, outcome }) => autonomous && resolve(outcome?.completed)),
  );
  session.on('turnStarted', () => setImmediate(pass(181_000), session));
  await session.sendMessage('finish');
  assert.equal(await end, false);
  assert.equal(session.hasActiveTurn(), false);
  mock.timers.reset();
  await session.closeAndWait();
});
