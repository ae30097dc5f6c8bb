/*
 * Checks when the end of a background command is reported to its chat, using a short polling
 * interval and no real processes. `open` starts watching a chat with two commands; a test ends one
 * by deleting it from `running` and finds the reports in `said`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { until } from '../../../../../tests/until.ts';
import { silentLog } from '../../../../base/log/log.ts';
import { openDesk } from '../testing/desk.ts';
import type { RunningProcess } from './agentProcesses.ts';
import { BackgroundReports } from './backgroundReports.ts';

const POLL_MS = 5;
/**
 * Time for about ten looks, enough for an unwanted report to turn up.
 */
const LOOKS_MS = 10 * POLL_MS;

async function open() {
  const desk = await openDesk();
  const running = new Map([
    ['a', 'make'],
    ['b', 'npm test'],
  ]);
  // While this is false the list is undefined, which must not be taken for every command having
  // ended.
  let isReadable = true;
  const said: string[] = [];
  const reports = new BackgroundReports(
    {
      ...desk,
      agentProcesses: {
        runningForSession: (): readonly RunningProcess[] | undefined =>
          isReadable ? [...running].map(([id, command]) => ({ id, command })) : undefined,
      },
      steering: { hasQueuedSteers: () => false },
      send: async (_conversationId, content) => void said.push(content),
      log: silentLog,
    },
    POLL_MS,
  );
  await reports.watchAfterTurn(desk.id, 0);
  const setReadable = (readable: boolean) => {
    isReadable = readable;
  };
  return { desk, reports, running, said, setReadable };
}

test('each command that has ended is reported once, as soon as nobody speaks', async () => {
  const { desk, reports, running, said, setReadable } = await open();
  const release = desk.turns.claim(desk.id);
  running.delete('a');
  await wait(LOOKS_MS);
  assert.deepEqual(said, []);
  // Set before the turn is released, or the report on `make` could go out at once.
  setReadable(false);
  release?.();
  await wait(LOOKS_MS);
  assert.deepEqual(said, []);
  setReadable(true);
  await until(() => said.length > 0);
  // Later looks still find `make` gone and must not report it again.
  await wait(LOOKS_MS);
  assert.equal(said.length, 1);
  assert.match(said[0] ?? '', /`make`/);

  await reports.watchAfterTurn(desk.id, 0);
  running.delete('b');
  await until(() => said.length > 1);
  assert.match(said[1] ?? '', /`npm test`/);
});

test('nothing is reported that a person has ended, or in a chat that is gone', async () => {
  const { desk, reports, running, said } = await open();
  // Settled before it disappears, so that no look can see it gone and still unsettled.
  reports.settle('a');
  running.delete('a');
  await wait(LOOKS_MS);
  await desk.conversations.setStatus(desk.id, 'archived');
  running.clear();
  await wait(LOOKS_MS);
  assert.deepEqual(said, []);
});
