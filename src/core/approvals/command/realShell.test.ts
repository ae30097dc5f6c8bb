// Holds the reading against real shells: whatever they run must have been found, or the command counts as unreadable, and
// no rule may allow it.

import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { chmodSync, existsSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { evaluateExecPolicy } from '../rules/judge.ts';
import { analyzeCommand } from './analyze.ts';

const COMMANDS = 1000;

/**
 * Splitting at blanks leaves no blank in the list, so signs that are or hold one are added
 * afterwards.
 */
const NOISE = `' " \\' \\" $' \` \\\` don't 5" \\ \\\\ # #" { } ( ) x E $( \${ \${x:- $(( )) <<`
  .split(' ')
  .concat(' ', ' #', '\n', '\\\n', '<<E', '<<<x', '>w', 'y=(a', ';', '&', '|', '\t#', '\v#', '\r#', '\r')
  // Signs that only look like blanks, quotes and operators, or like nothing.
  .concat(
    ...'\u3000 \u00a0 \u2003 \u200b \u2028 ； ＂ ＇ ｜ ＆ ＄（ “'.split(' ').flatMap((sign) => [sign, `${sign}#`]),
  );
const SPELLINGS = ['canary', `can""ary`, '\\canary', `$'\\x63anary'`, 'ca\\\nnary', 'canary>w', 'canary$IFS'].concat(
  '<<<x canary',
  '>w canary',
  'A=1 canary',
  'env <w A=1 canary',
  'command <<<x canary',
  '{fd}>w canary',
);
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
  '<<E @\n~~\nE\n',
  'cat <<E~\n~\nE\n@\nE~\n~',
  'cat <<-E\n~\n\tE\n@\n',
  ': a~#~$(@)',
  '{ @; } <w',
  'x=(~ $(@))',
  `set -- '$(@)'; : "\${1@P}"`,
  'mapfile -C @ -c 1 <<<x',
];

// The two shells differ in syntax: here-strings and `mapfile`, for example, are known to bash but
// not to dash.
for (const shell of ['/bin/bash', '/bin/dash']) {
  test(`finds whatever ${shell} runs`, { skip: !existsSync(shell) }, () => {
    const folder = mkdtempSync(join(tmpdir(), 'canary-'));
    // The program's only effect is to create the mark, which shows that a shell ran it.
    const [program, mark] = [join(folder, 'canary'), join(folder, 'mark')];
    writeFileSync(program, `#!/bin/sh\n: > '${mark}'\n`);
    chmodSync(program, 0o755);
    // PATH names only this folder, so `env` must lie in it for the spelling that uses it. The file
    // `w` must exist too, as a shell skips a command whose input it can't open.
    symlinkSync('/usr/bin/env', join(folder, 'env'));
    writeFileSync(join(folder, 'w'), '');
    let seed = 1;
    const pick = (list: readonly string[]) => {
      // The fixed seed gives both shells the same commands in every run, so a miss can be
      // repeated. The products stay well below 2^53 and are therefore exact.
      seed = (seed * 48_271) % 2_147_483_647;
      return list[seed % list.length] ?? '';
    };
    const forbidden = [{ id: 'canary', pattern: ['canary'], decision: 'forbidden' }] as const;
    const allowing = [':', 'cat'].map((name) => ({ id: name, pattern: [name], decision: 'allow' }) as const);
    const missed: string[] = [];
    for (let count = 0; count < COMMANDS; count++) {
      // Functions give the replacements because a plain string would have its `$'` expanded by
      // `replace`. Noise comes last, so that it also fills the inner frame.
      const framed = pick(FRAMES)
        .replace('@', () => pick(FRAMES))
        .replace('@', () => pick(SPELLINGS));
      const command = framed.replaceAll('~', () => pick(NOISE));
      const analysis = analyzeCommand(command);
      const isFound = analysis.opaque.length > 0 || evaluateExecPolicy(command, forbidden, analysis).decision;
      // Skips the shell only if the canary was found or the text is unreadable, and no rule for
      // ":" or "cat" allows the whole command.
      if (isFound && !evaluateExecPolicy(command, allowing, analysis).decision) continue;
      spawnSync(shell, ['-c', command], { cwd: folder, env: { PATH: folder }, stdio: 'ignore', timeout: 1000 });
      if (!existsSync(mark)) continue;
      missed.push(command);
      // Otherwise the mark would count against the next command as well.
      rmSync(mark);
    }
    // Comes before the assertion, which would leave the folder behind if it failed.
    rmSync(folder, { recursive: true });
    assert.deepEqual(missed, []);
  });
}
