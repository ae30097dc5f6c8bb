import assert from 'node:assert/strict';
import { test } from 'node:test';
import { diagnoseWinSpawnBlock, displayRuntimeDir, isWinSpawnBlocked, type ProbeResult } from './blocked.ts';

const failure = (message: string, more = {}) => Object.assign(new Error(message), more);

for (const [error, platform, expected] of [
  [failure('x', { code: 'UNKNOWN', syscall: 'spawn C:\\a.exe' }), 'win32', true],
  [failure('x', { code: 'UNKNOWN', syscall: 'read' }), 'win32', false],
  [failure('x', { code: 'UNKNOWN', syscall: 'spawn' }), 'darwin', false],
  [failure('spawn a.exe UNKNOWN'), 'win32', true],
  [failure('spawn a.exe\nUNKNOWN'), 'win32', false],
  [undefined, 'win32', false],
] as const) {
  test(`"${error}" on ${platform} is ${expected ? 'a' : 'no'} block`, () => {
    assert.equal(isWinSpawnBlocked(error, platform), expected);
  });
}

const refused = (code: number | undefined, stderr = ''): ProbeResult => ({
  stdout: '',
  stderr,
  ...(code !== undefined && { code }),
});
const on: ProbeResult = { code: 0, stdout: '  VerifiedAndReputablePolicyState    REG_DWORD    0x1\r\n', stderr: '' };

for (const [tried, registry, expected] of [
  [refused(4551), on, { kind: 'app_control', smartAppControl: 'on', exitCode: 4551 }],
  [refused(1, '文件包含病毒'), refused(1), { kind: 'antivirus', smartAppControl: 'unknown', exitCode: 1 }],
  [refused(undefined, 'blocked by group policy'), refused(undefined), { kind: 'unknown', smartAppControl: 'unknown' }],
] as const) {
  test(`a program that ends with ${tried.code} "${tried.stderr}" is found to be: ${expected.kind}`, async () => {
    let runs = 0;
    const run = async ({ command }: { readonly command: string }) => {
      runs += 1;
      return command === 'reg.exe' ? registry : tried;
    };
    const path = `C:\\${JSON.stringify(tried)}.exe`;
    assert.deepEqual(await diagnoseWinSpawnBlock(path, run, () => 0), expected);
    assert.deepEqual(await diagnoseWinSpawnBlock(path, run, () => 59_999), expected);
    assert.equal(runs, 2);
    await diagnoseWinSpawnBlock(path, run, () => 60_000);
    assert.equal(runs, 4);
  });
}

test('where not even the look for the reason may start, the reason is unknown', async () => {
  const run = async () => Promise.reject(new Error('spawn UNKNOWN'));
  const unknown = { kind: 'unknown', smartAppControl: 'unknown' };
  assert.deepEqual(await diagnoseWinSpawnBlock('C:\\refused.exe', run), unknown);
});

const local = 'C:\\Users\\A\\AppData\\Local';
for (const [path, expected] of [
  [`${local}\\X\\runtimes\\agent\\1.0\\agent.exe`, '%LOCALAPPDATA%\\X\\runtimes'],
  ['C:/users/a/AppData/Local/X/bin/agent.exe', '%LOCALAPPDATA%\\X\\bin'],
  [`${local}\\agent.exe`, undefined],
  ['D:\\agent.exe', undefined],
] as const) {
  test(`people are told of ${path} as ${expected}`, () =>
    assert.equal(displayRuntimeDir(path, `${local}\\`), expected));
}
