import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { startApplication } from './application.ts';
import { until } from './until.ts';

const folder = mkdtempSync(join(tmpdir(), 'browser-'));
const browser = join(folder, 'browser');
const removed = join(folder, 'removed');
const program = process.env.QUORVANE_BROWSER ?? '/usr/bin/chromium';
writeFileSync(browser, `#!/bin/sh\n[ -e '${removed}' ] && exit 1\nexec '${program}' "$@"\n`, { mode: 0o755 });
process.env.QUORVANE_BROWSER = browser;

const { processes, stop } = await startApplication();
after(stop);

test('an application whose browser is gone for good ends, since nobody could see it', async () => {
  writeFileSync(removed, '');
  for (const { pid, description } of processes()) {
    if (description.includes('--remote-debugging-pipe') && !description.includes('--type='))
      process.kill(pid, 'SIGKILL');
  }
  await until(() => processes().length === 0);
});
