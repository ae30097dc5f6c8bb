// Behind every `npm` command of this project: brings the machine into shape, then runs the real command with the
// project's own Node. Plain JavaScript, since it also runs on the Node that happens to be installed (20 or newer).
// With nothing to install it costs a few milliseconds.

import { spawn, spawnSync } from 'node:child_process';
import { copyFileSync, existsSync, readFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { findBrowser } from './browser.mjs';

/** Known before packages are installed: it may be gone by then, and its heir can't be told from it. */
const parent = process.ppid;
const root = fileURLToPath(new URL('..', import.meta.url));
const inRoot = (...parts) => join(root, ...parts);
const installedLock = inRoot('node_modules', '.installed-lock.json');
const node = inRoot('node_modules', 'node', 'bin', process.platform === 'win32' ? 'node.exe' : 'node');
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
  texts: { script: 'tools/texts.ts' },
  pending: { script: 'tools/pending.ts' },
  agent: { script: 'agent/main.ts' },
  cloud: { script: 'cloud/main.ts' },
};

function fail(sentence) {
  console.error(sentence);
  process.exit(1);
}

function run(command, args, sentence) {
  const shell = process.platform === 'win32';
  const { status, stdout, stderr } = spawnSync(command, args, {
    cwd: root,
    encoding: 'utf8',
    maxBuffer: 2 ** 26,
    shell,
  });
  if (status !== 0) fail(`${stdout ?? ''}${stderr ?? ''}\n${sentence}`);
}

function installPackages() {
  const wanted = readFileSync(inRoot('package-lock.json'));
  if (existsSync(node) && existsSync(installedLock) && wanted.equals(readFileSync(installedLock))) return;
  console.log('Installing packages …');
  run('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'], 'The packages could not be installed (see above).');
  copyFileSync(inRoot('package-lock.json'), installedLock);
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

const child = spawn(node, [inRoot(command.script), ...rest], {
  stdio: 'inherit',
  env: {
    ...process.env,
    // Sources that were read once start three times as fast.
    NODE_COMPILE_CACHE: inRoot('node_modules', '.cache', 'node'),
    PATH: `${inRoot('node_modules', '.bin')}${delimiter}${process.env.PATH}`,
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
function parentIsGone() {
  try {
    process.kill(parent, 0);
    return process.ppid !== parent;
  } catch ({ code }) {
    return code === 'ESRCH';
  }
}
// Whoever started this may be killed without a word to it.
setInterval(() => parentIsGone() && child.kill(), 1000).unref();
child.on('exit', (code, signal) => process.exit(signal ? 1 : (code ?? 1)));
