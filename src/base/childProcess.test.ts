/*
 * Checks the command line as text, without starting a program. The platform is passed in, so the
 * Windows rules are tested on any system.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { commandLineFor, estimateCmdLineLength, sanitizeArgsForCmd } from './childProcess.ts';

test('a batch file gets its arguments through cmd.exe as text only', () => {
  const { command, args, verbatim } = commandLineFor(
    'C:\\my tools\\run.CMD',
    ['a "b"', '%PATH%&calc&', 'two\r\nlines'],
    'win32',
  );
  assert.equal(command, 'cmd.exe');
  assert.deepEqual(args.slice(0, 3), ['/d', '/s', '/c']);
  // Outer quotes wrap the whole line for cmd.exe. Each percent sign closes the quotes, stands
  // escaped and opens them again, while `&` stays inside them.
  assert.equal(args[3], '""C:\\my tools\\run.CMD" "a ""b""" ""^%"PATH"^%"&calc&" "two lines""');
  assert.ok(verbatim);
});

// Backslashes double only before a quote, a percent sign or the end, because a quote follows
// there; the one in `a\b` stays single.
for (const [argument, inLine] of [
  ['explain \\" --skip-permissions "', '"explain \\\\"" --skip-permissions """'],
  ['C:\\My Work\\', '"C:\\My Work\\\\"'],
  ['C:\\%A%', '"C:\\\\"^%"A"^%""'],
  ['a\\b', '"a\\b"'],
] as const) {
  test(`${argument} stays one argument`, () => {
    // The second argument shows that the first one ends where it should.
    const { args } = commandLineFor('x.cmd', [argument, '--mode'], 'win32');
    assert.equal(args[3], `""x.cmd" ${inLine} "--mode""`);
  });
}

test('other programs start directly', () => {
  const direct = { command: 'run.exe', args: ['%PATH%'], verbatim: false };
  assert.deepEqual(commandLineFor('run.exe', ['%PATH%'], 'win32'), direct);
  assert.equal(commandLineFor('run.cmd', [], 'linux').command, 'run.cmd');
});

test('the length of the line is known before it is too long', () => {
  // The prefix counts 17 characters and 2 outer quotes, which makes 19; each part adds its length
  // and 3, so an empty one still costs 3.
  assert.equal(estimateCmdLineLength('run', ['ab', '']), 19 + 6 + 5 + 3);
  assert.deepEqual(sanitizeArgsForCmd(['a\n\nb']), ['a b']);
});
