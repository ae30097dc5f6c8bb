/*
 * Kills a window's renderer and logs whether the host carries on: a second window must still open,
 * run a script and close, and the first must load again.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openHost } from '../index.ts';

const t = performance.now();
const profile = mkdtempSync(join(tmpdir(), 'host-'));
const log = (...a: any[]) => console.log((performance.now() - t).toFixed(0), ...a);
const host = await openHost({
  browser: '/usr/bin/chromium',
  profile,
  headless: process.argv[2] !== 'v',
  serve: (a) =>
    new Response('<!doctype html><script>document.title = typeof link</script>hello ' + a, {
      headers: { 'content-type': 'text/html' },
    }),
  log: console.error,
});
const w = await host.open('/x.html', { bridge: 'globalThis.link = link;' });
log('one');
setTimeout(() => process.exit(), 8000);
w.on('crashed', () => log('crashed'));
w.on('closed', () => log('closed'));
// The fresh profile's path stands in the command line of this run's renderers, so those of other
// browsers are spared. `parseInt` reads the process id and stops at the space after it.
for (const line of execFileSync('ps', ['-axo', 'pid=,args=']).toString().split('\n')) {
  if (line.includes('--type=renderer') && line.includes(profile)) process.kill(Number.parseInt(line, 10), 'SIGKILL');
}
// Gives the crash time to be noticed before the next window opens.
await new Promise((r) => setTimeout(r, 500));
const v = await host.open({ html: '<title>inline' });
log('two', v.address, v.state);
log(await v.run('document.title'));
await v.close();
log('closed two');
await w.reload();
log('reloaded');
await host.quit();
log('quit');
