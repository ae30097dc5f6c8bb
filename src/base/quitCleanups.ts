// Cleanups that run once when the application quits: by the host, by Ctrl+C or by the system's request to end.
// They run in the order in which they were registered, and none can keep the next from running.

export type Cleanup = () => unknown;

interface Entry {
  readonly name: string;
  readonly cleanup: Cleanup;
  readonly once: boolean;
}

const quitSignals = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const;

const entries: Entry[] = [];
let listensToSignals = false;
let running: Promise<unknown> | undefined;

export function onAppWillQuit(name: string, cleanup: Cleanup, { once = false } = {}): void {
  entries.push({ name, cleanup, once });
  listenToSignals();
}

/** For the host's quit; signals call it by themselves. Only the first call starts the cleanups; each gives their end. */
export function runQuitCleanups(): Promise<unknown> {
  if (running) return running;
  const { promise, resolve } = Promise.withResolvers();
  running = promise;
  resolve(Promise.all([...entries].map(run)));
  return running;
}

/** A failing cleanup must not stop the others, and nobody is left who could act on its error. */
async function run(entry: Entry): Promise<void> {
  if (entry.once) entries.splice(entries.indexOf(entry), 1);
  try {
    await entry.cleanup();
  } catch {}
}

function listenToSignals(): void {
  if (listensToSignals) return;
  listensToSignals = true;
  for (const signal of quitSignals) {
    process.once(signal, () => {
      void runQuitCleanups();
      // Listening has switched off the signal's own effect. Unless somebody else ends the process, let it end now.
      if (process.listenerCount(signal) === 0) process.kill(process.pid, signal);
    });
  }
}
