import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { silentLog } from '../../base/log/log.ts';
import { isPidAlive } from '../../base/processes/alive.ts';
import type { OrphanSweepSys } from './orphanSystem.ts';
import { sweepOwnedOrphans } from './orphans.ts';
import { findOwnedOrphanPids } from './ownedOrphans.ts';
import { isInsideAny, parseEnvHomeFromPsE } from './processOwner.ts';
import { isYelvoApiProcessCommand, reapStaleServices } from './staleServices.ts';
import { parseWinProcRows } from './windowsProcesses.ts';

const agent = join(import.meta.dirname, '..', '..', '..', 'agent', 'start.mjs');
const skip = process.platform === 'win32';

/** A service of this data folder whose parent has ended. */
function leaveService(deviceRoot: string): number {
  const agentHome = join(deviceRoot, 'quorvane-agent');
  mkdirSync(join(deviceRoot, 'yelvo-api'), { recursive: true });
  mkdirSync(agentHome, { recursive: true });
  const command = `"${process.execPath}" "${agent}" --__serve quorvane-yelvo-api --port 0 >/dev/null 2>&1 & echo $!`;
  const env = { ...process.env, QUORVANE_HOME: agentHome, QUORVANE_API_TOKEN: 'token' };
  const pid = Number(execFileSync('/bin/sh', ['-c', command], { env, encoding: 'utf8' }));
  writeFileSync(join(deviceRoot, 'yelvo-api', 'yelvo-api.pid'), JSON.stringify({ pid, ownerPid: 1, startedAt: 1 }));
  return pid;
}
const emptyFolder = () => mkdtempSync(join(tmpdir(), 'orphans-'));

test('the sweep ends services of its own data folder only', { skip }, async () => {
  const [own, other] = [emptyFolder(), emptyFolder()];
  const [left, foreign] = [leaveService(own), leaveService(other)];
  assert.deepEqual(await sweepOwnedOrphans({ userDataRoot: own }), [{ kind: 'yelvo-api', pid: left, forced: false }]);
  assert.deepEqual([isPidAlive(left), isPidAlive(foreign)], [false, true]);
  assert.equal(existsSync(join(own, 'yelvo-api', 'yelvo-api.pid')), false);

  const stateDir = join(other, 'yelvo-api');
  await reapStaleServices({ stateDir, deviceRoot: other, log: silentLog, protect: () => [] });
  while (isPidAlive(foreign)) await wait(20);
});

test('a server that an employee started for the user is no target, whatever it looks like', { skip }, async () => {
  const own = emptyFolder();
  const pid = leaveService(own);
  writeFileSync(join(own, 'quorvane-agent', 'processes.json'), JSON.stringify([{ pid }]));
  assert.deepEqual(await sweepOwnedOrphans({ userDataRoot: own }), []);
  assert.ok(isPidAlive(pid));
  process.kill(pid, 'SIGKILL');
});

const command = 'C:\\Quorvane\\quorvane.exe --__serve --port 1';
const listing = `Node,CommandLine,ParentProcessId,ProcessId\r
PC,C:\\Quorvane\\app.exe,4,100\r
PC,"C:\\a, b\\quorvane-yelvo-api.exe" --port 1,99,200\r
PC,${command},99,201\r
PC,${command},100,202\r
PC,quorvane.exe gateway run --accept-hooks,99,203\r
PC,python -m pytest quorvane_yelvo_api.server,99,204\r
`;
const windows = (signalled: number[]): OrphanSweepSys => ({
  platform: 'win32',
  selfPid: 100,
  listProcs: async () => parseWinProcRows(listing),
  envHome: async () => undefined,
  cwd: async () => undefined,
  isAlive: (pid) => pid === 201,
  killTree: (pid) => signalled.push(pid),
  kill: () => assert.fail('Windows has no polite signal'),
  sleep: async () => {},
});

test('Windows does not tell whose process it is: a hint or the exact command line must', async () => {
  const search = { kind: 'yelvo-api', roots: ['C:\\data'], sys: windows([]) } as const;
  const strict = { ...search, strictMatch: isYelvoApiProcessCommand };
  assert.deepEqual(await findOwnedOrphanPids(strict), [200]);
  assert.deepEqual(await findOwnedOrphanPids({ ...strict, pidHints: [201, 202] }), [200, 201]);
});

test('the sweep takes both kinds, and says which had to be forced', async () => {
  const signalled: number[] = [];
  const results = await sweepOwnedOrphans({ userDataRoot: emptyFolder(), sys: windows(signalled) });
  assert.deepEqual(signalled, [203, 200, 201]);
  assert.deepEqual(
    results.map(({ pid, forced }) => [pid, forced]),
    [
      [203, false],
      [200, false],
      [201, true],
    ],
  );
});

for (const [line, isService] of [
  ['/opt/quorvane-yelvo-api/quorvane-yelvo-api --port 1', true],
  ['"C:\\Program Files\\q\\quorvane-yelvo-api.exe" --port 1', true],
  ['node start.mjs --__serve quorvane-yelvo-api', true],
  ['python -m quorvane_yelvo_api.server', true],
  ['python -m quorvane_yelvo_api.server_test', false],
  ['tail -f quorvane-yelvo-api.log', false],
  ['python -m pip install quorvane-yelvo-api', false],
  ['PyInstaller quorvane-yelvo-api', false],
] as const) {
  test(`"${line}" is ${isService ? 'the' : 'no'} service`, () =>
    assert.equal(isYelvoApiProcessCommand(line), isService));
}

test('a place is inside a folder by whole names, and nothing is inside a whole disk', () => {
  const inside = ['/data', '/data/a/../b', '/data-2', '/other', undefined].map((path) =>
    isInsideAny(path, ['/data', '']),
  );
  assert.deepEqual(inside, [true, true, false, false, false]);
  assert.equal(isInsideAny('/data', ['/']), false);
});

test('reads the agent home out of a listing with variables, blanks included', () => {
  const home = '/Users/a/Library/Application Support/Quorvane/quorvane-agent';
  assert.equal(parseEnvHomeFromPsE(`node start.mjs HOME=/Users/a QUORVANE_HOME=${home} LANG=C`), home);
  assert.equal(parseEnvHomeFromPsE(`node QUORVANE_HOME=${home}\n`), home);
  assert.equal(parseEnvHomeFromPsE('node HOME=/Users/a'), undefined);
});
