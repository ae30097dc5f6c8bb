// Ends services that an earlier run left behind, before a new one starts. No failure here keeps the new one from
// starting: it takes a port of its own.

import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { isPidAlive } from '../../base/processes/alive.ts';
import { killTreeSync } from '../../base/processes/tree.ts';
import { findOwnedOrphanPids, TOOLCHAIN_RE } from './ownedOrphans.ts';
import { takePidLock } from './pidLock.ts';

interface StaleServiceOptions {
  readonly stateDir: string;
  readonly deviceRoot: string;
  readonly log: Log;
  readonly protect: () => readonly number[];
}

const GRACE_MS = 1500;

const moduleRun = /(?:^|\s)-m\s+quorvane_yelvo_api\.server(?:\s|$)/;
const program = /(?:^|[\s"'])(?:[^\s"']*[\\/])?quorvane-yelvo-api(?:\.exe)?(?:[\s"']|$)/;

/** Whether this command line can be nothing but the service. */
export const isYelvoApiProcessCommand = (command = ''): boolean =>
  !TOOLCHAIN_RE.test(command) && (moduleRun.test(command) || program.test(command));

export async function reapStaleServices({ stateDir, deviceRoot, log, protect }: StaleServiceOptions): Promise<void> {
  const pidHints = takePidLock(stateDir, log);
  try {
    const spared = protect();
    const search = { kind: 'yelvo-api', roots: [deviceRoot], strictMatch: isYelvoApiProcessCommand } as const;
    const pids = await findOwnedOrphanPids({ ...search, pidHints, spared, log });
    if (pids.length === 0) return;
    for (const pid of pids) {
      log.warn('yelvo-api', '[yelvo-api] 发现旁路孤儿 uvicorn/binary，SIGTERM 回收', { pid });
      signal(pid, 'SIGTERM');
    }
    setTimeout(() => {
      for (const pid of pids) finish(pid, spared);
    }, GRACE_MS).unref();
  } catch (error) {
    log.warn('yelvo-api', '[yelvo-api] 旁路孤儿扫描失败', { message: messageOf(error) });
  }
}

function finish(pid: number, spared: readonly number[]): void {
  if (process.platform !== 'win32') killTreeSync(pid, 'SIGKILL', { protect: spared });
  else if (isPidAlive(pid)) signal(pid, 'SIGKILL');
}

function signal(pid: number, name: NodeJS.Signals): void {
  try {
    process.kill(pid, name);
  } catch {
    // It has ended by itself.
  }
}
