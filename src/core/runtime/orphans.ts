// Ends what earlier runs of the application left behind on this device, together with the pid files that name it. What an
// agent started to go on beyond its turn is spared. Nothing here throws.

import { rmSync } from 'node:fs';
import type { Log } from '../../base/log/log.ts';
import { readRegisteredBackgroundPids } from '../../base/processes/backgroundPids.ts';
import { enumerateAppHomes, gatewayPidPath, readGatewayPidHints, readYelvoApiPidHints } from './appHomes.ts';
import { createOrphanSweepSys, type OrphanSweepSys } from './orphanSystem.ts';
import { findOwnedOrphanPids, type OrphanKind } from './ownedOrphans.ts';
import { pidLockPath } from './pidLock.ts';

export interface SweepOptions {
  /** The device root. */
  readonly userDataRoot: string;
  readonly sys?: OrphanSweepSys;
  readonly log?: Pick<Log, 'info' | 'warn'>;
  readonly termWaitMs?: number;
}

interface ReapTarget {
  readonly kind: OrphanKind;
  readonly pid: number;
}

export interface ReapResult extends ReapTarget {
  /** It did not end when it was asked to. */
  readonly forced: boolean;
}

const TERM_WAIT_MS = 3000;
const TERM_POLL_MS = 150;

export async function sweepOwnedOrphans(options: SweepOptions): Promise<ReapResult[]> {
  const { userDataRoot, sys = createOrphanSweepSys(), log, termWaitMs = TERM_WAIT_MS } = options;
  const { agentHomes, yelvoDirs } = enumerateAppHomes(userDataRoot);
  const spared = agentHomes.flatMap(readRegisteredBackgroundPids);
  const rows = await sys.listProcs();
  const find = async (kind: OrphanKind, pidHints: readonly number[]): Promise<ReapTarget[]> => {
    const snapshot = { ...sys, listProcs: async () => rows };
    const pids = await findOwnedOrphanPids({ kind, roots: [userDataRoot], sys: snapshot, pidHints, spared, log });
    return pids.map((pid) => ({ kind, pid }));
  };
  const gateways = await find('gateway', agentHomes.flatMap(readGatewayPidHints));
  const services = await find('yelvo-api', yelvoDirs.flatMap(readYelvoApiPidHints));
  const targets = [...gateways, ...services.filter(({ pid }) => !gateways.some((gateway) => gateway.pid === pid))];
  if (targets.length === 0) return [];

  log?.warn('orphan-sweep', '[orphan-sweep] found managed processes left over from a previous run, reaping', {
    targets,
  });
  const results = await reap(targets, spared, sys, termWaitMs);
  const isReaped = (pid: number) => targets.some((target) => target.pid === pid);
  const stale = [
    ...agentHomes.filter((home) => readGatewayPidHints(home).some(isReaped)).map(gatewayPidPath),
    ...yelvoDirs.filter((folder) => readYelvoApiPidHints(folder).some(isReaped)).map(pidLockPath),
  ];
  for (const path of stale) attempt(() => rmSync(path, { force: true }));
  log?.warn('orphan-sweep', '[orphan-sweep] reap finished', { results });
  return results;
}

async function reap(
  targets: readonly ReapTarget[],
  protect: readonly number[],
  sys: OrphanSweepSys,
  termWaitMs: number,
): Promise<ReapResult[]> {
  const isWindows = sys.platform === 'win32';
  for (const { pid } of targets) {
    attempt(() => (isWindows ? sys.killTree(pid, 'SIGKILL', protect) : sys.kill(pid, 'SIGTERM')));
  }
  for (let waited = 0; waited < termWaitMs && targets.some(({ pid }) => sys.isAlive(pid)); waited += TERM_POLL_MS) {
    await sys.sleep(TERM_POLL_MS);
  }
  return targets.map(({ kind, pid }) => {
    const forced = sys.isAlive(pid);
    // Its process group can outlive it.
    if (!isWindows) attempt(() => sys.killTree(pid, 'SIGKILL', protect));
    return { kind, pid, forced };
  });
}

/** What has ended meanwhile, or can't be ended, must not keep the others. */
function attempt(action: () => void): void {
  try {
    action();
  } catch {}
}
