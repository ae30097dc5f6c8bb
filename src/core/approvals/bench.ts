// How many commands a second are judged: read in full, and held against what must be confirmed and against the rules of a
// large company.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { assessToolCall } from './call/assess.ts';
import type { ExecPolicyRule } from './rules/rule.ts';

const ROUNDS = 30;
const rules: readonly ExecPolicyRule[] = [
  { id: 'test', pattern: ['npm', 'test'], decision: 'allow' },
  { id: 'push', pattern: ['git', 'push'], decision: 'prompt' },
  { id: 'left-pad', pattern: ['npm', 'install', 'left-pad'], decision: 'forbidden' },
  ...Array.from({ length: 5000 }, (_, at): ExecPolicyRule => {
    // Decisions alternate: `program-0 deploy` is forbidden, `program-1 deploy` allowed. The three
    // short rules come before these 5000.
    return { id: `rule-${at}`, pattern: [`program-${at}`, 'deploy'], decision: at % 2 ? 'allow' : 'forbidden' };
  }),
];

export function benchJudgements() {
  const lines = readFileSync(join(import.meta.dirname, 'commands.txt'), 'utf8').split('\n');
  // Only lines that begin with `fine` or `confirm` and a space count; for others the match is null
  // and `[]` lets `flatMap` drop them. `fine echo a⏎echo b` becomes a command of two lines.
  const commands = lines.flatMap((line) => /^(?:fine|confirm) +(.*)$/.exec(line)?.[1]?.replaceAll('⏎', '\n') ?? []);
  // The best round counts, so rounds slowed by warm-up or a pause don't lower the result.
  const best = Math.max(...Array.from({ length: ROUNDS }, () => judgementsASecond(commands)));
  return { name: 'command judgements', value: Math.round(best), unit: '/s', atLeast: 10_000 };
}

function judgementsASecond(commands: readonly string[]): number {
  const start = performance.now();
  for (const command of commands) assessToolCall('terminal', { command }, rules);
  // Milliseconds become seconds first: 200 commands in 10 ms are 200 / 0.01 = 20,000 a second.
  return commands.length / ((performance.now() - start) / 1000);
}
