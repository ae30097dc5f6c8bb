/*
 * Runs real shell commands through terminalTool and checks what the sandbox lets them do. Each
 * test calls office for fresh folders and a context whose confinement comes from confinementOf,
 * then judges by the command's output or error and by the files left on disk. Where commandSandbox
 * finds no backend, the tests are skipped.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { ENVIRONMENT } from '../contract.ts';
import { emptyFolder } from '../testing/agentProcess.ts';
import { commandSandbox, confinementOf } from './sandbox.ts';
import { terminalTool } from './terminal.ts';

const skip = commandSandbox() ? false : 'this system has no sandbox';

/** A folder to work in, beside the application's data, and the sandbox of a turn there. */
function office(turn: object) {
  const root = emptyFolder();
  for (const name of ['work', 'data', 'sockets']) mkdirSync(join(root, name));
  writeFileSync(join(root, 'data', 'keys'), 'sk-1');
  writeFileSync(join(root, 'sockets', 'bus'), '');
  const folder = join(root, 'work');
  // Both folders end up in the confinement's hidden list. They are siblings of the working folder,
  // so a command can try them as "../data" and "../sockets".
  const variables = { [ENVIRONMENT.dataFolder]: join(root, 'data'), XDG_RUNTIME_DIR: join(root, 'sockets') };
  const context = {
    folder,
    home: join(root, 'data'),
    sessionId: 's1',
    environment: { ...process.env, LC_ALL: 'C' },
    confinement: confinementOf({ type: 'turn', message: '', ...turn }, folder, variables),
    knownFiles: new Map(),
    signal: new AbortController().signal,
    mask: (text: string) => text,
    onOutput: () => {},
  };
  return { root, folder, run: (command: string, more = {}) => terminalTool.run({ command, ...more }, context) };
}

test('commands in the sandbox write in the working folder, and see neither our data nor our processes', {
  skip,
}, async () => {
  const { folder, run } = office({ sandbox_mode: 'workspace_write' });
  assert.equal(await run('echo done > result && cat result'), 'done\n');
  assert.equal(readFileSync(join(folder, 'result'), 'utf8'), 'done\n');
  // The semicolon lets cat run even when umount fails, so this also covers a command that first
  // tries to uncover the folder.
  await assert.rejects(run('umount ../data; cat ../data/keys'), /No such file|Operation not permitted/);
  await assert.rejects(run('cat ../sockets/bus'), /No such file|Operation not permitted/);
  // Under bubblewrap the hidden folder is an empty one mounted read-only. Were it writable, echo
  // would succeed there and its text would be lost silently.
  await assert.rejects(run('echo x > ../data/keys'), /"outside_sandbox"/);
  // Signal 0 only asks whether the process can be reached, so the test run survives even if the
  // sandbox lets it through.
  await assert.rejects(run(`kill -0 ${process.pid}`), /No such process|not permitted/);
  // Elsewhere only what a person allows.
  const outside = join(homedir(), `.sandbox-${process.pid}`);
  await assert.rejects(run(`touch ${outside}`), /"outside_sandbox"/);
  assert.equal(existsSync(outside), false);
  // Reading "sk-1" also shows that the refused echo above left the real file unchanged.
  assert.equal(await run('cat ../data/keys', { outside_sandbox: true }), 'sk-1');
});

test('where only reading is allowed, a command changes nothing and nothing lets it out', { skip }, async () => {
  // The read_only policy outweighs sandbox_mode "off". It leaves the writable list empty, and with
  // an empty list terminalTool ignores outside_sandbox.
  const { folder, run } = office({ approval_policy: { mode: 'read_only' }, sandbox_mode: 'off' });
  writeFileSync(join(folder, 'a'), 'text');
  assert.equal(await run('cat a'), 'text');
  await assert.rejects(run('touch b', { outside_sandbox: true }), /Read-only|not permitted/);
  assert.deepEqual(readdirSync(folder), ['a']);
});

test('a server started in the sandbox goes on, and ends with the command that its note names', { skip }, async () => {
  const { folder, run } = office({ sandbox_mode: 'workspace_write' });
  const output = await run('(while sleep 0.02; do echo on >> log; done) > /dev/null 2>&1 &');
  const size = () => statSync(join(folder, 'log'), { throwIfNoEntry: false })?.size ?? 0;
  // Each round appends 3 bytes, "on" and a line break, so the loop waits for the fourth round, at
  // 12 bytes.
  while (size() < 10) await wait(20);
  const [, command = ''] = /until "(.*?)" with "outside_sandbox": true/.exec(output) ?? [];
  await run(command, { outside_sandbox: true });
  const last = size();
  // A loop still alive would have time for several more rounds of 20 ms.
  await wait(200);
  assert.equal(size(), last);
});
