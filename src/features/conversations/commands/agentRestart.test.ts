/*
 * Checks how long a restart waits for running replies, whom it cuts off, and what is told
 * afterwards. The restarter works with the real Restarts, which calls it back through the gate,
 * while the service and the clock are played. All steps land in one list, so a test can compare
 * their order as a whole.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { Restarts } from '../../../core/runtime/restarts.ts';
import { AgentServiceRestarter, restartMessage } from './agentRestart.ts';

/** `busyUntil`: when the last reply ends. The service comes back as `status`, or not at all. */
function open({ busyUntil = 0, cutOff = [] as string[], status = 'ready' } = {}) {
  // Time moves only in `sleep`, so a minute of waiting passes at once and ends at an exact number.
  let now = 0;
  const order: unknown[] = [];
  const note = (what: string) => async (id: string) => void order.push(`${what} ${id}`);
  const restarts = new Restarts(async (reason) => {
    order.push(`restart ${reason}`);
    if (status === 'broken') throw new Error('no port');
    return status === 'ready';
  }, silentLog);
  const restarter = new AgentServiceRestarter({
    proc: {
      restart: (reason) => restarts.run(reason),
      getStatus: () => status,
      setRestartGate: (gate) => {
        restarts.gate = gate;
      },
    },
    busyConversations: () => (now < busyUntil ? ['a', 'a', ...cutOff] : []),
    cutOffConversations: () => (now < busyUntil ? cutOff : []),
    interruptTurn: note('interrupt'),
    resumeConversation: note('resume'),
    notifyResumeFailed: note('give up'),
    broadcast: ({ phase }) => order.push(phase),
    log: silentLog,
    now: () => now,
    sleep: async (milliseconds) => {
      now += milliseconds;
    },
  });
  return { order, restarter, restarts, time: () => now };
}

test('a restart waits for running replies, and for nobody when it is forced', async () => {
  const patient = open({ busyUntil: 5000 });
  const drained = { ok: true, drained: true, interrupted: [] };
  // A reason of 33 characters is one too long for the log, so "manual" takes its place.
  assert.deepEqual(await patient.restarter.restart({ reason: 'x'.repeat(33) }), drained);
  assert.deepEqual(patient.order, ['draining', 'restarting', 'restart manual', 'ready']);
  // Twenty looks, 250 ms apart.
  assert.equal(patient.time(), 5000);

  const forced = open({ busyUntil: 5000, cutOff: ['b'] });
  const cut = { ok: true, drained: false, interrupted: ['b'] };
  assert.deepEqual(await forced.restarter.restart({ force: true, reason: 'test' }), cut);
  assert.deepEqual(forced.order, ['draining', 'interrupt b', 'restarting', 'restart test', 'ready', 'resume b']);
  // Force puts the deadline at the present moment, so there isn't a single sleep.
  assert.equal(forced.time(), 0);
});

test('restarts that nobody asked for wait as well, a minute at most', async () => {
  // Nobody goes through `restarter.restart` here, so the usual 60 seconds count: after 240 looks
  // the reply, which needs 90 seconds, is cut off.
  const { order, restarts, time } = open({ busyUntil: 90_000, cutOff: ['b'] });
  await restarts.run('config');
  assert.equal(time(), 60_000);
  assert.equal(order.at(-1), 'resume b');
});

for (const [status, message, end] of [
  ['starting', /没有就绪/, ['failed', 'give up b']],
  ['broken', /重启失败：no port/, ['failed', 'give up b']],
] as const) {
  test(`a service that is "${status}" afterwards is told, and so is each chat that was cut off`, async () => {
    // Time stands at 0 and the reply ends at 1, so b still runs when the forced restart cuts it
    // off.
    const { order, restarter } = open({ busyUntil: 1, cutOff: ['b'], status });
    const result = await restarter.restart({ force: true });
    assert.equal(result.ok, false);
    assert.match(restartMessage(result.message ?? ''), message);
    assert.deepEqual(order.slice(-2), end);
  });
}
