// Quitting in order, whatever the reason: Ctrl+C, the system's request, the last window closed, or the end of whoever
// started the application. Everybody's cleanups run first; then no child process is left, and this one ends.

import type { Logger } from '../base/log/logger.ts';
import { killAllManagedSync } from '../base/processes/managed.ts';
import { onAppWillQuit, runQuitCleanups } from '../base/quitCleanups.ts';
import type { Host } from '../host/index.ts';

/** A window that hangs must not keep the application alive. */
const PATIENCE_MS = 5000;

export function quitInOrder(host: Host, log: Pick<Logger, 'flushSync'>): void {
  const quit = () => void host.quit();
  // Ahead of those who only run the cleanups: the sweep has to be among these.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.prependListener(signal, quit);
  process.once('disconnect', quit);
  process.once('exit', () => log.flushSync());

  host.on('quit', () => {
    // Registered only now, it runs after everybody else's.
    onAppWillQuit('main-final-sweep', killAllManagedSync);
    runQuitCleanups();
    globalThis.__QUORVANE_LOADER__?.health.markCleanExit();
    setTimeout(() => process.exit(), PATIENCE_MS).unref();
    // By then the host knows that it is quitting and answers with the end of that.
    setImmediate(() => host.quit().then(endProcess));
  });
}

/** What was told to the starter leaves first. */
function endProcess(): void {
  if (process.connected) process.send?.({ ended: true }, () => process.exit());
  else process.exit();
}
