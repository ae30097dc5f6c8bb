/*
 * Logs in which order a new page answers debugging commands while the request for its document is
 * held back. The callback sets up each target that is found waiting; the main part then opens two
 * more windows from the first target, one without an opener and one with, so that their logs can
 * be compared.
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
/**
 * Filled by the callback below; the main part needs the first entry.
 */
const targets: any[] = [];
const b = await startBrowser(
  {
    program: '/usr/bin/chromium',
    profile: mkdtempSync(join(tmpdir(), 'host-')),
    headless: process.argv[2] !== 'v',
    address: 'http://quorvane.localhost/@start',
    hosts: server.hosts,
  },
  async (target) => {
    targets.push(target);
    log('found', target.waiting);
    if (!target.waiting) return;
    const { session } = target;
    let pausedId: any;
    session.on('Fetch.requestPaused', (p: any) => {
      log('paused', p.request.url);
      pausedId = p;
    });
    // Sent without waiting for one another, so the log shows the order of the answers. The second
    // script is registered after the page was told to run.
    for (const [m, p] of [
      ['Fetch.enable', { patterns: [{ resourceType: 'Document' }] }],
      ['Page.enable'],
      ['Runtime.enable'],
      ['Runtime.addBinding', { name: 'xx' }],
      ['Browser.getWindowForTarget'],
      ['Page.addScriptToEvaluateOnNewDocument', { source: '1' }],
      ['Runtime.runIfWaitingForDebugger'],
      ['Page.addScriptToEvaluateOnNewDocument', { source: 'document.title="script "+typeof xx' }],
    ] as any)
      session.send(m, p).then(
        () => log('answered', m),
        (e: any) => log(m, e.message),
      );
    // Holds the document back for 700 ms; the look at its title and text follows 300 ms later.
    setTimeout(async () => {
      log('continue');
      session.send('Fetch.continueRequest', { requestId: pausedId.requestId });
    }, 700);
    setTimeout(
      async () =>
        log(
          (await session.send('Runtime.evaluate', { expression: 'document.title + document.body.textContent' })).result,
        ),
      1000,
    );
  },
);
await new Promise((r) => setTimeout(r, 800));
/**
 * `userGesture` makes the call count as the user's, else the popup blocker could stop `open`.
 */
const run = (s: any, e: string) => s.send('Runtime.evaluate', { expression: e, userGesture: true });
log('open');
await run(targets[0].session, `void open('http://quorvane.localhost/@x','_blank','popup,noopener')`);
await new Promise((r) => setTimeout(r, 1500));
log('open with opener');
await run(targets[0].session, `void open('http://quorvane.localhost/@x','_blank','popup')`);
await new Promise((r) => setTimeout(r, 1500));
await b.close();
server.close();
