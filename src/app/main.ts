// The first file of the main code: guards the process and opens the desktop with its splash. The rest of the code is read
// while the browser comes up, so that people see at once that the application starts and soon after can use it.

import './processGuards.ts';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { openDesktop } from './desktop.ts';
import { createSplashWindow } from './splash.ts';

async function main(): Promise<void> {
  const desktop = await openDesktop();
  const splash = createSplashWindow(desktop);
  await nextTurn(); // the browser begins before all this code is read
  const { start } = await import('./start.ts');
  await splash;
  await start(desktop);
}

main().catch((error) => {
  // There is no window to say it in, or the application runs already and shows its own.
  process.stderr.write(`${error.code === 'ALREADY_RUNNING' ? error.message : error.stack}\n`);
  process.exit(error.code === 'ALREADY_RUNNING' ? 0 : 1);
});
