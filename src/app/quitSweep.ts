// Quitting in order, whatever the reason: Ctrl+C, the system's request, the last window closed, or the end of whoever
// started the application. Everybody's cleanups run first; then no child process is left, and this one ends.

import { setTimeout as wait } from 'node:timers/promises';
import type { Logger } from '../base/log/logger.ts';
import { killAllManagedSync } from '../base/processes/managed.ts';
import { runQuitCleanups } from '../base/quitCleanups.ts';
import type { Host } from '../host/index.ts';

/** So long the cleanups may take to end child processes in their own way. */
const GRACE_MS = 3000;
/** By then all that may hang has been given up, and whoever starts the application again has been told to. */
const PATIENCE_MS = 30_000;

export function quitInOrder(host: Host, log: Pick<Logger, 'flushSync'>): void {
  const quit = () => void host.quit();
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, quit);
  process.once('disconnect', quit);
  process.once('exit', () => log.flushSync());

  host.on('quit', async () => {
    const cleanedUp = runQuitCleanups();
    globalThis.__QUORVANE_LOADER__?.health.markCleanExit();
    setTimeout(() => process.exit(), PATIENCE_MS).unref();
    // By then the host knows that it is quitting and answers with the end of that.
    setImmediate(() => host.quit().then(endProcess));
    await Promise.race([cleanedUp, wait(GRACE_MS)]);
    killAllManagedSync();
  });
}

/** What was told to the starter leaves first. */
function endProcess(): void {
  if (process.connected) process.send?.({ ended: true }, () => process.exit());
  else process.exit();
}
