/*
 * Importing the module already replaces the launchers of this process, so the later tests call
 * guarded ones through their plain named imports.
 */
import assert from 'node:assert/strict';
import { exec, execFile, execFileSync } from 'node:child_process';
import { test } from 'node:test';
import { promisify } from 'node:util';
import { isHarmless, withHiddenConsole } from './processGuards.ts';

const done = () => {};
const hidden = { windowsHide: true };

// Options are added where the launcher expects them: after the arguments, before a callback. An
// undefined placeholder gives way to them, and an explicit false stays.
for (const [what, args, expected] of [
  ['a command alone', ['a'], ['a', hidden]],
  ['options', ['a', ['b'], { cwd: '/' }], ['a', ['b'], { cwd: '/', windowsHide: true }]],
  ['a decision to show it', ['a', { windowsHide: false }, done], ['a', { windowsHide: false }, done]],
  ['only a callback', ['a', done], ['a', hidden, done]],
  ['options left out', ['a', ['b'], undefined, done], ['a', ['b'], hidden, done]],
] as const) {
  test(`the console window stays hidden with ${what}`, () => assert.deepEqual(withHiddenConsole(args), expected));
}

// exec and execFile carry their own promisified form. Had the guard dropped it, promisify would
// resolve to the bare output text, and stdout would be undefined.
test('guarded launchers work like their originals', async () => {
  assert.equal(execFileSync('echo', ['a'], undefined).toString(), 'a\n');
  assert.equal((await promisify(exec)('echo b')).stdout, 'b\n');
  assert.equal((await promisify(execFile)('echo', ['c'])).stdout, 'c\n');
});

for (const [error, harmless] of [
  [{ code: 'ECONNRESET', message: '' }, true],
  [{ message: 'Object has been destroyed' }, true],
  [{ message: 'x is not a function' }, false],
] as const) {
  test(`an uncaught "${error.message || 'ECONNRESET'}" ${harmless ? 'is no' : 'is a'} crash`, () => {
    assert.equal(isHarmless(Object.assign(new Error(error.message), error)), harmless);
  });
}
