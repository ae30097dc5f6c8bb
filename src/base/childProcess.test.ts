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
  assert.equal(args[3], '""C:\\my tools\\run.CMD" "a ""b""" ""^%"PATH"^%"&calc&" "two lines""');
  assert.ok(verbatim);
});

test('other programs start directly', () => {
  const direct = { command: 'run.exe', args: ['%PATH%'], verbatim: false };
  assert.deepEqual(commandLineFor('run.exe', ['%PATH%'], 'win32'), direct);
  assert.equal(commandLineFor('run.cmd', [], 'linux').command, 'run.cmd');
});

test('the length of the line is known before it is too long', () => {
  assert.equal(estimateCmdLineLength('run', ['ab', '']), 19 + 6 + 5 + 3);
  assert.deepEqual(sanitizeArgsForCmd(['a\n\nb']), ['a b']);
});
