/*
 * Holds the reading of shell commands to tables of examples: how a command splits into pipelines,
 * which commands are found inside others, and how words are cut for POSIX shells and for Windows.
 * Further cases go just past each limit and expect the marker that names it. The last group fills
 * commands with repeated awkward pieces and sends them through the whole assessment of a tool
 * call, to bound the time that it takes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { workedTime } from '../../../base/testing/workedTime.ts';
import { assessToolCall } from '../call/assess.ts';
import { analyzeCommand } from './analyze.ts';
import { MAX_DEPTH, MAX_SEGMENTS, MAX_SUBJECT_LENGTH } from './tables.ts';
import { tokenize } from './tokens.ts';

/**
 * Fragments are rough guesses at what might run, so they are left out to compare only the commands
 * that were really read.
 */
const partsOf = (command: string) =>
  analyzeCommand(command)
    .segments.filter(({ source }) => source !== 'fragment')
    .map(({ source, text }) => `${source}: ${text}`);

for (const [command, pipelines] of [
  ['a && b || c; d & e', ['a', 'b', 'c', 'd', 'e']],
  ['cat x | grep y |& tee z', ['cat x | grep y | tee z']],
  ['ls 2>&1 >| out', ['ls 2>&1 >| out']],
  ['{ rm a; }', ['rm a']],
  ['ls | %{ rm $_ }', ['ls | % | rm $_']],
  ['cp a{b,c} {d,e}', ['cp a{b,c} {d,e}']],
  ['  ', []],
] as const) {
  test(`the pipelines of "${command}"`, () => assert.deepEqual(analyzeCommand(command).pipelines, pipelines));
}

// Only commands found directly in the top text get a new source: the "ls" within "bash -c" within
// "<( )" stays "inner". A repeated command is listed once.
for (const [command, parts] of [
  ['echo "$(ls a)" `ls b`', ['top: echo "$(ls a)" `ls b`', 'inner: ls a', 'inner: ls b']],
  ['bash -c "ls; pwd"', ['top: bash -c "ls; pwd"', 'unwrapped: ls', 'unwrapped: pwd']],
  ['cat <(bash -c ls)', ['top: cat <(bash -c ls)', 'inner: bash -c ls', 'inner: ls']],
  ['ls; ls', ['top: ls']],
] as const) {
  test(`finds every command within "${command}" once`, () => assert.deepEqual(partsOf(command), parts));
}

// The third entry is given only where Windows cuts the words differently; otherwise the second
// serves for both.
for (const [text, words, onWindows = words] of [
  [`r''m -rf "a b" ''`, ['rm', '-rf', 'a b', '']],
  [`$'r\\x6d' x`, ['rm', 'x'], ['$r\\x6d', 'x']],
  [`rm\${IFS}-rf$IFS/`, ['rm', '-rf', '/']],
  ['C:\\bin\\x.exe "C:\\a b\\"', ['C:binx.exe', 'C:\\a b"'], ['C:\\bin\\x.exe', 'C:\\a b"']],
  ['git >x 2>&1 push', ['git', 'push']],
  ['A=$(ls "a b") npm test', ['A=$(ls "a b")', 'npm', 'test'], ['A=$(ls', 'a b)', 'npm', 'test']],
] as const) {
  test(`the words of ${text}`, () => {
    assert.deepEqual(tokenize(text), words);
    assert.deepEqual(tokenize(text, false), onWindows);
  });
}

// Each command is one past its limit, and the whole list of markers is compared, so a second
// marker would fail too. The many parts carry numbers because equal ones would be counted once.
for (const [what, command, marker] of [
  ['too long', 'x'.repeat(MAX_SUBJECT_LENGTH + 1), 'too-long'],
  ['nested too deep', `${'echo $('.repeat(MAX_DEPTH + 1)}ls${')'.repeat(MAX_DEPTH + 1)}`, 'too-deep'],
  ['of too many parts', Array.from({ length: MAX_SEGMENTS + 1 }, (_, at) => `ls ${at}`).join(';'), 'too-complex'],
] as const) {
  test(`says so when a command is ${what}`, () => assert.deepEqual(analyzeCommand(command).opaque, [marker]));
}

/**
 * Mostly openings that are never closed, and variables that double or refer to each other, where
 * repeated rescanning or expansion could grow out of hand.
 */
const pieces = [
  '$(',
  '${',
  '${ ',
  'npx ',
  'ssh a ',
  'find -exec ',
  'sh -c "',
  '<<E ',
  'sqlite3 <<E\n',
  '{a,',
  'curl | ',
  'A=$A$A;',
  'A=$B;B=$A;find $A$B;',
  'f() ',
  'x=(',
  '"$x" ',
];
for (const piece of [...pieces, '\\\n', '%x%\\\n', '|x=>.', '>']) {
  test(`a command full of ${JSON.stringify(piece)} doesn't keep the application busy`, () => {
    const before = workedTime();
    // repeat() drops the fraction, so the command comes close to the length limit without passing
    // it; beyond it, the text would be turned away as too long before being read. With a limit of
    // 100, a piece of 3 characters would be repeated 33 times.
    assessToolCall('terminal', { command: piece.repeat(MAX_SUBJECT_LENGTH / piece.length) });
    assert.ok(workedTime() - before < 2000);
  });
}
