/*
 * Checks when a machine that becomes leader starts its messaging gateway, and that one losing the
 * lead stops it. `cluster` fakes the other machine, the gateway and the wait between tries, and
 * notes starts, stops and waits in one ordered list, so that a test compares the whole sequence.
 * The other machine's answer is read at each question, which lets a test change `rival.output`
 * midway. The waits take no real time: `next` ends the one under way, so `settled` has to run
 * first, or there is no wait yet to end.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { runGatewayOnLeader } from './leaderGateway.ts';

/** This machine serves the bot "ours"; the other one says this of itself, as long as `rival.output` does. */
function cluster(output: object | undefined) {
  const rival = { output };
  const did: string[] = [];
  const warnings: string[] = [];
  /** Ends the wait that is under way. */
  let goOn: () => void = () => {};
  const hear = runGatewayOnLeader({
    cluster: {
      getSelf: () => ({ nodeId: 'self' }),
      getOnlineNodes: () => ['self', 'other'].map((nodeId) => ({ nodeId, status: 'online' })),
      async dispatchTask() {
        // A rejected task stands for a machine that can't be reached, which counts as no rival.
        if (!rival.output) throw new Error('unreachable');
        return { status: 'success', output: rival.output };
      },
    },
    gateway: {
      start: async () => did.push('start'),
      stop: async () => did.push('stop'),
      getImIdentityLocks: () => ['ours'],
    },
    log: { ...silentLog, warn: (_, message) => void warnings.push(message) },
    wait(ms) {
      did.push(`wait ${ms / 1000}`);
      return new Promise<void>((resolve) => {
        goOn = resolve;
      });
    },
  });
  const lead = (isSelfLeader: boolean) => hear({ currentLeader: null, isSelfLeader });
  /** Everything that can go on without waiting has done so. */
  const settled = () => new Promise((resolve) => setImmediate(resolve));
  const next = async () => {
    goOn();
    await settled();
  };
  return { did, lead, next, rival, settled, warnings };
}

const ours = { gatewayRunning: true, imIdentityLocks: ['theirs', 'ours'] };

for (const [what, output] of [
  ['runs for other bots', { gatewayRunning: true, imIdentityLocks: ['theirs'] }],
  ['runs nowhere else', { gatewayRunning: false }],
  ["can't be asked about elsewhere", undefined],
] as const) {
  test(`a new leader starts the gateway when it ${what}`, async () => {
    const { did, lead } = cluster(output);
    await lead(true);
    assert.deepEqual(did, ['start']);
  });
}

test('a new leader waits until the other machine has stopped, ever longer', async () => {
  const { did, lead, next, rival, settled, warnings } = cluster(ours);
  const done = lead(true);
  await settled();
  for (let tries = 0; tries < 4; tries++) await next();
  rival.output = { gatewayRunning: false };
  await next();
  await done;
  // Tries 0 to 2 find the rival and wait 20 s each, tries 3 and 4 wait 60 s, and try 5 finds it
  // stopped. Tries 0 to 3 each warn but try 4 doesn't, hence four warnings.
  assert.deepEqual(did, ['wait 20', 'wait 20', 'wait 20', 'wait 60', 'wait 60', 'start']);
  assert.equal(warnings.length, 4);
});

test('who leads no more stops the gateway, and what it waited for never starts', async () => {
  // Without `imIdentityLocks` the other machine can't say which bots it serves, so it counts as
  // serving ours.
  const { did, lead, next, rival, settled } = cluster({ gatewayRunning: true });
  const waiting = lead(true);
  await settled();
  await lead(false);
  rival.output = { gatewayRunning: false };
  // The old wait ends only after the lead is lost, so the loop finds a newer change and leaves
  // without a start.
  await next();
  await waiting;
  assert.deepEqual(did, ['wait 20', 'stop']);
});
