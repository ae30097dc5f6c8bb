// Finds messaging gateways and agent services that an earlier run of the application left behind: they have lost whoever
// started them and belong to this installation's data.

import type { Log } from '../../base/log/log.ts';
import type { ProcessRow } from '../../base/processes/tree.ts';
import { createOrphanSweepSys, type OrphanSweepSys } from './orphanSystem.ts';
import { ownershipOf } from './processOwner.ts';

export type OrphanKind = 'gateway' | 'yelvo-api';

export interface FindOptions {
  readonly kind: OrphanKind;
  /** Data folders of this installation. */
  readonly roots: readonly string[];
  readonly sys?: OrphanSweepSys;
  /** Where the system doesn't tell whose process it is, these are ours, and so are those that `strictMatch` accepts. */
  readonly pidHints?: readonly number[];
  /** What an agent started to go on: the user's own servers may look like ours. */
  readonly spared?: readonly number[];
  /** Without it, all that were found count. */
  readonly strictMatch?: (command: string) => boolean;
  readonly log?: Pick<Log, 'info'> | undefined;
}

/** Builds, tests and installations of the runtime's own code. */
export const TOOLCHAIN_RE =
  /PyInstaller|pyinstaller|pytest|\s-m\s+(?:pip|uv)\b|\buv\s+(?:pip|build)\b|gen_toolset_manifest|compileall/;

const commands: Readonly<Record<OrphanKind, RegExp>> = {
  gateway: /\bgateway\s+run\b.*--accept-hooks|\bgateway[./]run\b/,
  'yelvo-api': /\s--__serve\b|quorvane-yelvo-api|quorvane_yelvo_api\.server/,
};

const looksLike = (kind: OrphanKind, command: string) => commands[kind].test(command) && !TOOLCHAIN_RE.test(command);

export async function findOwnedOrphanPids(options: FindOptions): Promise<number[]> {
  const { kind, roots, sys = createOrphanSweepSys(), pidHints = [], spared = [], log } = options;
  const { strictMatch = () => true } = options;
  const rows = await sys.listProcs();
  const found: number[] = [];
  for (const row of rows) {
    const { pid, command } = row;
    if (
      pid <= 1 ||
      pid === sys.selfPid ||
      spared.includes(pid) ||
      !looksLike(kind, command) ||
      !isOrphaned(row, rows, sys.selfPid)
    )
      continue;
    const ownership = await ownershipOf(pid, roots, sys);
    const isUntold = ownership === 'unknown' && sys.platform === 'win32';
    if (
      (ownership === 'owned' && strictMatch(command)) ||
      (isUntold && (pidHints.includes(pid) || strictMatch(command)))
    ) {
      found.push(pid);
      continue;
    }
    const message = '[orphan-sweep] skip: cannot confirm the process belongs to this app data dir';
    log?.info('orphan-sweep', message, { kind, pid, ownership });
  }
  return found;
}

/** Ended parents leave their children to the system's first process or to the user's own one. */
export function isOrphaned({ ppid }: ProcessRow, rows: readonly ProcessRow[], selfPid: number): boolean {
  // Where the listing names no parent, it may well be alive.
  if (ppid === selfPid || ppid < 0) return false;
  const parent = rows.find(({ pid }) => pid === ppid);
  return ppid <= 1 || !parent || /^\S*\bsystemd\s+--user\b/.test(parent.command);
}
