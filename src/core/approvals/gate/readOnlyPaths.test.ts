import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assessToolCall } from '../call/assess.ts';
import { readOnlyPatternFor } from './readOnlyPaths.ts';

const patterns = ['contracts/**', '/srv/*/books', '.git', '合同'];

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
] as const) {
  test(`${toolName} ${JSON.stringify(input)} goes against ${pattern}`, () => {
    const { subjects } = assessToolCall(toolName, input);
    const call = { toolName, subjects, targets: [], folder: '/work' };
    assert.equal(readOnlyPatternFor(call, { patterns, onMatch: 'ask' }), pattern);
  });
}

test('a link leads nowhere else', () => {
  const call = { toolName: 'write_file', subjects: [{ category: 'path', text: 'notes.md' }], folder: '/work' } as const;
  const policy = { patterns, onMatch: 'deny' } as const;
  assert.equal(readOnlyPatternFor({ ...call, targets: [] }, policy), undefined);
  assert.equal(readOnlyPatternFor({ ...call, targets: ['/work/contracts/a.md'] }, policy), 'contracts/**');
});
