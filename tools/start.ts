// `npm start`: the application with a local cloud of its own, or the one that QUORVANE_CLOUD_URL names. This process owns
// what it starts: the application again in the foreground when it asks for a relaunch, and at the end nothing is left
// running. Without a display it plays one chat.

import { type ChildProcess, spawn } from 'node:child_process';
import { cloudVariables } from '../cloud/addresses.ts';
import { startUsualCloud } from '../cloud/usualCloud.ts';
import { type KeptWindow, startWithWindow, windowKeptBy } from '../src/host/browser/handover.ts';
import { build } from './build.ts';

const running = new Set<ChildProcess>();
/** Whoever started this wants it to end, perhaps while the pages are built or between two starts of the application. */
let isOver = false;

function start(program: string, args: readonly string[], kept?: KeptWindow): ChildProcess {
  const child = startWithWindow(kept, ['inherit', 'inherit', 'inherit', 'ipc'], (stdio, variables) =>
    spawn(process.execPath, [program, ...args], {
      stdio: [...stdio],
      env: { ...process.env, ...variables },
    }),
  );
  running.add(child);
  child.on('exit', () => running.delete(child));
  return child;
}

const ended = (child: ChildProcess) =>
  new Promise<number>((resolve) => child.on('exit', (code, signal) => resolve(signal ? 1 : (code ?? 1))));

/** The application tells over this channel that it wants to be started again, with which arguments and which window. */
async function runApplication(program: string, args: readonly string[], kept?: KeptWindow): Promise<number> {
  if (isOver) return 1;
  const child = start(program, args, kept);
  const keptWindow = windowKeptBy(child);
  let again: readonly string[] | undefined;
  child.on('message', (message: { relaunch?: string[] }) => {
    again = message.relaunch ?? again;
  });
  const code = await ended(child);
  return again ? runApplication(program, again, keptWindow()) : code;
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
  const { env } = process;
  const ownCloud = env.QUORVANE_CLOUD_URL ? undefined : await startUsualCloud();
  const cloudUrl = ownCloud?.url ?? env.QUORVANE_CLOUD_URL ?? '';
  Object.assign(env, cloudVariables(cloudUrl, env.QUORVANE_RELAY_BASE_URL));
  const program = await build();
  process.exitCode = await runApplication(program, process.argv.slice(2));
  await ownCloud?.close();
}

const { DISPLAY, WAYLAND_DISPLAY } = process.env;
if (process.platform !== 'linux' || DISPLAY || WAYLAND_DISPLAY || process.argv.includes('--headless')) {
  await showApplication();
} else {
  console.log('There is no display here, so one chat is played without it. `npm run try -- "message"` plays yours.');
  const { playChat } = await import('./try.ts');
  await playChat('Hello! What can you do for me?');
}
