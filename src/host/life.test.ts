/*
 * Starts and ends hosts with real browser processes to check who holds a profile, what `quit`
 * leaves behind and when the application is started again. Each test takes a fresh profile below
 * one temporary folder, which goes at the end. Where a test needs to see a relaunch inside this
 * process, it passes a `relaunch` that only records the arguments. Where a process has to die or
 * hand its window on, the host runs in a child process from a script given as text, and the test
 * follows it through its output, its exit or a file.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises';
import { canKeepWindow } from './browser/handover.ts';
import { type HostOptions, openHost } from './index.ts';

const profiles = mkdtempSync(join(tmpdir(), 'host-'));
const newProfile = () => mkdtempSync(join(profiles, 'profile-'));
after(() => rmSync(profiles, { recursive: true, force: true, maxRetries: 3 }));
/**
 * Two tests put this into a child's script as JSON, which drops the function `serve`; those
 * scripts add their own. Other values must survive JSON too.
 */
const options = (profile: string): HostOptions => ({
  browser: process.env.QUORVANE_BROWSER ?? '/usr/bin/chromium',
  profile,
  headless: true,
  // The tests open inline HTML only, so there is nothing to serve.
  serve: () => new Response(null, { status: 404 }),
});

test('one process at a time uses a profile, and hears of a second start', async () => {
  const profile = newProfile();
  const host = await openHost(options(profile));
  // Subscribes before the second start, whose arguments may arrive before its refusal is seen
  // here.
  const again = new Promise((resolve) => host.on('started-again', resolve));
  await assert.rejects(openHost(options(profile)), { code: 'ALREADY_RUNNING' });
  // The second start comes from this same process, so the arguments heard are its own.
  assert.deepEqual(await again, process.argv.slice(2));
  await host.quit();
  // Opening once more shows that `quit` has given the profile back.
  await (await openHost(options(profile))).quit();
});

test('the browser ends with its last window and starts again for another one', async () => {
  const relaunched: (readonly string[])[] = [];
  const host = await openHost({ ...options(newProfile()), relaunch: (args) => relaunched.push(args) });
  const all = new Promise((resolve) => host.on('closed-all', resolve));
  // Both are asked for at once, before a browser runs; the texts then show that each window got
  // its own page.
  const windows = await Promise.all([host.open({ html: '1' }), host.open({ html: '2' })]);
  assert.deepEqual(await Promise.all(windows.map((window) => window.run('document.body.textContent'))), ['1', '2']);
  await Promise.all(windows.map((window) => window.close()));
  // False means that the browser didn't crash: it ended because its windows were closed.
  assert.equal(await all, false);
  const last = await host.open({ html: '3' });
  // Listeners of `quit` run while the windows are still open.
  host.on('quit', () => assert.equal(last.alive, true));
  // Two overlapping calls must end in a single relaunch, with the arguments of the call that had
  // some.
  await Promise.all([host.quit(['--again']), host.quit()]);
  assert.equal(last.alive, false);
  assert.deepEqual(relaunched, [['--again']]);
  await assert.rejects(host.open({ html: '4' }), { code: 'WINDOW_CLOSED' });
});

test('a page that hangs keeps the application neither from ending nor from starting again', async (context) => {
  const relaunched: (readonly string[])[] = [];
  const host = await openHost({ ...options(newProfile()), relaunch: (args) => relaunched.push(args) });
  const window = await host.open({ html: '' });
  // Only `setTimeout` is replaced. The browser and `setImmediate` go on in real time, so the loop
  // below can still let input and output through.
  context.mock.timers.enable({ apis: ['setTimeout'] });
  // The script never returns, so its promise isn't awaited, and a failure when the window goes is
  // expected.
  void window.run('for (;;);').catch(() => {});
  const ended = host.quit(['--again'], window);
  // Each round passes one real turn and 100 ms of mocked time: a patience of ten seconds would be
  // used up after 100 rounds, without the test waiting that long.
  while (relaunched.length === 0) {
    await nextTurn();
    context.mock.timers.tick(100);
  }
  await ended;
  assert.deepEqual(relaunched, [['--again']]);
});

test('a start that comes while the application quits is made up for', async () => {
  const profile = newProfile();
  const relaunched: (readonly string[])[] = [];
  const host = await openHost({ ...options(profile), relaunch: (args) => relaunched.push(args) });
  host.on('started-again', () => assert.fail('it can show no window any more'));
  // The promise is returned, so `quit` waits until the second start has been refused and the
  // profile is still held meanwhile.
  host.on('quit', () => assert.rejects(openHost(options(profile)), { code: 'ALREADY_RUNNING' }));
  await host.quit();
  // `quit` was called without arguments, yet there is a relaunch: it carries those of the refused
  // start.
  assert.deepEqual(relaunched, [process.argv.slice(2)]);
});

test('quitting ends a browser that never gets as far as a window', async () => {
  const browser = join(profiles, 'stuck');
  const started = join(profiles, 'started');
  // `exec` keeps the process number, so the number written by the shell is also that of the
  // `sleep` which takes its place.
  writeFileSync(browser, `#!/bin/sh\necho $$ > '${started}'\nexec sleep 100\n`, { mode: 0o755 });
  const host = await openHost({ ...options(newProfile()), browser });
  const opening = assert.rejects(host.open({ html: '' }), { code: 'BROWSER_NOT_STARTED' });
  // The shell creates the file before it writes the number, so existence alone isn't enough.
  while (!existsSync(started) || readFileSync(started, 'utf8') === '') await wait(10);
  await Promise.all([host.quit(), opening]);
  // Signal 0 only asks whether the process exists; ESRCH says that it's gone.
  assert.throws(() => process.kill(Number(readFileSync(started, 'utf8')), 0), { code: 'ESRCH' });
});

test('a profile of a newer browser begins anew', async () => {
  const profile = newProfile();
  // A version far above the installed one. The bookmarks file serves as a marker that must have
  // vanished after the start.
  writeFileSync(join(profile, 'Last Version'), '9999.0.0.0');
  mkdirSync(join(profile, 'Default'));
  writeFileSync(join(profile, 'Default', 'Bookmarks'), 'of a newer version');
  const host = await openHost(options(profile));
  const window = await host.open({ html: '<title>there</title>' });
  assert.equal(await window.run('document.title'), 'there');
  assert.equal(existsSync(join(profile, 'Default', 'Bookmarks')), false);
  await host.quit();
});

test('after the process was killed the next one has the profile to itself', async () => {
  const profile = newProfile();
  // The child has no file of its own to resolve a relative import from, so it gets the full
  // address of the module.
  const script = `import(${JSON.stringify(import.meta.resolve('./index.ts'))}).then(async ({ openHost }) => {
    const host = await openHost({ ...${JSON.stringify(options(profile))}, serve: () => new Response() });
    await host.open({ html: '' });
    console.log('open');
  })`;
  const killed = spawn(process.execPath, ['-e', script], { stdio: ['ignore', 'pipe', 'inherit'] });
  // The word comes only after a window has opened, so the browser is running when its host is
  // killed.
  await once(killed.stdout, 'data');
  // SIGKILL can't be caught, so the host gets no chance to tidy up.
  killed.kill('SIGKILL');
  await once(killed, 'exit');
  const host = await openHost(options(profile));
  assert.equal((await host.open({ html: '' })).alive, true);
  await host.quit();
});

test('a window to keep stays until the next process takes it over', { skip: !canKeepWindow }, async () => {
  const profile = newProfile();
  const told = join(profiles, 'told');
  // Both processes run this same script, and `hasKeptWindow` tells them apart. The first quits
  // with an empty list, which still means a relaunch, and keeps its window; the second just quits.
  const script = `import(${JSON.stringify(import.meta.resolve('./index.ts'))}).then(async ({ openHost }) => {
    const host = await openHost({ ...${JSON.stringify(options(profile))}, serve: () => new Response() });
    const title = host.hasKeptWindow ? 'later' : 'first';
    const window = await host.open({ html: '<title>' + title + '</title>' });
    fs.appendFileSync(${JSON.stringify(told)}, await window.run('document.title') + ' ' + window.id + '\\n');
    await (title === 'later' ? host.quit() : host.quit([], window));
    process.exit();
  })`;
  const first = spawn(process.execPath, ['-e', script], { stdio: 'inherit' });
  await once(first, 'exit');
  const lines = () => readFileSync(told, 'utf8').trim().split('\n');
  // The exit of the first process isn't the end: its successor isn't a child of this test and
  // shows itself only by the second line.
  while (lines().length < 2) await wait(20);
  const [before = '', after = ''] = lines();
  // With an id of 7, "first 7" becomes "later 7" and must equal the second line: a new page in the
  // same window.
  assert.deepEqual([before.replace('first', 'later'), after.startsWith('later ')], [after, true]);
});

test('a browser that does not start says why', async () => {
  const host = await openHost({ ...options(newProfile()), browser: '/nowhere/browser' });
  await assert.rejects(host.open({ html: '' }), { code: 'BROWSER_NOT_STARTED', message: /nowhere/ });
  await host.quit();
});

test('a system that lets no page run is found out; such a window is not missed', async () => {
  const browser = join(profiles, 'blocked');
  // The prefix makes the browser run `/bin/false` in place of its page processes, which end at
  // once. Without a zygote they are started as commands, so that the prefix applies.
  const start = `exec "${options('').browser}" --no-zygote --renderer-cmd-prefix=/bin/false "$@"`;
  writeFileSync(browser, `#!/bin/sh\n${start}\n`, { mode: 0o755 });
  const host = await openHost({ ...options(newProfile()), browser });
  host.on('closed-all', () => assert.fail('nobody has seen a window'));
  // The second attempt shows that a failed one leaves the host able to try again and to give the
  // same answer.
  for (let attempt = 1; attempt <= 2; attempt += 1) {
    await assert.rejects(host.open({ html: '' }), { code: 'PAGE_NOT_STARTED' });
    assert.equal(host.windows.size, 0);
  }
  await host.quit();
});
