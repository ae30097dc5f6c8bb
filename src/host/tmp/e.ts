/*
 * Times the steps of opening one window on a served page and a second on inline HTML, loads other
 * HTML into the second, and lists the renderer processes before quitting.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openHost } from '../index.ts';

const t = performance.now();
const log = (...a: any[]) => console.log((performance.now() - t).toFixed(0), ...a);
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
log('one');
// Ends the run after 8 seconds even when a step never settles.
setTimeout(() => process.exit(), 8000);
const v = await host.open(
  { html: '<!doctype html>inline' },
  { bridge: 'globalThis.link = link;', bounds: { x: 5, y: 6, width: 400, height: 300 } },
);
log('two', v.address, v.state);
await v.load({ html: '<p>b' });
log('load', await v.run('document.body.textContent+typeof link'));
const { execFileSync } = await import('node:child_process');
// Lists renderers of the whole system, cut to 900 characters; the parent ids can be compared with
// this process's id.
console.log(
  execFileSync('ps', ['-axo', 'pid=,ppid=,args='])
    .toString()
    .split('\n')
    .filter((l) => l.includes('type=renderer'))
    .join('\n')
    .slice(0, 900),
  process.pid,
);
await host.quit();
log('quit');
