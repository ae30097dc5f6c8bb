/*
 * Puts the repair handlers and the engine's start listener in front of a stub ladder that repairs
 * nothing and records the triggers it gets. What is checked is how a report is cut, classified and
 * passed on, or turned away. The start listener and the played fault are module state that
 * outlives a test, so the tests that set them also take them back.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { openRegistry } from '../../bridge/testing/askAsPage.ts';
import { devFault } from '../engines/launch/faults.ts';
import { reportStartFailure } from '../engines/launch/startHooks.ts';
import { followEngineStarts, registerEngineRepairHandlers } from './commands.ts';
import type { EngineRepairLadder, EngineRepairTrigger } from './ladder.ts';

const idle = { episode: 0, phase: 'idle', diagnostics: '', downloadUrl: '' } as const;

function open(isPackagedApp = false) {
  const reported: EngineRepairTrigger[] = [];
  // Holds just the methods these tests reach; a test of ENGINE_REPAIR_CANCEL would need `cancel`
  // here as well.
  const ladder = {
    current: () => idle,
    run: async (trigger: EngineRepairTrigger) => {
      reported.push(trigger);
      return idle;
    },
    clear: () => {},
  } as unknown as EngineRepairLadder;
  const { ask, registry } = openRegistry();
  const opened: string[] = [];
  const openAddress = async (address: string) => opened.push(address) > 0;
  const needs = { ladder, isPackagedApp, restart: async () => {}, openAddress, log: silentLog };
  registerEngineRepairHandlers(registry, needs);
  return { ask, follow: () => followEngineStarts(needs), opened, reported };
}

test('windows report what they met; another error is none of the engine’s', async () => {
  const { ask, reported } = open();
  assert.deepEqual(await ask('ENGINE_REPAIR_RUN', { raw: 'invalid key' }), { handled: false, state: idle });
  // The telling words stand in front, so they survive the cut to 8000 characters and the report is
  // still recognised.
  const raw = `spawn /opt/quorvane ENOENT ${'x'.repeat(10_000)}`;
  // `force` counts only when it is exactly true: 'yes' becomes false, and the key is then left out
  // of the trigger.
  await ask('ENGINE_REPAIR_RUN', { raw, source: 'c'.repeat(100), force: 'yes' as never });
  const [{ failure, force, raw: kept, source } = {} as EngineRepairTrigger] = reported;
  assert.deepEqual(
    [failure.cause, force, kept.length, source],
    ['missing_files', undefined, 8000, `ui:${'c'.repeat(60)}`],
  );
});

test('the engine reports its own failed starts, and knows best that the system refused', () => {
  const { follow, reported } = open();
  const end = follow();
  // The block kind alone makes this a failure with cause 'blocked'; without a system code the
  // report gets 'UNKNOWN'.
  reportStartFailure({ stage: 'spawn', message: 'odd', blockKind: 'antivirus', guidance: 'Trust us' });
  end();
  reportStartFailure({ stage: 'spawn', message: 'spawn quorvane ENOENT' });
  const failure = { cause: 'blocked', sysCode: 'UNKNOWN', blockKind: 'antivirus', guidance: 'Trust us', detail: 'odd' };
  assert.deepEqual(reported, [{ raw: 'odd', failure, source: 'engine:spawn' }]);
});

test('faults are played in development only, and no page is opened that nobody vouches for', async () => {
  const { ask, opened } = open();
  const play = (mode: string) => ask('ENGINE_REPAIR_DEV_FAULT', { mode });
  assert.deepEqual([await play('engine-disk-full'), devFault()], [true, 'engine-disk-full']);
  // An unknown mode is refused, while the empty one is accepted and ends the fault.
  assert.deepEqual([await play('fire'), await play(''), devFault()], [false, true, undefined]);
  assert.equal(await open(true).ask('ENGINE_REPAIR_DEV_FAULT', { mode: 'engine-disk-full' }), false);
  assert.deepEqual([await ask('ENGINE_REPAIR_OPEN_DOWNLOAD'), opened], [false, []]);
});
