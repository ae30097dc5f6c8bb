// On Windows cmd reads the commands: to it "#" begins no comment, and a single quote protects nothing.

import assert from 'node:assert/strict';
import { test } from 'node:test';

Object.defineProperty(process, 'platform', { value: 'win32' });
const { evaluateExecPolicy } = await import('../rules/judge.ts');

const RULES = [
  { id: 'echo', pattern: ['echo'], decision: 'allow' },
  { id: 'push', pattern: ['git', 'push'], decision: 'forbidden' },
] as const;

for (const [command, decision] of [
  ['echo done', 'allow'],
  ['echo done # & make', undefined],
  ['echo done # (git push)', 'forbidden'],
  ["echo 'done & git push'", 'forbidden'],
  ["echo ' & make ' ", undefined],
  ['echo #^" & git push', 'forbidden'],
  ['echo "done & git push"', 'allow'],
] as const) {
  test(`on Windows, rules say ${decision ?? 'nothing'} about ${command}`, () => {
    assert.equal(evaluateExecPolicy(command, RULES).decision, decision);
  });
}
