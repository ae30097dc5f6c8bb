/*
 * Feeds made-up command results and outputs to the two jobs of the module. One group decides
 * whether a result that claims success was only a shell's opening, which turns it into a failure
 * with an explanation. The other takes the work folder's path out of the output.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { record } from '../../base/loose.ts';
import { workedTime } from '../../base/testing/workedTime.ts';
import { looksLikeBareShellBanner, normalizeSandboxRunResult, redactWorkDir } from './sandboxResult.ts';

const banner = 'Microsoft Windows [Version 10.0.22631.4317]\r\n(c) Microsoft Corporation.\r\n\r\nC:\\Users\\ann>';
const powerShell =
  'Windows PowerShell\nCopyright (C) Microsoft Corporation.\nhttps://aka.ms/PSWindows\n\nPS C:\\Users\\ann> ';
/**
 * Five lines are one more than the strict check allows, and the first has extra words, so only the
 * wider check recognizes this one.
 */
const german = `Microsoft Windows 11 Pro [Version 10.0.1]\nAlle Rechte vorbehalten.\nEins\nZwei\nC:\\Users\\ann>`;
const done = { ok: true, exitCode: 0, stdout: banner, stderr: '' };

for (const [what, result, surroundings, ran] of [
  ['nothing but the opening of a command window', done, { command: 'dir' }, false],
  ['an exit code as text', { ...done, exitCode: '0' }, { command: 'dir' }, false],
  ['the opening of PowerShell', { ...done, stdout: powerShell }, { command: 'Get-ChildItem' }, false],
  ['a longer opening', { ...done, stdout: german }, { command: 'dir' }, false],
  ['a shell that was asked for', done, { command: 'cmd.exe' }, true],
  ['a shell that had something to run', done, { command: 'cmd /c dir' }, false],
  ['a run that took too long', { ...done, timedOut: true }, { command: 'dir' }, true],
  ['a run that failed anyway', { ...done, exitCode: 1 }, { command: 'dir' }, true],
  ['another system', done, { command: 'ls', platform: 'linux' }, true],
  ['output of its own', { ...done, stdout: `${banner}dir\r\n2 files` }, { command: 'dir' }, true],
] as const) {
  test(`a command ${ran ? 'counts as run' : 'did not run'}: ${what}`, () => {
    const { notExecuted, ok, stderr } = record(normalizeSandboxRunResult(result, surroundings));
    // A command that counts as run keeps its `ok` as it came, even with exit code 1.
    assert.deepEqual([notExecuted, ok], ran ? [undefined, true] : [true, false]);
    assert.equal(/没有真正执行/.test(String(stderr)), !ran);
  });
}

test('output that goes on like an opening for ever keeps nobody waiting', () => {
  const startedAt = workedTime();
  // The first line has 8010 characters and is cut to 400 before a pattern sees it. Uncut, the
  // repeated brackets and numbers would make the pattern try far too many ways to match.
  normalizeSandboxRunResult({ ...done, stdout: `Microsoft ${'[1.1'.repeat(2000)}\nC:\\>` }, { command: 'dir' });
  assert.ok(workedTime() - startedAt < 5000);
});

test('what the command said itself stays behind the explanation', () => {
  const { stderr } = record(normalizeSandboxRunResult({ ...done, stderr: 'a warning' }, { command: 'dir' }));
  assert.match(String(stderr), /\na warning$/);
  assert.equal(looksLikeBareShellBanner(german), false);
});

// The closing slash of a folder is dropped before the search, and a quote ends a path as well as a
// slash does. If the shorter folder went first, `/work/a/b/c` would become `./b/c`. `C:\` shrinks
// to two characters, below the minimum of three, and is left out.
for (const [what, output, folders, isWindows, expected] of [
  ['with all that lies in it', '/work/a/b.txt and "/work/a"', ['/work/a/'], false, './b.txt and "."'],
  ['the longer of two first', '/work/a/b/c', ['/work/a', '/work/a/b'], false, './c'],
  ['not where another name only begins like it', '/work/abc', ['/work/a'], false, '/work/abc'],
  ['however Windows writes it', 'in c:\\WORK\\a\\b', ['C:/Work/a'], true, 'in .\\b'],
  ['never a whole drive', 'C:\\a', ['C:\\'], true, 'C:\\a'],
] as const) {
  test(`the work folder leaves the output: ${what}`, () => {
    assert.equal(redactWorkDir(output, folders, '.', isWindows), expected);
  });
}
