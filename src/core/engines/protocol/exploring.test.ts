/*
 * Checks which shell commands and tools count as only looking around, where a single doubtful part
 * is enough for a no.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isExploreToolCall } from './exploring.ts';

// Quotes don't hide "-delete", the empty part after a last pipe names no program, and a quoted
// path with a blank is split there, leaving "my" as the program.
for (const [command, explores] of [
  ['ls -la src | grep test', true],
  ['Get-ChildItem docs', true],
  ['"C:\\Windows\\System32\\where.exe" node', true],
  ['find . -name "*.ts"', true],
  ['find . -name "*.ts" -delete', false],
  ['find . "-delete"', false],
  ['rg --pre=./run.sh x', false],
  ['cat a || rm a', false],
  ['cat $HOME/a', false],
  ['cat a > b', false],
  ['ls | ', false],
  ['"/my tools/cat" a', false],
  ['npm test', false],
] as const) {
  test(`${command} ${explores ? 'only looks around' : 'may do something'}`, () => {
    assert.equal(isExploreToolCall('terminal', { command }), explores);
  });
}

test('reading a file looks around; asking, writing and unknown tools do not', () => {
  // "read_and_delete" contains "read", so only the check for read-only names keeps it out.
  const exploring = ['read_file', 'clarify', 'write_file', 'read_and_delete'].map((tool) =>
    isExploreToolCall(tool, {}),
  );
  assert.deepEqual(exploring, [true, false, false, false]);
});
