/*
 * Runs decideTurnSilence over a table of silences and compares each decision, flattened to a few
 * words, with the expected text. A row names only the fields in which it differs from a calm
 * running turn.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { decideTurnSilence, type Silence } from './silence.ts';

const calm: Silence = {
  phase: 'running',
  elapsedMs: 0,
  idleMs: 0,
  toolsInFlight: 0,
  waitingNetwork: false,
  networkWaitMs: 0,
};
/**
 * The cap matters as much as the flag: the row that waits without a cap never times out for the
 * network.
 */
const offline = { waitingNetwork: true, networkWaitCapMs: 120_000 };

// 299 500 of 300 000 ms leave 500, raised to the shortest wait of 1000. NaN counts as 0, so the
// full 300 000 remain. 200 500 ms are reported as 201 seconds, rounded.
for (const [what, silence, decision] of [
  ['nearly done setting itself up', { phase: 'init', elapsedMs: 299_500 }, 'init 1000'],
  ['setting itself up for too long', { phase: 'init', elapsedMs: 300_000 }, 'timeout init 300'],
  ['silent while setting itself up', { phase: 'init', idleMs: 400_000, elapsedMs: 100_000 }, 'init 200000'],
  ['setting itself up for an unknown time', { phase: 'init', elapsedMs: Number.NaN }, 'init 300000'],
  ['active', { idleMs: 60_000 }, 'active 120000'],
  ['active, the network wait nearly used up', { ...offline, idleMs: 60_000, networkWaitMs: 115_000 }, 'active 5000'],
  ['active, the network wait all but over', { ...offline, networkWaitMs: 119_700 }, 'active 1000'],
  ['without network too long', { ...offline, networkWaitMs: 120_000, toolsInFlight: 1 }, 'timeout network 120'],
  ['silent during a tool', { idleMs: 200_000, toolsInFlight: 1 }, 'tool 180000'],
  ['silent without network and limit', { idleMs: 200_000, waitingNetwork: true }, 'network 180000'],
  ['silent', { idleMs: 200_500 }, 'timeout idle 201'],
  ['allowed no silence at all', { idleCapMs: 0 }, 'timeout idle 0'],
] as const) {
  test(`an agent ${what}: ${decision}`, () => {
    const result = decideTurnSilence({ ...calm, ...silence });
    const words =
      result.action === 'wait' ? [result.why, result.recheckInMs] : ['timeout', result.kind, result.seconds];
    assert.equal(words.join(' '), decision);
  });
}
