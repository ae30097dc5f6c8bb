import assert from 'node:assert/strict';
import { test } from 'node:test';
import { estimateCmdLineLength } from '../../../base/childProcess.ts';
import { silentLog } from '../../../base/log/log.ts';
import { clampArgsForCmdLine, classifyRuntimeForm, startAgentProcess } from './agentProcess.ts';

const exe = 'C:\\vendor\\quorvane.cmd';
const clamp = (args: readonly string[], platform: NodeJS.Platform = 'win32') =>
  clampArgsForCmdLine(exe, args, silentLog, platform);
const withPrompt = (length: number) => ['chat', '--role-system-prompt', 'x'.repeat(length), '--worktree'];
const longest = 8000 - estimateCmdLineLength(exe, withPrompt(0));

test('a role prompt is cut exactly when cmd.exe would refuse the line', () => {
  const fits = withPrompt(longest);
  assert.equal(clamp(fits), fits);
  const tooLong = withPrompt(longest + 1);
  const clamped = clamp(tooLong);
  assert.equal(estimateCmdLineLength(exe, clamped), 8000);
  assert.match(clamped[2] ?? '', /^x+\n\[.+\]$/);
  assert.deepEqual(tooLong, withPrompt(longest + 1));
  assert.equal(clamp(tooLong, 'linux'), tooLong);
});

test('without a role prompt the line stays', () => {
  const args = ['x'.repeat(9000)];
  assert.equal(clamp(args), args);
  assert.deepEqual(clamp(['x'.repeat(9000), '--role-system-prompt', 'short'])[2]?.startsWith('\n['), true);
});

for (const [path, args, form] of [
  ['C:\\v\\QUORVANE.CMD', [], 'cmd-fallback'],
  ['C:\\v\\quorvane.exe', [], 'unified-binary'],
  ['/v/quorvane', [], 'unified-binary'],
  ['C:\\v\\PYTHON.EXE', ['-m', 'quorvane_cli.main'], 'embed-python'],
  ['/v/.venv/bin/python', ['-m', 'quorvane_cli.main'], 'venv-python'],
  ['/usr/bin/python', [], 'python'],
  ['/v/my-quorvane', [], 'other'],
] as const) {
  test(`${path} ${args.join(' ')} is called ${form}`, () => assert.equal(classifyRuntimeForm(path, args), form));
}

test('a missing work folder is named instead of the program', () => {
  const launch = { form: 'launcher', exe: process.execPath, argsPrefix: [] } as const;
  const start = () => startAgentProcess(launch, [], { env: process.env, stdio: 'ignore', cwd: '/gone/away' });
  assert.throws(start, { code: 'WORK_FOLDER_MISSING', message: /\/gone\/away/ });
});
