// Behind every `npm` command of this project: brings the machine into shape, then runs the real command with the
// project's own Node. Plain JavaScript, since it also runs on the Node that happens to be installed (20 or newer).
// With nothing to install it costs a few milliseconds.

import { spawn, spawnSync } from 'node:child_process';
import { copyFileSync, existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { findBrowser } from './browser.mjs';
import { exchangeFolder } from './exchange.mjs';

/** Known before packages are installed: it may be gone by then, and its heir can't be told from it. */
const parent = process.ppid;
const root = fileURLToPath(new URL('..', import.meta.url));
const inRoot = (...parts) => join(root, ...parts);
const nodeIn = (packages) => join(packages, 'node', 'bin', process.platform === 'win32' ? 'node.exe' : 'node');
const installedLockIn = (packages) => join(packages, '.installed-lock.json');
const packages = inRoot('node_modules');
const LOOK_EVERY_MS = 200;
const LONGEST_INSTALLATION_MS = 30 * 60_000;
const chineseFonts = [
  '/usr/share/fonts/truetype/wqy/wqy-microhei.ttc',
  '/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc',
];

const commands = {
  start: { script: 'tools/start.ts', browser: true },
  test: { script: 'tools/test.ts', browser: true },
  bench: { script: 'tools/bench.ts', browser: true },
  try: { script: 'tools/try.ts', browser: true },
  soak: { script: 'tools/soak.ts', browser: true },
  format: { script: 'node_modules/@biomejs/biome/bin/biome', args: ['check', '--write'] },
  texts: { script: 'tools/texts.ts' },
  pending: { script: 'tools/pending.ts' },
  agent: { script: 'agent/main.ts' },
  cloud: { script: 'cloud/main.ts' },
};

function fail(sentence) {
  console.error(sentence);
  process.exit(1);
}

function run(command, args, sentence, cwd = root) {
  const shell = process.platform === 'win32';
  const { status, stdout, stderr } = spawnSync(command, args, {
    cwd,
    encoding: 'utf8',
    maxBuffer: 2 ** 26,
    shell,
  });
  if (status !== 0) fail(`${stdout ?? ''}${stderr ?? ''}\n${sentence}`);
}

function areInstalled() {
  const installed = installedLockIn(packages);
  if (!existsSync(nodeIn(packages)) || !existsSync(installed)) return false;
  return readFileSync(inRoot('package-lock.json')).equals(readFileSync(installed));
}

/**
 * Installs beside the packages that are there, and exchanges them once the new ones are whole: an application that runs
 * keeps its packages, and what fails half-way changes nothing.
 */
function installPackages() {
  if (areInstalled()) return;
  const endTurn = takeTurn();
  if (areInstalled()) return endTurn();
  console.log('Installing packages …');
  const beside = inRoot('dist', 'new-packages');
  rmSync(beside, { recursive: true, force: true });
  mkdirSync(beside, { recursive: true });
  for (const file of ['package.json', 'package-lock.json', '.npmrc']) {
    if (existsSync(inRoot(file))) copyFileSync(inRoot(file), join(beside, file));
  }
  // The usual settings of careful people leave out what the project can't start without.
  const args = ['ci', '--include=dev', '--ignore-scripts=false', '--no-audit', '--no-fund', '--loglevel=error'];
  run('npm', args, 'The packages could not be installed (see above).', beside);
  const installed = join(beside, 'node_modules');
  if (!existsSync(nodeIn(installed))) {
    fail("The project's own Node is missing: npm did not run its install script, or could not download it.");
  }
  copyFileSync(join(beside, 'package-lock.json'), installedLockIn(installed));
  try {
    exchangeFolder(installed, packages);
  } catch (error) {
    fail(
      `The new packages can't take the place of the old ones. Please close Quorvane and try again. (${error.message})`,
    );
  }
  rmSync(beside, { recursive: true, force: true });
  endTurn();
}

/** Waits while another command installs packages here. A turn whose process is gone is over. */
function takeTurn() {
  const turn = inRoot('dist', 'installing-packages');
  for (let looks = 0; ; looks++) {
    try {
      mkdirSync(inRoot('dist'), { recursive: true });
      writeFileSync(turn, String(process.pid), { flag: 'wx' });
      return () => rmSync(turn, { force: true });
    } catch (error) {
      if (error.code !== 'EEXIST') fail(`The packages could not be installed: ${error.message}`);
    }
    if (isOver(turn)) rmSync(turn, { force: true });
    else if (looks === 0) console.log('Another command is installing the packages. Waiting for it …');
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, LOOK_EVERY_MS);
  }
}

function isOver(turn) {
  try {
    return !isRunning(Number(readFileSync(turn))) || Date.now() - statSync(turn).mtimeMs > LONGEST_INSTALLATION_MS;
  } catch {
    return false; // it has just ended by itself
  }
}

function isRunning(pid) {
  try {
    process.kill(pid, 0);
    return true;
  } catch ({ code }) {
    return code !== 'ESRCH';
  }
}

/** Debian as root installs what is missing; elsewhere one sentence says what to do. */
function installBrowser() {
  const browser = findBrowser();
  const debianRoot = existsSync('/etc/debian_version') && process.getuid?.() === 0;
  const missing = [
    ...(browser ? [] : ['chromium']),
    ...(debianRoot && !chineseFonts.some((font) => existsSync(font)) ? ['fonts-wqy-microhei'] : []),
  ];
  if (missing.length === 0) return browser;
  if (!debianRoot) fail('Please install Chromium, Google Chrome or Microsoft Edge, then try again.');
  console.log(`Installing ${missing.join(' and ')} …`);
  process.env.DEBIAN_FRONTEND = 'noninteractive';
  run('apt-get', ['update', '-qq'], 'The list of Debian packages could not be read (see above).');
  run('apt-get', ['install', '-y', '-qq', ...missing], `${missing.join(' and ')} could not be installed (see above).`);
  return findBrowser();
}

const [name = '', ...rest] = process.argv.slice(2);
const command = commands[name];
if (!command) fail(`There is no command "${name}". Commands: ${Object.keys(commands).join(', ')}.`);
installPackages();
const browser = command.browser ? installBrowser() : undefined;

/** Node would send even what stays on this machine to a proxy. */
const besidesProxy = [process.env.no_proxy || process.env.NO_PROXY, '127.0.0.1,localhost,::1'].filter(Boolean).join();

const child = spawn(nodeIn(packages), [inRoot(command.script), ...(command.args ?? []), ...rest], {
  stdio: 'inherit',
  env: {
    ...process.env,
    // Sources that were read once start three times as fast.
    NODE_COMPILE_CACHE: inRoot('node_modules', '.cache', 'node'),
    PATH: `${inRoot('node_modules', '.bin')}${delimiter}${process.env.PATH}`,
    NO_PROXY: besidesProxy,
    no_proxy: besidesProxy,
    // Here packages come from where this computer is set to get them.
    QUORVANE_DISABLE_CN_MIRRORS: process.env.QUORVANE_DISABLE_CN_MIRRORS ?? '1',
    ...(browser && { QUORVANE_BROWSER: browser }),
  },
});
// Ctrl+C reaches the child through the terminal; this process only waits for its end.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
  process.on(signal, () => {
    if (signal !== 'SIGINT') child.kill(signal);
  });
}
/** On Windows `ppid` stays what it was. */
const parentIsGone = () => process.ppid !== parent || !isRunning(parent);
// Whoever started this may be killed without a word to it.
setInterval(() => parentIsGone() && child.kill(), 1000).unref();
child.on('exit', (code, signal) => process.exit(signal ? 1 : (code ?? 1)));
