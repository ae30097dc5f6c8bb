// How fast the host is beside the bare browser, for `npm run bench`. Both sides are measured in turns, so that whatever
// else the machine does slows them alike.

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startBrowser } from './browser/browser.ts';
import { type HostOptions, openHost } from './index.ts';

/**
 * Value and baseline share the unit, and the goal is relative: with `atMost` 1.3 and a baseline of
 * 500 ms, up to 650 ms will do.
 */
export interface BenchRow {
  readonly name: string;
  readonly value: number;
  readonly baseline: number;
  readonly unit: string;
  /** The goal, as a multiple of the baseline. */
  readonly atMost?: number;
  readonly atLeast?: number;
}

const STARTS = 7;
const CALL_ROUNDS = 10;
const CALLS_A_ROUND = 300;

const program = process.env.QUORVANE_BROWSER ?? '/usr/bin/chromium';
const profiles = mkdtempSync(join(tmpdir(), 'bench-'));
const newProfile = () => mkdtempSync(join(profiles, 'profile-'));
// Only synchronous work is possible on exit. The child that `hostStart` spawns loads this module
// too, so it makes and removes a folder of its own, while the profile it uses lies in its
// parent's.
process.on('exit', () => rmSync(profiles, { recursive: true, force: true, maxRetries: 3 }));
/**
 * For an even count this takes the upper of the two middle values: of 10 rounds the sixth
 * smallest. One slow outlier therefore doesn't count.
 */
const median = (times: readonly number[]) => times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)] ?? 0;
const html = { headers: { 'content-type': 'text/html' } };
/** Asks for "/painted" as soon as the page has been painted. */
const page = `<!doctype html><title>bench</title><script>
  requestAnimationFrame(() => requestAnimationFrame(() => fetch('/painted')));
</script>`;

/** From the start of the main process to its first painted page, against the browser alone. */
export async function firstPaint(): Promise<BenchRow> {
  const ours: number[] = [];
  const bare: number[] = [];
  for (let run = 0; run < STARTS; run += 1) {
    bare.push(await bareStart());
    ours.push(await hostStart());
  }
  return { name: 'first painted page', value: median(ours), baseline: median(bare), unit: 'ms', atMost: 1.3 };
}

/**
 * The clock starts once the server listens, so only the browser's start, the loading and the
 * painting are measured. It stops when the page's request for "/painted" arrives.
 */
async function bareStart(): Promise<number> {
  const painted = Promise.withResolvers<number>();
  const server = createServer((request, response) => {
    if (request.url === '/painted') painted.resolve(performance.now());
    response.writeHead(200, html.headers).end(page);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  // Chromium refuses to start as root with its sandbox on. `getuid` doesn't exist on Windows,
  // hence the optional call.
  const root = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
  const began = performance.now();
  const browser = spawn(program, ['--headless=new', `--user-data-dir=${newProfile()}`, ...root, address], {
    stdio: 'ignore',
  });
  const time = (await painted.promise) - began;
  browser.kill();
  // Waits for the exit so that this browser doesn't slow the next start.
  await once(browser, 'exit');
  server.close();
  return time;
}

/**
 * Runs this same module as a child with a profile as its argument, which leads to the block at the
 * end. The time includes starting the runtime and loading the modules.
 */
async function hostStart(): Promise<number> {
  const began = performance.now();
  const main = spawn(process.execPath, [import.meta.filename, newProfile()], { stdio: ['ignore', 'pipe', 'inherit'] });
  // The first output of any kind stops the clock, so the child must print nothing before
  // "painted".
  await once(main.stdout, 'data');
  const time = performance.now() - began;
  await once(main, 'exit');
  return time;
}

const options = (profile: string, painted: () => void = () => {}): HostOptions => ({
  browser: program,
  profile,
  headless: true,
  // Each address gets the same page; "/painted" matters only for being asked for.
  serve: (address) => {
    if (address.endsWith('/painted')) painted();
    return new Response(page, html);
  },
});

/** One request of a page and its answer, against a bare binding answered by a bare script. */
export async function pageCall(): Promise<BenchRow> {
  const host = await openHost(options(newProfile()));
  host.handle('echo', (_from, value) => value);
  const window = await host.open('/', { bridge: 'globalThis.call = (value) => link.invoke("echo", value);' });
  const bare = await bareCalls();
  // Runs unchanged on both sides, so each page must offer a global `call` that gives a promise.
  // Calls follow one another, and the result is the mean of one round trip: 300 calls in 90 ms
  // give 0.3.
  const timed = `(async () => {
    const began = performance.now();
    for (let index = 0; index < ${CALLS_A_ROUND}; index += 1) await call(index);
    return (performance.now() - began) / ${CALLS_A_ROUND};
  })()`;
  const [ours, theirs]: [number[], number[]] = [[], []];
  for (let round = 0; round < CALL_ROUNDS; round += 1) {
    theirs.push(await bare.run(timed));
    ours.push(await window.run(timed));
  }
  await Promise.all([host.quit(), bare.close()]);
  return { name: 'page calls main process', value: median(ours), baseline: median(theirs), unit: 'ms', atMost: 1.5 };
}

/**
 * Builds `call` from the browser's protocol alone: the page calls the binding `ask`, its event
 * arrives here, and an evaluated `answer(...)` settles the page's promise.
 */
async function bareCalls() {
  const address = 'data:text/html,bare';
  const start = { program, profile: newProfile(), headless: true, address: 'about:blank', bounds: {}, hosts: [] };
  const browser = await startBrowser(start, () => {});
  const { session } = browser.firstPage;
  const evaluate = (expression: string) =>
    session.send('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true });
  // Listens before navigating, or the event could pass unnoticed. The address is compared because
  // other navigations may be reported too.
  const opened = new Promise((resolve) =>
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.url === address) resolve(frame);
    }),
  );
  await session.send('Page.enable');
  await session.send('Page.navigate', { url: address });
  await opened;
  // The payload goes into the script as it is, so 5 becomes `answer(5)`: this works for the
  // numbers that the timed script sends. `answer` is a single global, so only one call may be
  // under way at a time.
  session.on('Runtime.bindingCalled', ({ payload }) => void evaluate(`answer(${payload})`));
  // Without this the browser doesn't report calls of the binding.
  await session.send('Runtime.enable');
  await session.send('Runtime.addBinding', { name: 'ask' });
  await evaluate(`globalThis.call = (value) => new Promise((resolve) => {
    globalThis.answer = resolve;
    ask(String(value));
  });`);
  return { run: async (script: string) => (await evaluate(script)).result.value as number, close: browser.close };
}

// As a program of its own this is the main process of `hostStart`.
const [, , profile] = process.argv;
// Importing the module for its measurements starts no host, nor does running it without a profile.
if (import.meta.main && profile) {
  const painted = Promise.withResolvers<void>();
  openHost(options(profile, painted.resolve)).then(async (host) => {
    // Printing waits for the paint, not for `open`; quitting waits for both.
    await Promise.all([host.open({ html: page }), painted.promise.then(() => console.log('painted'))]);
    await host.quit();
  });
}
