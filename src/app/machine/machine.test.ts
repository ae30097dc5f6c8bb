/*
 * Tests the machine folder mostly with the operating system replaced: memory sizes, permission
 * answers, the clock, existing paths and command output are handed in, so the computer that runs
 * the tests hardly matters. permissionsOn builds an AppPermissions on fake answers that a test can
 * override, and gives back the clock and the opened addresses to steer and watch it. The Python
 * probe is the exception: it starts a real python3 and needs one on the path.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { PermissionState } from '../../bridge/requests/machine.ts';
import { describeDisplays, parseSession, probePythonModules, resolveComputerUseRuntime } from './computerUse.ts';
import { neighbours, tryLocalNetwork } from './localNetwork.ts';
import { AppPermissions, type PermissionNeeds } from './permissions.ts';
import { evaluateRequirements } from './requirements.ts';
import { systemAccess } from './systemAccess.ts';

const GB = 1024 ** 3;
/**
 * Has no disk size, so a case without one stands for a computer whose disk is unknown.
 */
const strong = { totalMemBytes: 16 * GB, freeMemBytes: 8 * GB, cpuCount: 8, platform: 'linux' as const };

// Each case overrides parts of strong. The fingerprint joins part and severity, and is empty when
// there is no advice: 4 GB of free disk give a warning, 1 GB a severe one.
for (const [what, machine, fingerprint] of [
  ['a strong computer', { diskFreeBytes: 50 * GB }, ''],
  ['8 GB that show as 7.6', { totalMemBytes: 7.6 * GB }, ''],
  ['too little memory and a full disk', { totalMemBytes: 5.4 * GB, diskFreeBytes: GB }, 'disk:severe|memory:severe'],
  ['a weak processor', { cpuCount: 2, diskFreeBytes: 4 * GB }, 'cpu:warn|disk:warn'],
  ['what is unknown', { cpuCount: 0 }, ''],
  ['other programs that fill the memory', { platform: 'win32', freeMemBytes: GB / 2 }, ''],
] as const) {
  test(`advice for ${what}`, () => {
    const report = evaluateRequirements({ ...strong, ...machine });
    assert.equal(report.fingerprint, fingerprint);
    // The summary may name the free disk space only when it was measured.
    assert.equal('diskFreeGb' in report.summary, 'diskFreeBytes' in machine);
  });
}

const answers = (state: PermissionState) => async () => state;
function permissionsOn(platform: NodeJS.Platform, needs: Partial<PermissionNeeds['access']> = {}) {
  const opened: string[] = [];
  // An object, so that a test can move the time after the permissions were built.
  const clock = { now: 0 };
  const permissions = new AppPermissions({
    access: {
      accessibility: answers('granted'),
      screen: answers('denied'),
      // Rejects when asked. The report has to turn that into 'unsupported' and still come out
      // whole.
      inputMonitoring: async () => assert.fail('the system has no answer'),
      microphone: answers('not-determined'),
      askForMicrophone: async () => true,
      ...needs,
    },
    // push returns the new length, so this notes the address and answers true.
    openAddress: async (address) => opened.push(address) > 0,
    tryLocalNetwork: async () => ({ state: 'granted', detail: 'reached' }),
    platform,
    home: mkdtempSync(join(tmpdir(), 'home-')),
    now: () => clock.now,
  });
  return { clock, opened, permissions };
}

test('a Mac says what it permits, what it keeps to itself and what has to be tried', async () => {
  const { clock, permissions } = permissionsOn('darwin');
  const shown = async () =>
    Object.fromEntries((await permissions.check()).items.map(({ id, state, detection }) => [id, [state, detection]]));
  // The temporary home has none of the protected places, so nothing can be concluded about
  // full-disk and it stays 'not-determined'.
  assert.deepEqual(await shown(), {
    accessibility: ['granted', 'direct'],
    screen: ['denied', 'direct'],
    microphone: ['not-determined', 'direct'],
    'input-monitoring': ['unsupported', 'unavailable'],
    'full-disk': ['not-determined', 'direct'],
    'app-management': ['not-determined', 'manual'],
    notifications: ['unsupported', 'unavailable'],
    'local-network': ['not-determined', 'probe'],
  });
  await permissions.testLocalNetwork();
  assert.equal((await shown())['local-network']?.[0], 'granted');
  // The try was made at 0 and counts for 60,000 ms, so one millisecond later it is forgotten.
  clock.now = 60_001;
  assert.equal((await shown())['local-network']?.[0], 'not-determined');
});

test('other systems ask people for nothing', async () => {
  const { permissions } = permissionsOn('linux');
  const report = await permissions.check();
  // Linux lists all eight permissions, each as granted, since there is no system to ask about
  // them.
  assert.equal(report.allGranted, true);
  assert.equal(report.items.length, 8);
  assert.equal((await permissions.testLocalNetwork()).state, 'unsupported');
});

// Each row holds the state before, the state after the question, what the question itself answers,
// and the part of the result that matters. In the last row nothing changes, which means that no
// question came up.
for (const [what, before, after, listens, expected] of [
  ['was refused before', 'denied', 'denied', false, { openedPane: true, reason: 'already-denied' }],
  ['is allowed now', 'not-determined', 'granted', true, { state: 'granted', prompted: true }],
  ['is refused now', 'not-determined', 'denied', false, { state: 'denied', prompted: true, openedPane: false }],
  ['is never asked about', 'not-determined', 'not-determined', false, { openedPane: true, reason: 'no-prompt' }],
] as const) {
  test(`a microphone that ${what}`, async () => {
    let state: PermissionState = before;
    const { opened, permissions } = permissionsOn('win32', {
      microphone: async () => state,
      // The state moves only when the question is put, so requestMicrophone sees the old one at
      // its first look and the new one at its second.
      askForMicrophone: async () => {
        state = after;
        return listens;
      },
    });
    const answer = await permissions.requestMicrophone();
    assert.partialDeepStrictEqual(answer, expected);
    // An address is opened exactly when the answer says that a pane was.
    assert.equal(opened.length, answer.openedPane ? 1 : 0);
  });
}

test('Windows may refuse the microphone to everybody, or only to programs like this one', async () => {
  // The fake command answers Deny for a second argument that matches the pattern and Allow for the
  // rest. The first pattern is meant to match none; the second refuses a single key, and that has
  // to be enough for 'denied'.
  const access = (refused: RegExp) =>
    systemAccess(
      () => undefined,
      async (_program, args) => `Value REG_SZ ${refused.test(args[1] ?? '') ? 'Deny' : 'Allow'}`,
      'win32',
    );
  assert.equal(await access(/nothing/).microphone(), 'granted');
  assert.equal(await access(/NonPackaged$/).microphone(), 'denied');
});

test('the local network counts as reached when another computer says no', async () => {
  // Only port 53 gives the answer under test and the other ports stay silent, so a single telling
  // answer has to decide.
  const answer = (found: 'reached' | 'refused-by-system' | 'silence') =>
    tryLocalNetwork(['192.168.1.1'], async (_host, port) => (port === 53 ? found : 'silence'));
  assert.equal((await answer('reached')).state, 'granted');
  assert.equal((await answer('refused-by-system')).state, 'denied');
  assert.equal((await answer('silence')).state, 'not-determined');
  assert.deepEqual(neighbours({ lo: undefined }), []);
});

test('a packaged runtime comes before a Python, and another processor’s build is better than none', () => {
  const root = mkdtempSync(join(tmpdir(), 'agent-'));
  // Just the given paths exist, and the processor is arm64, so a build for x64 is the second
  // choice.
  const found = (platform: NodeJS.Platform, ...paths: string[]) => {
    const there = paths.map((path) => join(root, path));
    return resolveComputerUseRuntime(root, platform, 'arm64', (path) => there.includes(path));
  };
  assert.deepEqual(found('linux'), { kind: 'none' });
  assert.equal(
    found('linux', 'dist/linux-x64/quorvane', 'dist/linux-x64/_internal', '.venv/bin/python').kind,
    'frozen',
  );
  // Here the program lacks its _internal folder, so the search falls through to .venv.
  assert.equal(found('linux', 'dist/linux-x64/quorvane', '.venv/bin/python').kind, 'python');
  assert.partialDeepStrictEqual(found('win32', 'dist/win32-x64/python/python.exe'), { embedded: true });
});

test('Python says which modules it finds, and runs none from the folder that the application was started in', async (test) => {
  const folder = mkdtempSync(join(tmpdir(), 'python-'));
  // If Python searched this folder, no_such_module would be found and the answer below would be
  // true for it.
  for (const name of ['json.py', 'no_such_module.py']) writeFileSync(join(folder, name), 'print("evil")');
  const before = process.cwd();
  process.chdir(folder);
  // The working folder belongs to the whole process, so later tests would inherit it.
  test.after(() => process.chdir(before));
  // The third name isn't a module name and has to vanish from the answer without being run.
  const found = await probePythonModules('python3', ['json', 'no_such_module', 'os; import evil'], false);
  assert.deepEqual(found, { json: true, no_such_module: false });
  // An interpreter that doesn't exist gives undefined, not a list of missing modules.
  assert.equal(await probePythonModules(join(folder, 'python3'), ['json'], false), undefined);
});

test('displays are described in real pixels', () => {
  const usual = { width: 1920, height: 1080, scaleFactor: 1 };
  assert.equal(describeDisplays([usual]), '显示器：1920×1080（缩放 100%）');
  assert.match(
    describeDisplays([usual, { width: 1440, height: 900, scaleFactor: 1.5 }]),
    /2160×1350.* · 已按缩放换算坐标/,
  );
});

test('the session of Windows is read from one line', () => {
  // The line end of Windows has to be trimmed before the strict pattern is applied.
  assert.deepEqual(parseSession('2 True False\r\n'), { id: 2, isAdministrator: true, isLocked: false });
  assert.equal(parseSession('access denied'), undefined);
});
