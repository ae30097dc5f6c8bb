// `npm start`: the local cloud and the application. This process owns what it starts: the application again in the
// foreground when it asks for a relaunch, and at the end nothing is left running. Without a display it plays one chat.

import { type ChildProcess, spawn } from 'node:child_process';
import { dirname, join } from 'node:path';
import { layOutAgent } from '../agent/layout.ts';
import { buildPages } from './pages.ts';

const root = dirname(import.meta.dirname);
const cloudAddress = 'http://127.0.0.1:17380';
const running = new Set<ChildProcess>();
/** Whoever started this wants it to end, perhaps while the pages are built or between two starts of the application. */
let isOver = false;

function start(script: string, args: readonly string[] = []): ChildProcess {
  const child = spawn(process.execPath, [join(root, script), ...args], {
    stdio: ['inherit', 'inherit', 'inherit', 'ipc'],
  });
  running.add(child);
  child.on('exit', () => running.delete(child));
  return child;
}

const ended = (child: ChildProcess) =>
  new Promise<number>((resolve) => child.on('exit', (code, signal) => resolve(signal ? 1 : (code ?? 1))));

const cloudAnswers = () =>
  fetch(cloudAddress).then(
    () => true,
    () => false,
  );

/** The application tells over this channel that it wants to be started again, and with which arguments. */
async function runApplication(args: readonly string[]): Promise<number> {
  if (isOver) return 1;
  const child = start('src/app/boot/loader.ts', args);
  let again: readonly string[] | undefined;
  child.on('message', (message: { relaunch?: string[] }) => {
    again = message.relaunch ?? again;
  });
  const code = await ended(child);
  return again ? runApplication(again) : code;
}

async function showApplication(): Promise<void> {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => {
      isOver = true;
      // On Windows the console tells them too, and a signal from here would end them before they have cleaned up.
      if (process.platform === 'win32') return;
      for (const child of running) child.kill(signal);
    });
  }
  layOutAgent();
  const [, ownCloud] = await Promise.all([
    buildPages(),
    cloudAnswers().then((answers) => (answers ? undefined : start('cloud/main.ts'))),
  ]);
  process.exitCode = await runApplication(process.argv.slice(2));
  ownCloud?.kill('SIGTERM');
}

const { DISPLAY, WAYLAND_DISPLAY } = process.env;
if (process.platform !== 'linux' || DISPLAY || WAYLAND_DISPLAY || process.argv.includes('--headless')) {
  await showApplication();
} else {
  console.log('There is no display here, so one chat is played without it. `npm run try -- "message"` plays yours.');
  const { playChat } = await import('./try.ts');
  await playChat('Hello! What can you do for me?');
}
