// Lets the disk fail at each step of a piece of work in turn, so that tests can show what the next start makes of it.

import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';

const changes = ['copyFileSync', 'linkSync', 'mkdirSync', 'openSync', 'renameSync', 'rmSync', 'writeFileSync'] as const;

/**
 * Runs `work` with the change of this number failing, alone or with all that follow, as when the process is killed there.
 * False when `work` makes no such change any more.
 */
export function interruptAt(step: number, failing: 'once' | 'fromThere', work: () => void): boolean {
  const originals = changes.map((name) => [name, fs[name]] as const);
  let done = 0;
  for (const [name, original] of originals) {
    const guarded = (...args: unknown[]) => {
      const isChange = name !== 'openSync' || args[1] === 'w';
      if (isChange) done += 1;
      if (isChange && (done === step || (failing === 'fromThere' && done > step))) {
        throw Object.assign(new Error('ENOSPC: no space left on device'), { code: 'ENOSPC' });
      }
      return Reflect.apply(original, fs, args);
    };
    Object.assign(fs, { [name]: guarded });
  }
  syncBuiltinESMExports();
  try {
    work();
  } catch {
    // The next start is what counts.
  } finally {
    Object.assign(fs, Object.fromEntries(originals));
    syncBuiltinESMExports();
  }
  return done >= step;
}
