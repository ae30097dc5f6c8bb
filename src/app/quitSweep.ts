// Quitting in order, whatever the reason: Ctrl+C, the system's request, the last window closed, or the end of whoever
// started the application. Everybody's cleanups run first; then no child process is left, and the process ends.

import type { Log } from '../base/log/log.ts';
import { killAllManagedSync } from '../base/processes/managed.ts';
import { onAppWillQuit, runQuitCleanups } from '../base/quitCleanups.ts';
import type { Host } from '../host/index.ts';

/** A window that hangs must not keep the application alive. */
const PATIENCE_MS = 5000;

export function quitInOrder(host: Host, log: Pick<Log, 'info'>, finished: () => Promise<unknown>): void {
  const quit = () => void host.quit();
  // Ahead of those who only run the cleanups: the sweep has to be registered first.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.prependListener(signal, quit);
  process.once('disconnect', quit);

  host.on('quit', () => {
    log.info('startup', '应用正在退出');
    // Registered only now, it runs after everybody else's.
    onAppWillQuit('main-final-sweep', killAllManagedSync);
    runQuitCleanups();
    globalThis.__QUORVANE_LOADER__?.health.markCleanExit();
    setTimeout(() => process.exit(), PATIENCE_MS).unref();
    setImmediate(async () => {
      await host.quit();
      await finished();
      process.exit();
    });
  });
}
