/*
 * Runs tool calls against a list of places where agents may only read, and checks which pattern
 * each call goes against, if any. The large table sends each call through assessToolCall first, so
 * it covers both what the assessment finds in the arguments and how readOnlyPatternFor reads it.
 * The two tests at the end write the subjects by hand, so that a script or a link target alone
 * decides the result. Relative names start from /work throughout.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assessToolCall } from '../call/assess.ts';
import { readOnlyPatternFor } from './readOnlyPaths.ts';

/**
 * A pattern that begins with a slash holds from the root only, which is why /other/srv/acme/books
 * is free. The relative ones count at any depth, but only for whole folder names:
 * /work/.old/contracts matches, subcontracts doesn't.
 */
const patterns = ['contracts/**', '/srv/*/books', '.git', '合同', '/work/books'];

// The third element is the pattern expected, and undefined means that the call may go ahead.
// Commands that only read a place must stay free even when they write elsewhere, as with grep
// price contracts/a.md > found.txt. Shell spellings must not hide a place: touch {a,contracts}/b
// becomes a/b and contracts/b, and the second resolves to /work/contracts/b. No expansion is made
// for con*, which is instead compared as a glob with the name contracts.
for (const [toolName, input, pattern] of [
  ['write_file', { path: 'contracts/2026/a.md' }, 'contracts/**'],
  ['write_file', { path: '/work/.old/contracts/.draft/a' }, 'contracts/**'],
  ['write_file', { path: 'subcontracts/a.md' }, undefined],
  ['read_file', { path: 'contracts/a.md' }, undefined],
  ['edit_file', { path: '/srv/acme/books/1.csv' }, '/srv/*/books'],
  ['edit_file', { path: '/other/srv/acme/books/1.csv' }, undefined],
  ['write_file', { path: '合同/一.md' }, '合同'],
  ['terminal', { command: 'grep -r price contracts | head 2>/dev/null' }, undefined],
  ['terminal', { command: 'cat a.md > contracts/a.md' }, 'contracts/**'],
  ['terminal', { command: 'cd contracts && rm a.md' }, 'contracts/**'],
  ['terminal', { command: 'bash -c "rm contracts/a.md"' }, 'contracts/**'],
  ['terminal', { command: 'npm test' }, undefined],
  ['mcp__files__read_text_file', { path: 'contracts/a.md' }, undefined],
  ...[
    ...['cp contracts/a.md notes/', 'grep price contracts/a.md > found.txt', 'sort books/a.csv', 'rg price contracts'],
    ...['find contracts -name "*.md"', 'git log contracts', 'cd contracts && ls', 'npx eslint "src/**/*.ts"'],
    `python3 -c "print(open('contracts/a.md').read())"`,
  ].map((command) => ['terminal', { command }, undefined] as const),
  ...[
    ...[
      'cp draft.md contracts/',
      'cp -t contracts draft.md',
      'mv contracts old',
      'touch con*/a.md',
      'touch {a,contracts}/b',
    ],
    ...['touch "con"tracts/a.md', 'place=contracts; touch $place/a.md', 'find contracts -exec touch {} +'],
    ...['perl -pi -e s/a/b/ contracts/a.md', 'echo x > con\\tracts/a.md', 'touch "$(pwd)"/contracts/a.md'],
    ...['ls contracts/* | xargs touch', 'find contracts -delete', 'git checkout contracts', 'tee contracts/a.md'],
    `python3 -c "open('contracts/a.md', 'w').write('x')"`,
    "python3 <<'END'\nopen('contracts/a.md', 'w')\nEND",
  ].map((command) => ['terminal', { command }, 'contracts/**'] as const),
  ...['cd /work && touch books/a', 'cd notes; touch ../books/a', 'touch $PWD/books/a', 'make -C books'].map(
    (command) => ['terminal', { command }, '/work/books'] as const,
  ),
] as const) {
  test(`${toolName} ${JSON.stringify(input)} goes against ${pattern}`, () => {
    const { subjects } = assessToolCall(toolName, input);
    const call = { toolName, subjects, targets: [], folders: ['/work'] };
    // The value of onMatch has no part in this answer. It is prepare that reads it, to choose
    // between refusing the call and asking a person.
    assert.equal(readOnlyPatternFor(call, { patterns, onMatch: 'ask' }), pattern);
  });
}

test('a script changes what it names', () => {
  const subjects = [{ category: 'command', text: 'sh a.sh' }] as const;
  // Nothing in sh a.sh names a protected place, so the match can only come from the script's text,
  // which is searched like a command.
  const call = { toolName: 'terminal', subjects, scripts: ['touch contracts/a.md'], targets: [], folders: ['/work'] };
  assert.equal(readOnlyPatternFor(call, { patterns, onMatch: 'ask' }), 'contracts/**');
});

test('a link leads nowhere else', () => {
  const call = {
    toolName: 'write_file',
    subjects: [{ category: 'path', text: 'notes.md' }],
    folders: ['/work'],
  } as const;
  const policy = { patterns, onMatch: 'deny' } as const;
  assert.equal(readOnlyPatternFor({ ...call, targets: [] }, policy), undefined);
  // The path as written is still /work/notes.md, which fits no pattern. Only the file behind the
  // link does.
  assert.equal(readOnlyPatternFor({ ...call, targets: ['/work/contracts/a.md'] }, policy), 'contracts/**');
});
