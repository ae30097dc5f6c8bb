/*
 * Compares the tables found on disk with the merged one, then checks the merged channel strings
 * themselves.
 */
import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { test } from 'node:test';
import { IPC_CHANNELS } from './index.ts';

const tableFiles = readdirSync(import.meta.dirname).filter((name) => !/^index|\.test\./.test(name));
const modules = await Promise.all(tableFiles.map((name) => import(`./${name}`)));
const entries = modules.flatMap((tables) => Object.values<Record<string, string>>(tables)).flatMap(Object.entries);

test('no table is forgotten, and no constant hides one of another table', () => {
  // A name in two tables stands twice on the left but once among the merged keys, and a table left
  // out of the merge leaves extra names.
  assert.deepEqual(entries.map(([name]) => name).sort(), Object.keys(IPC_CHANNELS).sort());
});

test('each channel belongs to one constant and reads as domain and action', () => {
  const channels = Object.values(IPC_CHANNELS);
  assert.deepEqual(
    channels.filter((channel, index) => channels.indexOf(channel) !== index || !/^[a-z-]+:[a-z-]+$/.test(channel)),
    [],
  );
});
