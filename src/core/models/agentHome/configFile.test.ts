/*
 * Runs edits of `config.yaml` against real files in homes made by `agentHome` and checks what is
 * left on disk. Interference is staged inside the edit callback, which runs between the read and
 * the write, or comes from real processes. Failures are matched mainly by `code`, because the
 * messages are translated. Some tests also list the folder, so a leftover lock fails them. The log
 * target and the record of archived copies belong to the module `configFile.ts` and carry over
 * from one test to the next.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { lstatSync, mkdirSync, readdirSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { promisify } from 'node:util';
import { silentLog } from '../../../base/log/log.ts';
import {
  agentConfigPath,
  logAgentFilesTo,
  readAgentConfigForEdit,
  readQuorvaneConfigDocument,
  updateAgentConfigText,
  updateAgentHomeFileText,
  upsertConfigSection,
  writeAgentConfigText,
} from './configFile.ts';
import { agentHome, configOf } from './testing/homes.ts';

test('what somebody else writes during an edit stays, beside the edit', () => {
  const home = agentHome('a: 1\n');
  let others = 0;
  const wrote = updateAgentConfigText(home, (text) => {
    // Rounds 1 and 2 change the file after it was read, so both writes end in a conflict and the
    // edit runs again on the newer text. Round 3 is the last that `MAX_ATTEMPTS` allows, and it
    // writes undisturbed.
    others += 1;
    if (others < 3) writeFileSync(agentConfigPath(home), `${text}other${others}: 1\n`);
    return `${text}ours: 1\n`;
  });
  assert.equal(wrote, true);
  assert.equal(configOf(home), 'a: 1\nother1: 1\nother2: 1\nours: 1\n');
});

test('an edit that always comes too late is given up, and the file is what the others wrote', () => {
  const home = agentHome('count: 0\n');
  const path = agentConfigPath(home);
  const edit = (text: string) => {
    // `slice(7)` drops "count: ". Each of the three attempts raises the number before its own
    // write, which gives 0, 1, 2, 3 and leaves no attempt with a matching base.
    writeFileSync(path, `count: ${Number(text.slice(7)) + 1}\n`);
    return 'ours: 1\n';
  };
  assert.throws(() => updateAgentHomeFileText(path, edit), { name: 'AgentConfigError', code: 'conflict' });
  assert.equal(configOf(home), 'count: 3\n');
  assert.deepEqual(readdirSync(home), ['config.yaml']);
});

test('two processes that edit at once lose nothing', async () => {
  const home = agentHome('# shared\n');
  // A conflict is an allowed outcome here, so the child tries again and counts only edits that
  // were written. Another error ends the child and rejects its promise. The module's address is
  // resolved beforehand because code passed with `-e` has no place beside `configFile.ts`.
  const program = `
    const { isConfigError, updateAgentConfig } = await import(${JSON.stringify(import.meta.resolve('./configFile.ts'))});
    const [home, name] = process.argv.slice(1);
    const add = (settings) => { settings[name] = (settings[name] ?? 0) + 1; };
    for (let count = 0; count < 60; ) {
      try {
        updateAgentConfig(home, add);
        count += 1;
      } catch (error) {
        if (!isConfigError(error, 'conflict')) throw error;
      }
    }`;
  const run = promisify(execFile);
  const edits = ['ours', 'theirs'].map((name) =>
    run(process.execPath, ['--input-type=module', '-e', program, home, name]),
  );
  await Promise.all(edits);
  assert.deepEqual(readQuorvaneConfigDocument(home), { ours: 60, theirs: 60 });
  assert.match(configOf(home), /^# shared\n/);
  assert.deepEqual(readdirSync(home), ['config.yaml']);
});

test('a turn that was never ended holds nobody up for long', () => {
  const home = agentHome('a: 1\n');
  // Stands for a lock whose holder is gone. The edit has to get past it and leave no lock behind.
  mkdirSync(`${agentConfigPath(home)}.lock`);
  upsertConfigSection(home, 'b', { c: 1 });
  assert.deepEqual(readdirSync(home), ['config.yaml']);
});

test('a damaged file refuses edits, is copied once for each damage, and no key reaches the log', () => {
  const home = agentHome('model:\n  api_key: sk-secret: "x\n');
  const logged: unknown[] = [];
  logAgentFilesTo({ ...silentLog, error: (...line) => void logged.push(line) });
  const edit = () => upsertConfigSection(home, 'agent', { max_turns: 1 });
  const copies = () => readdirSync(home).filter((name) => name.startsWith('config.yaml.corrupt-'));
  // People aren't shown sentences with whole paths in them.
  for (let count = 0; count < 2; count++) assert.throws(edit, { code: 'corrupt', message: /^[^/\\]+$/ });
  assert.equal(copies().length, 1);
  // Duplicate keys refuse an edit but not a read, where the last value wins. The text has a new
  // hash, so a second copy is made.
  writeFileSync(agentConfigPath(home), 'a: 1\na: 2\n');
  assert.throws(edit, { code: 'corrupt' });
  assert.equal(copies().length, 2);
  assert.equal(configOf(home), 'a: 1\na: 2\n');
  assert.deepEqual(readQuorvaneConfigDocument(home), { a: 2 });
  // One entry for each refused edit, including the second, which reused the first copy.
  assert.equal(logged.length, 3);
  assert.doesNotMatch(JSON.stringify(logged), /sk-secret/);
  logAgentFilesTo(silentLog);
});

test('an edit that would damage the file, or replace what the user keeps in its place, is refused', () => {
  const home = agentHome('agent: mine\n');
  assert.throws(() => updateAgentConfigText(home, () => 'a: [1'), { code: 'invalid_result' });
  // `sectionOf` keeps the string "mine" and throws while the edit is still being made, before
  // there is a text to check.
  assert.throws(() => upsertConfigSection(home, 'agent', { max_turns: 1 }), { code: 'invalid_result' });
  assert.equal(configOf(home), 'agent: mine\n');
});

test('an edit in two steps fails when the file changed between them', () => {
  const home = agentHome('a: 1\n');
  const base = readAgentConfigForEdit(home);
  writeAgentConfigText(home, 'a: 2\n', base);
  // `base` is still "a: 1". With no callback to run again, a stale base fails at once instead of
  // being retried.
  assert.throws(() => writeAgentConfigText(home, 'a: 3\n', base), { code: 'conflict' });
  assert.equal(configOf(home), 'a: 2\n');
});

test('a new file is its owner’s alone; nothing to change writes nothing', () => {
  const home = join(agentHome(), 'new');
  assert.equal(upsertConfigSection(home, 'a', { b: 1 }), true);
  const { mtimeMs, mode } = statSync(agentConfigPath(home));
  if (process.platform !== 'win32') assert.equal(mode & 0o777, 0o600);
  // The merge yields the same settings, so the update returns before it reaches the write; the
  // unchanged time below confirms it.
  assert.equal(upsertConfigSection(home, 'a', { b: 1 }), false);
  assert.equal(statSync(agentConfigPath(home)).mtimeMs, mtimeMs);
});

for (const [what, content] of [
  ['file', 'a: 1\n'],
  ['missing file', undefined],
] as const) {
  test(`a link to a ${what} stays a link`, () => {
    const elsewhere = agentHome(content);
    const home = agentHome();
    symlinkSync(agentConfigPath(elsewhere), agentConfigPath(home));
    upsertConfigSection(home, 'b', { c: 1 });
    // `lstatSync` looks at the link itself. Renaming a new file onto the link's path would leave a
    // plain file here and the target without the edit.
    assert.equal(lstatSync(agentConfigPath(home)).isSymbolicLink(), true);
    assert.equal(configOf(elsewhere), `${content ?? ''}b:\n  c: 1\n`);
  });
}
