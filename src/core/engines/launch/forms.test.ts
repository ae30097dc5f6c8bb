/*
 * Checks which file, arguments and Python home the launch resolvers pick when a given set of files
 * is present. A table names the kind, the machine, its files and the expected launch as one line
 * of text, and a loop makes a test of each row. A fake file check answers the resolvers from the
 * row, so Windows rows run on other systems too. Two more tests cover the command line behind a
 * Windows batch launcher.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { cliLaunchCandidates, type LaunchForm, resolveAgentLaunch, setPreferredCliForm } from './forms.ts';

// The preferred form is a module variable that outlives a test; called with no form, this clears
// it.
afterEach(() => setPreferredCliForm());

/**
 * `found` is the form, the executable and its arguments joined by blanks, then "at" and the Python
 * home if there is one; undefined means that nothing may be found.
 */
type Case = readonly [
  kind: 'launcher' | 'server' | 'gateway' | 'python',
  machine: string,
  files: readonly string[],
  found: string | undefined,
  more?: object,
];

const winService = 'dist/win32-x64/quorvane-yelvo-api/quorvane-yelvo-api.exe';
const macService = 'dist/darwin-arm64/quorvane-yelvo-api/quorvane-yelvo-api';
const linuxService = 'dist/linux-x64/quorvane-yelvo-api/quorvane-yelvo-api';
const uvicorn = '-m uvicorn quorvane_yelvo_api.server:app';

/**
 * Off Windows the unified binary serves only where the separate service executable lies there too:
 * with both, the row expects the unified one; with `dist/linux-x64/quorvane` alone, nothing. The
 * order of a row's files has no influence: on linux-arm64 its own interpreter wins though the x64
 * one is listed first.
 */
const cases: readonly Case[] = [
  [
    'launcher',
    'win32-x64',
    ['dist/win32-x64/quorvane.cmd'],
    'launcher dist/win32-x64/quorvane.cmd',
    { packaged: true },
  ],
  ['launcher', 'win32-x64', [], 'launcher quorvane.cmd', { packaged: true }],
  ['launcher', 'linux-x64', ['.venv/bin/quorvane'], 'venv-cli .venv/bin/quorvane', { preferDevSource: true }],
  ['launcher', 'linux-x64', ['.venv/bin/quorvane'], 'launcher quorvane', { preferDevSource: true, packaged: true }],
  ['launcher', 'linux-x64', ['.venv/bin/quorvane'], 'launcher quorvane'],
  [
    'server',
    'win32-x64',
    ['dist/win32-x64/quorvane.exe', winService],
    'unified-binary dist/win32-x64/quorvane.exe --__serve',
  ],
  [
    'server',
    'linux-x64',
    ['dist/linux-x64/quorvane', linuxService],
    'unified-binary dist/linux-x64/quorvane --__serve',
  ],
  [
    'server',
    'linux-x64',
    ['dist/linux-x64/quorvane/quorvane', linuxService],
    'unified-binary dist/linux-x64/quorvane/quorvane --__serve',
  ],
  ['server', 'linux-x64', [linuxService], `yelvo-api-binary ${linuxService}`],
  ['server', 'linux-x64', ['dist/linux-x64/quorvane'], undefined],
  ['server', 'darwin-arm64', [macService, '.venv/bin/python'], 'venv-python .venv/bin/python', { devMode: true }],
  ['server', 'darwin-arm64', [macService], `yelvo-api-binary ${macService}`, { devMode: true, forceBinary: true }],
  [
    'server',
    'linux-x64',
    ['dist/linux-x64/python/bin/python'],
    `embed-python dist/linux-x64/python/bin/python ${uvicorn} at dist/linux-x64/python`,
  ],
  ['gateway', 'linux-x64', ['dist/linux-x64/quorvane', '.venv/bin/python'], 'venv-python .venv/bin/python'],
  ['gateway', 'linux-x64', ['dist/linux-x64/quorvane'], 'unified-binary dist/linux-x64/quorvane'],
  [
    'gateway',
    'win32-x64',
    ['dist/win32-x64/python/python.exe'],
    'embed-python dist/win32-x64/python/python.exe at dist/win32-x64/python',
  ],
  ['python', 'win32-arm64', ['dist/win32-arm64/python/python.exe'], undefined, { probeSystemPython: () => true }],
  [
    'python',
    'linux-arm64',
    ['dist/linux-x64/python/bin/python3', 'dist/linux-arm64/python/bin/python3'],
    'embed-python dist/linux-arm64/python/bin/python3',
  ],
  [
    'python',
    'darwin-x64',
    ['dist/darwin-arm64/python/bin/python3'],
    'embed-python dist/darwin-arm64/python/bin/python3',
  ],
  ['python', 'linux-x64', ['/usr/bin/python3'], 'system-python /usr/bin/python3', { probeSystemPython: () => true }],
  ['python', 'linux-x64', ['/usr/bin/python3'], undefined, { probeSystemPython: () => false }],
  ['python', 'linux-x64', ['/usr/bin/python3'], undefined],
];

/** Reads like the files of the cases, whatever the platform. */
const plain = (path: string) => path.replaceAll('\\', '/').replace(/^(?:C:)?\/vendor\//, '');

function machineWith(machine: string, files: readonly string[]) {
  const [platform = '', arch = ''] = machine.split('-');
  // The resolver asks for `C:\vendor\dist\win32-x64\quorvane.exe`, which becomes
  // `dist/win32-x64/quorvane.exe` as in the row. Paths outside the vendor folder, such as
  // `/usr/bin/python3`, stay whole.
  const exists = (path: string) => files.includes(plain(path));
  return { platform: platform as NodeJS.Platform, arch, exists };
}

for (const [kind, machine, files, found, more] of cases) {
  test(`${kind} on ${machine} with ${files.join(', ') || 'nothing'} ${more ? Object.keys(more) : ''}: ${found}`, () => {
    const vendorDir = machine.startsWith('win32') ? 'C:\\vendor' : '/vendor';
    const launch = resolveAgentLaunch(kind, { vendorDir, ...machineWith(machine, files), ...more });
    const home = launch?.pythonHome ? ['at', plain(launch.pythonHome)] : [];
    // Without a launch the left side is undefined too, as rows without a result expect.
    assert.equal(launch && [launch.form, plain(launch.exe), ...launch.argsPrefix, ...home].join(' '), found);
  });
}

/**
 * The machine is arm64 but the executable lies in the x64 folder, the last of the three that are
 * tried. `.venv/Scripts/quorvane.exe` is left out, hence no `venv-cli` among the forms.
 */
const windowsFiles = ['quorvane.cmd', 'dist/win32-x64/quorvane.exe', 'python/python.exe', '.venv/Scripts/python.exe'];
const windowsCli = { launcher: 'C:\\vendor\\quorvane.CMD', ...machineWith('win32-arm64', windowsFiles) };

test('on Windows the command line runs without its batch file where it can', () => {
  const forms = cliLaunchCandidates(windowsCli).map(({ form }) => form);
  assert.deepEqual(forms, ['unified-binary', 'embed-python', 'venv-python', 'launcher'] satisfies LaunchForm[]);
  assert.equal(plain(resolveAgentLaunch('cli', windowsCli).exe), 'dist/win32-x64/quorvane.exe');
});

test('a preferred form counts where it is there', () => {
  setPreferredCliForm('venv-python');
  const launch = resolveAgentLaunch('cli', windowsCli);
  assert.deepEqual([launch.form, ...launch.argsPrefix], ['venv-python', '-m', 'quorvane_cli.main']);
  // This form isn't among the candidates, so the first one is taken instead.
  setPreferredCliForm('venv-cli');
  assert.equal(resolveAgentLaunch('cli', windowsCli).form, 'unified-binary');
  // Off Windows the launcher is the only candidate, so it comes back unchanged whatever form is
  // preferred.
  assert.equal(resolveAgentLaunch('cli', { ...windowsCli, platform: 'linux' }).exe, windowsCli.launcher);
});
