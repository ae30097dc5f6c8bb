// The entry point of the application: publishes how it was started, then runs the main code that was chosen. A downloaded
// version that can't even be loaded is never tried again.

import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { takeKeptBrowser } from '../../host/browser/handover.ts';
import { boot, type Started } from './boot.ts';
import { createHealth } from './hotHealth.ts';
import { runModuleFromBuffer } from './hotModules.ts';
import { MAIN_ENTRY } from './hotVersions.ts';

function run({ loader, mainCode }: Started): void {
  globalThis.__QUORVANE_LOADER__ = loader;
  const { active, health, updater } = loader;
  updater?.armRescueChecks();
  if (!active || !mainCode || !updater) return void import('../main.ts');
  try {
    // Before its first line: that may end the process.
    health.markLaunched();
    runModuleFromBuffer(join(active.dir, MAIN_ENTRY), mainCode);
  } catch (error) {
    console.error('[hot-update] hot main failed to load', active.version, error);
    health.reportFailure(true);
    startWithout(createHealth(updater.root, active.version).relaunchArgs());
  }
}

/** By whoever started the application in the foreground, else on its own. */
function startWithout(args: readonly string[]): void {
  if (process.send) return void process.send({ relaunch: args }, () => process.exit(0));
  // A window that was kept for this process ends with it: the next one must not look for it.
  takeKeptBrowser();
  const [node = process.execPath, main = ''] = process.argv;
  spawn(node, [...process.execArgv, main, ...args], { detached: true, stdio: 'ignore' }).unref();
  process.exit(0);
}

run(boot());
