/*
 * Checks how an agent child's variables are put together and which pids its list may protect. The
 * variable tests hand in a made-up machine, so the result doesn't depend on where they run. The
 * list tests write a `processes.json` into a fresh folder and read it back.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { readRegisteredBackgroundPids } from './backgroundPids.ts';
import { readDynamicEnv, withAgentPerfNeutralEnv } from './environment.ts';

const name = 'QUORVANE_SKIP_REMOTE_MODEL_METADATA';

// While the user has set nothing, the default beats even the child's own value. Once the user has
// set one, the child's value goes first.
for (const [what, own, given, result] of [
  ['nobody set it', undefined, undefined, '1'],
  ['only the child was given one', undefined, 'child', '1'],
  ['the user set it', 'user', undefined, 'user'],
  ['both did', 'user', 'child', 'child'],
] as const) {
  test(`a start-up setting where ${what} is "${result}"`, () => {
    const machine = { env: { [name]: own }, platform: 'linux', arch: 'x64' } as const;
    assert.equal(withAgentPerfNeutralEnv({ [name]: given }, machine)[name], result);
  });
}

test('Intel Macs always get the simple embedder', () => {
  const machine = { env: { QUORVANE_LTM_EMBEDDER: 'large' }, platform: 'darwin', arch: 'x64' } as const;
  assert.equal(withAgentPerfNeutralEnv({ QUORVANE_LTM_EMBEDDER: 'large' }, machine).QUORVANE_LTM_EMBEDDER, 'hashing');
});

test('of a provider only texts count, and its failure gives nothing', () => {
  assert.deepEqual(
    readDynamicEnv(() => ({ A: 'a', B: 1, C: { d: 'd' } })),
    { A: 'a' },
  );
  assert.deepEqual(
    readDynamicEnv(() => {
      throw new Error('not signed in');
    }),
    {},
  );
  assert.deepEqual(readDynamicEnv(), {});
});

// A pid must be a safe integer above 1, so of the first list 7 alone stays. The last one is valid
// JSON, 11 bytes plus 5 MiB of blanks: its size alone turns it away.
for (const [what, content, pids] of [
  ['a list with odd entries', '[{"pid":7},{"pid":1},{"pid":-4},{"pid":2.5},{"pid":1e300},{"pid":"8"},null]', [7]],
  ['no list', '{"pid":7}', []],
  ['a cut-off list', '[{"pid":7}', []],
  ['a list that is too large', `[{"pid":7}]${' '.repeat(5 * 1024 * 1024)}`, []],
] as const) {
  test(`${what} protects [${pids}]`, () => {
    const home = mkdtempSync(join(tmpdir(), 'agent-'));
    writeFileSync(join(home, 'processes.json'), content);
    assert.deepEqual(readRegisteredBackgroundPids(home), pids);
  });
}
