// Holds the reading against a real shell: whatever bash runs must have been found, or the command counts as unreadable.

import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { chmodSync, existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { evaluateExecPolicy } from '../rules/judge.ts';
import { analyzeCommand } from './analyze.ts';

const COMMANDS = 4000;
const BASH = '/bin/bash';

const NOISE = `' " \\' \\" $' \` \\\` don't 5" \\ \\\\ # #" { } ( ) x E $( \${ \${x:- $(( )) <<`
  .split(' ')
  .concat(' ', ' #', '\n', '\\\n');
const SPELLINGS = ['canary', `can""ary`, '\\canary', `$'\\x63anary'`, 'ca\\\nnary', 'canary>w', 'canary$IFS'];
/** "@" stands for the command, "~" for noise. */
const FRAMES = [
  ': ~~~\n@\n: ~~~',
  ': ~~~ ; @ ; : ~~~',
  ': # ~~~\n@\n# ~~',
  'cat <<E\n~~~\nE\n@\n~~',
  "cat <<'E'\n~~~\nE\n@\n~~",
  `: "$(cat <<'E'\n~~~\nE\n)" && @`,
  ': "~~$(@)~~"',
  ': ~~`@`~~',
  `: '~~' ; @ '~~'`,
  `: "~~" ; @ "~~"`,
  `: \${x:-~~} ; @ ; : \${x:-~~}`,
  'eval "@"',
  `sh -c '@' ~`,
  'if :; then { @; }; fi',
  'case a in a) @;; esac',
  '>w @',
];

test('finds whatever bash runs', { skip: !existsSync(BASH) }, () => {
  const folder = mkdtempSync(join(tmpdir(), 'canary-'));
  const [program, mark] = [join(folder, 'canary'), join(folder, 'mark')];
  writeFileSync(program, `#!/bin/sh\n: > '${mark}'\n`);
  chmodSync(program, 0o755);
  let seed = 1;
  const pick = (list: readonly string[]) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return list[seed % list.length] ?? '';
  };
  const forbidden = [{ id: 'canary', pattern: ['canary'], decision: 'forbidden' }] as const;
  const missed: string[] = [];
  for (let count = 0; count < COMMANDS; count++) {
    const framed = pick(FRAMES)
      .replace('@', () => pick(FRAMES))
      .replace('@', () => pick(SPELLINGS));
    const command = framed.replaceAll('~', () => pick(NOISE));
    const analysis = analyzeCommand(command);
    if (analysis.opaque.length > 0 || evaluateExecPolicy(command, forbidden, analysis).decision) continue;
    spawnSync(BASH, ['-c', command], { cwd: folder, env: { PATH: folder }, stdio: 'ignore', timeout: 1000 });
    if (!existsSync(mark)) continue;
    missed.push(command);
    rmSync(mark);
  }
  rmSync(folder, { recursive: true });
  assert.deepEqual(missed, []);
});
