// One run at a time for everybody who asks in the same session epoch. Whoever asks after a new sign-in never gets what
// was fetched for the previous account.

import { diagnose } from './diagnostics.ts';

/** A run that hangs this long no longer keeps a new one from starting. */
const REFRESH_LOCK_HARD_TIMEOUT_MS = 60_000;

export function sharedRun<Options extends unknown[], T>(
  name: string,
  epoch: () => number,
  run: (...options: Options) => Promise<T>,
): (...options: Options) => Promise<T> {
  let running: { readonly epoch: number; readonly result: Promise<T> } | undefined;
  return (...options) => {
    if (running?.epoch === epoch()) return running.result;
    const started = { epoch: epoch(), result: run(...options) };
    running = started;
    const release = () => {
      clearTimeout(tooLong);
      if (running === started) running = undefined;
    };
    const tooLong = setTimeout(() => {
      if (running === started) diagnose(`${name} 锁超时强制清除（已经${REFRESH_LOCK_HARD_TIMEOUT_MS}ms 未结束）`);
      release();
    }, REFRESH_LOCK_HARD_TIMEOUT_MS).unref();
    started.result.then(release, release);
    return started.result;
  };
}
