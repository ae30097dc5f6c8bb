/*
 * Judges the shell commands listed in commands.txt and compares the results, with one test for
 * each section. A section's rule lines form the policy for all its commands, wherever they stand
 * in it; the other lines pair an expected judgement with a command, which goes through
 * assessToolCall.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { assessToolCall } from './call/assess.ts';
import type { ExecPolicyDecision, ExecPolicyRule } from './rules/rule.ts';

const BY_RULE = { allow: 'allowed', prompt: 'asked', forbidden: 'forbidden' } as const;

/**
 * A forbidding rule outranks high risk, which outranks the other rules: a risky command that a
 * rule allows still gives 'confirm'.
 */
function judge(command: string, rules: readonly ExecPolicyRule[]): string {
  const { highRisk, policy } = assessToolCall('terminal', { command }, rules);
  if (policy.decision === 'forbidden') return 'forbidden';
  if (highRisk.length > 0) return 'confirm';
  return policy.decision ? BY_RULE[policy.decision] : 'fine';
}

const unescaped = (text: string) =>
  text
    .replaceAll('⏎', '\n')
    .replaceAll('⇥', '\t')
    .replace(/U\+([\dA-F]{4})/g, (_, code) => String.fromCodePoint(Number.parseInt(code, 16)));

const sections = readFileSync(join(import.meta.dirname, 'commands.txt'), 'utf8')
  .split(/^## /m)
  .slice(1);
for (const section of sections) {
  const [heading = '', ...lines] = section.split('\n').filter((line) => line.trim() !== '');
  // A line that doesn't fit gets an empty judgement, which judge never returns, so it fails the
  // test instead of being skipped.
  const entries = lines.map((line) => /^(\w+) +(.*)$/.exec(line) ?? [line, '', '']);
  const rules = entries
    .filter(([, judgement]) => judgement === 'rule')
    .map(([, , text = '']): ExecPolicyRule => {
      // "allow git push" gives the decision allow and the pattern git, push.
      const [decision, ...pattern] = text.split(' ');
      return { id: text, decision: decision as ExecPolicyDecision, pattern };
    });
  test(`commands are judged as an administrator would: ${heading}`, () => {
    const wrong = entries
      .filter(([, judgement]) => judgement !== 'rule')
      .map(([, expected, command = '']) => ({ command, expected, judged: judge(unescaped(command), rules) }))
      .filter(({ expected, judged }) => judged !== expected);
    assert.deepEqual(wrong, []);
  });
}
