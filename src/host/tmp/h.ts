/*
 * Logs what happens to windows made with `Target.createTarget`, first at a served address and then
 * at `about:blank`. Targets found waiting get their listeners before they are told to run, so that
 * no early event is missed. The main part just creates windows and pauses long enough for the log
 * to fill.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startBrowser } from '../browser.ts';
import { openPageServer } from '../pageServer.ts';

const t = performance.now();
const log = (...a: any[]) => console.log((performance.now() - t).toFixed(0), ...a);
const server = await openPageServer(
  (a) => new Response('<!doctype html>hello ' + a, { headers: { 'content-type': 'text/html' } }),
  log,
);
const b = await startBrowser(
  {
    program: '/usr/bin/chromium',
    profile: mkdtempSync(join(tmpdir(), 'host-')),
    headless: process.argv[2] !== 'v',
    address: 'http://quorvane.localhost/@start',
    hosts: server.hosts,
  },
  async (target) => {
    log('found', target.waiting);
    if (!target.waiting) return;
    const { session } = target;
    target.onClosed(() => log('closed'));
    // The request is logged but not continued, so its document doesn't arrive. The comparison
    // shows whether the frame's id is also the target's.
    session.on('Fetch.requestPaused', (p: any) => {
      log('paused', p.request.url, p.frameId === target.id);
    });
    session.on('Page.loadEventFired', (p: any) => {
      log('load');
    });
    session.on('Page.frameNavigated', (p: any) => {
      log('navigated', p.frame.url);
    });
    for (const [m, p] of [
      ['Fetch.enable', { patterns: [{ resourceType: 'Document' }] }],
      ['Page.enable'],
      ['Runtime.runIfWaitingForDebugger'],
    ] as any)
      session.send(m, p).then(
        () => log('answered', m),
        (e: any) => log(m, e.message),
      );
  },
);
await new Promise((r) => setTimeout(r, 800));
log('create');
// Not awaited, so the answer or the error is logged whenever it comes, even if the held request
// delays it.
b.send('Target.createTarget', { url: 'http://quorvane.localhost/@start', newWindow: true }).then(log, log);
await new Promise((r) => setTimeout(r, 2500));
log('create blank');
const { targetId } = await b.send('Target.createTarget', { url: 'about:blank', newWindow: true });
log(targetId);
await new Promise((r) => setTimeout(r, 2500));
await b.close();
server.close();
