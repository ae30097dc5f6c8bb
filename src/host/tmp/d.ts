/*
 * Opens one window on a served page, prints how long that took and what the page sees of the
 * bridge, then quits. The browser has a fresh profile and runs headless unless the first argument
 * is `v`.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openHost } from '../index.ts';

const t = performance.now();
const host = await openHost({
  browser: '/usr/bin/chromium',
  profile: mkdtempSync(join(tmpdir(), 'host-')),
  headless: process.argv[2] !== 'v',
  serve: (a) =>
    new Response('<!doctype html><script>document.title = typeof link</script>hello ' + a, {
      headers: { 'content-type': 'text/html' },
    }),
  log: console.error,
});
const w = await host.open('/x.html', { bridge: 'globalThis.link = link;' });
console.log(performance.now() - t, w.address, w.state);
console.log(
  await w.run(
    '[document.title, typeof toMainProcess, location.origin, location.href, Object.getOwnPropertyNames(globalThis).filter(n => n.startsWith("link")), globalThis.linkError]',
  ),
);
const src = await w.run('1');
// Runs the link script once more under other names; nothing awaits it, so the pause below gives it
// time to print.
(w as any)
  .run(
    `${(await import('../pageLink.ts')).linkSource({ binding: 'zz', entry: 'e1', secret: 's', origin: 'http://quorvane.localhost', args: [] }, '')}`,
  )
  .then(console.log, console.error);
await new Promise((r) => setTimeout(r, 300));
await host.quit();
