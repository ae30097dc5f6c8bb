// The first file of the main code: guards the process and opens the desktop with its splash. The rest of the code is read
// while the browser comes up, so that people see at once that the application starts and soon after can use it.

import './processGuards.ts';
import { performance } from 'node:perf_hooks';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { openDesktop } from './desktop.ts';
import { createSplashWindow } from './splash.ts';

/** What stands above. */
const firstReadMs = performance.now() - performance.nodeTiming.bootstrapComplete;

async function main(): Promise<void> {
  const desktop = await openDesktop();
  const splash = desktop.host.hasKeptWindow ? undefined : createSplashWindow(desktop);
  await nextTurn(); // the browser begins before all this code is read
  const readFrom = performance.now();
  const { start } = await import('./start.ts');
  const cost = Math.round(firstReadMs + performance.now() - readFrom);
  desktop.log.info('startup', '启动步骤: 读取代码', { cost });
  await splash;
  await start(desktop);
}

main().catch(async (error) => {
  if (error.code === 'ALREADY_RUNNING') {
    // That one shows its window.
    process.stderr.write(`${error.message}\n`);
    globalThis.__QUORVANE_LOADER__?.health.markCleanExit();
    process.exit();
  }
  globalThis.__QUORVANE_LOADER__?.health.markCrashed();
  process.stderr.write(`${error.stack}\n`);
  if (!process.argv.includes('--headless')) {
    const { sayWhyNothingStarts } = await import('./startFailure.ts');
    await sayWhyNothingStarts(error).catch(({ stack }) => process.stderr.write(`${stack}\n`));
  }
  process.exit(1);
});
