// Notes which process is the service, so that a later run of the application can find one that was left behind. It can
// also be found without the note, so no failure here keeps the service from starting.

import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../base/errors/messageOf.ts';
import { writeJsonAtomic } from '../../base/files/atomicWrite.ts';
import type { Log } from '../../base/log/log.ts';
import { number, record } from '../../base/loose.ts';

export const pidLockPath = (stateDir: string): string => join(stateDir, 'yelvo-api.pid');

export function writePidLock(stateDir: string, pid: number, log: Log): void {
  try {
    writeJsonAtomic(pidLockPath(stateDir), { pid, ownerPid: process.pid, startedAt: Date.now() });
  } catch (error) {
    log.warn('yelvo-api', '[yelvo-api] 写 pid lock 失败', { message: messageOf(error) });
  }
}

export function clearPidLock(stateDir: string): void {
  try {
    rmSync(pidLockPath(stateDir), { force: true });
  } catch {
    // The next start reads it and finds nobody.
  }
}

/** The process that an earlier run noted. The note goes with that, unless nobody can read it. */
export function takePidLock(stateDir: string, log: Log): number[] {
  try {
    const content = readFileSync(pidLockPath(stateDir), 'utf8').trim();
    const pid = content && number(record(JSON.parse(content)).pid);
    clearPidLock(stateDir);
    return pid && pid !== process.pid ? [pid] : [];
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') {
      log.warn('yelvo-api', '[yelvo-api] pid lock 清理失败', { message: messageOf(error) });
    }
    return [];
  }
}
