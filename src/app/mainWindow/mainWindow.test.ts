/*
 * Drives the main window in a real headless browser: opening, links, saved place, crashes and
 * hiding. One host and one MainWindow are shared by the tests, which run in order and build on
 * each other, since the crash tests depend on how often something died before. Questions and
 * outside addresses are collected in arrays instead of reaching a person or another program. Pages
 * and browser are killed as real processes, found by the temporary folder in their command line.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { existsSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { installDialogParentGuard } from '../../base/dialogs/dialogParent.ts';
import { Logger } from '../../base/log/logger.ts';
import { type Host, openHost, type Question } from '../../host/index.ts';
import type { HostWindow } from '../../host/window/window.ts';
import type { Desktop } from '../desktop.ts';
import { findInstallation } from '../installation.ts';
import { LogPush } from '../logPush.ts';
import { watchStart } from '../startTrouble.ts';
import { BackgroundWork } from './backgroundWork.ts';
import { MainWindow } from './mainWindow.ts';

const folder = mkdtempSync(join(tmpdir(), 'main-window-'));
process.env.QUORVANE_USER_DATA_DIR = folder;
const questions: Question[] = [];
const opened: string[] = [];
let host: Host;
let desktop: Desktop;
let mainWindow: MainWindow;

/**
 * Polls every 10 ms and has no limit of its own: a condition that never comes true leaves the test
 * waiting.
 */
async function until(condition: () => unknown): Promise<void> {
  while (!condition()) await wait(10);
}

before(async () => {
  // In the answer below, push returns the new length and the same length is then subtracted, which
  // gives 0, the first button.
  host = await openHost({
    browser: process.env.QUORVANE_BROWSER ?? '/usr/bin/chromium',
    profile: join(folder, 'windows'),
    headless: true,
    // Any address gets this same page, so the title "main" shows that a page was freshly loaded.
    serve: () => new Response('<!doctype html><title>main</title>', { headers: { 'content-type': 'text/html' } }),
    // The first button: load the page again.
    answer: (question) => questions.push(question) - questions.length,
    openAddress: (address) => opened.push(address) > 0,
  });
  const log = new Logger({ logDir: join(folder, 'logs') });
  const quitting = new AbortController().signal;
  desktop = { host, log, logPush: new LogPush(), quitting, installation: findInstallation('Quorvane') };
  mainWindow = new MainWindow(desktop);
  installDialogParentGuard(host, mainWindow.current);
  // Two calls at the same time on purpose; the first test then expects a single window.
  await Promise.all([mainWindow.show(), mainWindow.show()]);
});
after(() => host.quit());

const run = <T>(script: string) => mainWindow.current()?.run<T>(script);

test('asked for twice at once, one window comes up', () => {
  assert.equal(host.windows.size, 1);
});

test('links that people follow open outside; what scripts want to open, or our own addresses, do not', async () => {
  // Must leave no trace in opened; the exact comparison at the end of the test would show it.
  await run(`location.href = 'https://example.com/script'`);
  const followed: string[] = [];
  mainWindow.current()?.on('followed', (address) => followed.push(address));
  // The two addresses that must stay inside come first, so they have been handled by the time the
  // later ones are seen in opened.
  for (const address of ['/own.html', 'ftp://example.com/', 'mailto:ann@example.com', 'https://example.com/a']) {
    // Soon after another one a click counts for nothing.
    while (!followed.some((one) => one.endsWith(address))) {
      await run(`open('${address}')`);
      await wait(100);
    }
  }
  const outside = ['mailto:ann@example.com', 'https://example.com/a'];
  await until(() => outside.every((address) => opened.includes(address)));
  // Repeated attempts can open an address more than once, so duplicates are dropped before
  // comparing.
  assert.deepEqual([...new Set(opened)], outside);
});

test('the place of the window is remembered', async () => {
  // The file appears with a delay, as saving waits 400 ms after the last change of the window.
  await mainWindow.current()?.setBounds({ width: 1000, height: 700 });
  await until(() => existsSync(join(folder, 'window-state.json')));
});

test('a window that had to come before the start was through loads its page again then', async () => {
  const early = new MainWindow(desktop);
  const watch = watchStart(desktop, early, 0);
  await until(() => early.current());
  // A title set by script doesn't survive a reload, so finding "main" after succeeded proves that
  // the page was loaded again.
  await early.current()?.run('document.title = "early"');
  await watch.succeeded();
  assert.equal(await early.current()?.run('document.title'), 'main');
  // Left open, this window's page would fall to killPage as well, which doesn't tell windows
  // apart.
  await early.current()?.close();
});

/** Ends the process of the page; resolves when a page is there again. */
async function killPage(): Promise<void> {
  // The listener has to be there before the kill, or a quick reload could be missed and the wait
  // would never end.
  const back = new Promise<void>((resolve) => mainWindow.current()?.on('loaded', resolve));
  const processes = execFileSync('ps', ['-axwwo', 'pid=,args='], { encoding: 'utf8' }).split('\n');
  for (const line of processes) {
    // The browser's profile lies in the folder, so other browsers on the computer are spared. The
    // process number opens the line, and parseInt stops after it.
    if (line.includes('--type=renderer') && line.includes(folder)) process.kill(Number.parseInt(line, 10), 'SIGKILL');
  }
  await back;
}

test('a page that dies comes back by itself; when it dies again, the user decides', async () => {
  await killPage();
  assert.equal(await run('document.title'), 'main');
  assert.equal(questions.length, 0);
  // The second death brings the question; the automatic answer 0 picks the reload button, so the
  // page returns here too.
  await killPage();
  await until(() => mainWindow.current()?.address.endsWith('/index.html'));
  assert.deepEqual(questions[0]?.buttons, ['重新加载', '打开日志目录', '退出应用']);
  // The browser has an address before it has its page.
  while ((await run('document.title')?.catch(() => '')) !== 'main') await wait(10);
});

test('closed while work is going on, the window is only out of sight', async () => {
  // No ask function is passed, so the question takes the usual way through askUser and ends up in
  // questions. Answer 0 means going on in the background, which hides the window.
  const work = new BackgroundWork({ log: desktop.log });
  const window = mainWindow.current() as HostWindow;
  await window.reload();
  work.installBackgroundCloseGuard(window);
  work.follow({ phase: 'working', activeCount: 1, waitingCount: 0, updatedAt: 0, sessions: [] });
  await run('document.title'); // by then the page has heard of it
  // As the browser does it for the user.
  window.devtools('Page.close').catch(() => {});
  await until(() => !window.state.visible);
  assert.equal(questions.at(-1)?.buttons[0], '继续在后台工作');
  // Showing must bring back the hidden window itself, with its page, instead of opening a second
  // one.
  await mainWindow.show();
  assert.equal(mainWindow.current(), window);
  await until(() => window.state.visible);
});

test('when the browser goes down again and again, the user is asked as well', async () => {
  const asked = questions.length;
  // The test itself connects the loss of all windows with comeBack. It disconnects this at the
  // end, so that the final quit doesn't bring a window back.
  const off = host.on('closed-all', () => mainWindow.comeBack());
  const processes = execFileSync('ps', ['-axwwo', 'pid=,args='], { encoding: 'utf8' }).split('\n');
  for (const line of processes) {
    // Child processes of the browser carry a --type= argument. The one without it is the browser
    // itself, and its end takes all windows along.
    if (line.includes(folder) && !line.includes('--type=')) process.kill(Number.parseInt(line, 10), 'SIGKILL');
  }
  await until(() => questions.length > asked);
  await until(() => mainWindow.current()?.address.endsWith('/index.html'));
  off();
});
