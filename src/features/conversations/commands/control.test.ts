/*
 * Drives the control handlers through a registry, asking on their channels as a page would and
 * checking the codes and side effects. A helper builds fake task runs whose card and interject
 * mode each test chooses, next to a real session registry, and collects the words that reach a
 * run. The tests cover words sent to a run, a retry, pausing and resuming a chat's sessions, and
 * targets that are refused. Each call of the helper starts with empty state, so no test sees
 * another's sessions or words.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { openRegistry } from '../../../bridge/testing/askAsPage.ts';
import { SessionRegistry } from '../../../core/engines/sessionRegistry.ts';
import type { TasksAtWork } from '../tasksAtWork.ts';
import { registerControlHandlers } from './control.ts';

const run = { kind: 'run', runId: 'r' } as const;

/** `card`: what the run's card makes of words. */
function controls({
  card = { ok: false },
  mode = 'steer',
}: {
  card?: ReturnType<TasksAtWork['respondHumanConfirmWithReply']>;
  mode?: string;
} = {}) {
  // Words that got as far as interject, in order. An empty list proves that the handler stopped
  // earlier.
  const told: string[] = [];
  const tasks: TasksAtWork = {
    cancel: async () => ({ ok: true }),
    cancelRunOfTask: async () => undefined,
    // Follows the same card option as the reply below, so { ok: true } both blocks a retry and
    // swallows an interjection.
    getPendingHumanConfirmKey: () => (card.ok ? 'r:card' : undefined),
    respondHumanConfirmWithReply: () => card,
    // push returns the new length, so ok is true here. A trailing '!' records that a rerun was
    // asked for.
    interject: async ({ message, rerun }) => ({ ok: told.push(`${message}${rerun ? '!' : ''}`) > 0, mode }),
    hearInChat: async () => false,
    withRealData: async (lines) => lines,
  };
  const sessionRegistry = new SessionRegistry(silentLog);
  const { registry, ask } = openRegistry();
  registerControlHandlers(registry, {
    ...{ sessionRegistry, tasksAtWork: () => tasks, authState: { authenticated: true } as never },
    orchestrator: { stop: async () => ({ stoppedTurn: false, stoppedWorkflowRun: null }) },
  });
  return { ask, told, sessionRegistry };
}

// Each row holds the name, the options, the expected code and the words passed on. A code of
// undefined stands for success.
for (const [what, options, code, passedOn] of [
  ['reach those at work', {}, undefined, ['Shorter']],
  ['answer the one card that waits', { card: { ok: true } }, undefined, []],
  ['answer none of several cards', { card: { ok: false, ambiguous: true } }, 'UNSUPPORTED', []],
  ['are a remark when the card wants a clear answer', { card: { ok: false, undecided: true } }, undefined, ['Shorter']],
] as const) {
  test(`words to a run ${what}`, async () => {
    const { ask, told } = controls(options);
    // The blanks around the word check that the handler trims: 'Shorter' is what must arrive.
    const answer = await ask('CONTROL_INTERJECT', { target: run, message: ' Shorter ' });
    assert.deepEqual([answer.ok, answer.code], [code === undefined, code]);
    assert.deepEqual(told, passedOn);
  });
}

test('a step is done again unless its run waits for a person', async () => {
  const free = controls({ mode: 'rerun' });
  assert.equal((await free.ask('CONTROL_RETRY', run)).ok, true);
  // The retry handler's own fixed sentence, with the mark for rerun.
  assert.deepEqual(free.told, ['请重做当前这一步!']);
  const waiting = controls({ card: { ok: true } });
  assert.equal((await waiting.ask('CONTROL_RETRY', run)).code, 'NOT_RUNNING');
  assert.deepEqual(waiting.told, []);
});

test('all sessions of a chat are paused and go on', async () => {
  const { ask, sessionRegistry } = controls();
  const chat = { kind: 'conversation', conversationId: 'c' } as const;
  // With no session in the registry nothing can be paused, which is an answer of its own and not a
  // success.
  assert.equal((await ask('CONTROL_PAUSE', chat)).code, 'NOT_RUNNING');
  for (const id of ['one', 'two']) {
    sessionRegistry.create({ id, roleId: 'x', engineId: 'e', source: 'chat', conversationId: 'c' } as never);
  }
  assert.equal((await ask('CONTROL_PAUSE', chat)).ok, true);
  // Both must be paused: a handler that stopped after the first success would leave the second one
  // running.
  assert.deepEqual(
    sessionRegistry.list({ conversationId: 'c' }).map(({ state }) => state),
    ['paused', 'paused'],
  );
  assert.equal((await ask('CONTROL_RESUME', chat)).ok, true);
});

// The first row has a known kind but no runId, so it fails on the id. The other two name a kind
// that the channel does not serve.
for (const [channel, target, code] of [
  ['CONTROL_CANCEL', { kind: 'run' }, 'INVALID_REQUEST'],
  ['CONTROL_PAUSE', run, 'UNSUPPORTED'],
  ['CONTROL_RETRY', { kind: 'conversation', conversationId: 'c' }, 'UNSUPPORTED'],
] as const) {
  test(`${channel} of ${JSON.stringify(target)} is refused`, async () => {
    assert.equal((await controls().ask(channel, target)).code, code);
  });
}
