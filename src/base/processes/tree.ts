// Ends a process together with everything that it started, sparing the processes that are meant to go on. Nothing here
// throws: what can't be listed or signalled is passed over, and the rest is still done.

import { type ChildProcess, execFileSync } from 'node:child_process';

export interface ProcessRow {
  readonly pid: number;
  /** -1 where the listing gives none. */
  readonly ppid: number;
  /** The process group; 0 on Windows, which has none. */
  readonly pgid: number;
  readonly command: string;
}

/** What this module does to the system, so that tests can play a process table. */
export interface ProcTreeSys {
  readonly platform: NodeJS.Platform;
  readonly selfPid: number;
  readonly parentPid: number;
  /** A negative pid addresses the whole group. */
  kill(pid: number, signal: NodeJS.Signals): void;
  listProcs(): readonly ProcessRow[];
  taskkillTree(pid: number): void;
}

export interface TreeOptions {
  readonly sys?: ProcTreeSys;
  /** Processes that a kill must not descend into. */
  readonly protect?: readonly number[] | (() => readonly number[]);
}

export interface TerminateOptions extends TreeOptions {
  readonly graceMs: number;
  readonly killWaitMs?: number;
  /** Called once, before the forced kill. */
  readonly onEscalate?: (pid: number | undefined) => void;
}

export type TerminateOutcome = 'already-exited' | 'exited' | 'killed' | 'stuck';

const LISTING_MS = 3000;
const LISTING_BYTES = 32 * 1024 * 1024;
const KILL_WAIT_MS = 1000;

/** Children that were started as leaders of their own process group: nothing of ours but their offspring is in it. */
export const treeOwned = new WeakSet<ChildProcess>();

export function createProcTreeSys(): ProcTreeSys {
  return {
    platform: process.platform,
    selfPid: process.pid,
    parentPid: process.ppid,
    kill: (pid, signal) => process.kill(pid, signal),
    listProcs: () => {
      if (process.platform === 'win32') return [];
      const args = ['-A', '-ww', '-o', 'pid=,ppid=,pgid=,command='];
      return parsePsRows(
        attempt(() =>
          execFileSync('ps', args, {
            timeout: LISTING_MS,
            maxBuffer: LISTING_BYTES,
            encoding: 'utf8',
            stdio: ['ignore', 'pipe', 'ignore'],
          }),
        ) ?? '',
      );
    },
    taskkillTree: (pid) => {
      const args = ['/PID', String(pid), '/T', '/F'];
      attempt(() => execFileSync('taskkill', args, { timeout: LISTING_MS, stdio: 'ignore', windowsHide: true }));
      // Where a company's rules forbid that program, at least the process itself ends.
      attempt(() => process.kill(pid, 'SIGKILL'));
    },
  };
}

const realSystem = createProcTreeSys();

export function parsePsRows(listing: string): ProcessRow[] {
  return [...listing.matchAll(/^\s*(\d+)\s+(\d+)\s+(\d+)\s*(.*)$/gm)].map(([, pid, ppid, pgid, command = '']) => ({
    pid: Number(pid),
    ppid: Number(ppid),
    pgid: Number(pgid),
    command,
  }));
}

/** All children of the root first, then theirs. What lies below a protected process is spared with it. */
export function collectDescendants(
  rows: readonly ProcessRow[],
  rootPid: number,
  protectedPids: ReadonlySet<number> = new Set(),
): number[] {
  const children = Map.groupBy(rows, ({ ppid }) => ppid);
  const seen = new Set([rootPid]);
  const found: number[] = [];
  for (const parent of seen) {
    for (const { pid } of children.get(parent) ?? []) {
      if (seen.has(pid) || protectedPids.has(pid)) continue;
      seen.add(pid);
      found.push(pid);
    }
  }
  return found;
}

export function killTreeSync(rootPid: number, signal: NodeJS.Signals, options: TreeOptions = {}): void {
  const { sys = realSystem } = options;
  if (isUnsafePid(rootPid, sys)) return;
  if (sys.platform === 'win32') {
    sys.taskkillTree(rootPid);
    return;
  }
  const rows = sys.listProcs();
  const descendants = collectDescendants(rows, rootPid, new Set(resolveProtect(options)));
  const root = rows.find(({ pid }) => pid === rootPid);
  // A group can outlive the process that it is named after.
  const groupLives = root ? root.pgid === rootPid : rows.some(({ pgid }) => pgid === rootPid);
  const targets = descendants.filter((pid) => !isUnsafePid(pid, sys));
  if (groupLives && !isInGroup(rows, sys.selfPid, rootPid)) targets.unshift(-rootPid);
  for (const pid of [...targets, rootPid]) attempt(() => sys.kill(pid, signal));
}

export const hasExited = ({ exitCode, signalCode }: ChildProcess): boolean => exitCode !== null || signalCode !== null;

/** True when the child has exited within this time. */
export function waitExit(child: ChildProcess, milliseconds: number): Promise<boolean> {
  if (hasExited(child)) return Promise.resolve(true);
  return new Promise((resolve) => {
    const settle = () => {
      clearTimeout(timer);
      child.off('exit', settle);
      resolve(hasExited(child));
    };
    const timer = setTimeout(settle, Math.max(0, milliseconds));
    child.on('exit', settle);
  });
}

/** Asks the child to end, and after the grace period kills it with all that it started. */
export async function terminateChild(child: ChildProcess, options: TerminateOptions): Promise<TerminateOutcome> {
  const { graceMs, killWaitMs = KILL_WAIT_MS, onEscalate, sys = realSystem } = options;
  if (hasExited(child)) return 'already-exited';
  // Windows can't ask: it would end the child at once, and leave running what that started.
  if (sys.platform === 'win32') forceKillChildSync(child, options);
  else attempt(() => child.kill('SIGTERM'));
  if (await waitExit(child, graceMs)) {
    sweepGroupLeftoversSync(child, options);
    return 'exited';
  }
  attempt(() => onEscalate?.(child.pid));
  forceKillChildSync(child, options);
  return (await waitExit(child, killWaitMs)) ? 'killed' : 'stuck';
}

/** Kills what an ended child left behind in its own process group, if anything there isn't protected. */
export function sweepGroupLeftoversSync(child: ChildProcess, options: TreeOptions = {}): void {
  const { sys = realSystem } = options;
  const { pid: group } = child;
  if (group === undefined || !treeOwned.has(child) || sys.platform === 'win32') return;
  const spared = new Set([group, ...resolveProtect(options)]);
  const rows = sys.listProcs();
  if (isInGroup(rows, sys.selfPid, group)) return;
  const hasLeftovers = rows.some(({ pid, pgid }) => pgid === group && !spared.has(pid));
  if (hasLeftovers) attempt(() => sys.kill(-group, 'SIGKILL'));
}

export function forceKillChildSync(child: ChildProcess, options: TreeOptions = {}): void {
  // The pid of an ended child may belong to somebody else by now.
  if (hasExited(child)) sweepGroupLeftoversSync(child, options);
  else if (child.pid !== undefined) killTreeSync(child.pid, 'SIGKILL', options);
}

/** Never signal the system's first processes, ourselves or whoever started us. */
function isUnsafePid(pid: number, { selfPid, parentPid }: ProcTreeSys): boolean {
  return !Number.isSafeInteger(pid) || pid < 2 || pid === selfPid || pid === parentPid;
}

const isInGroup = (rows: readonly ProcessRow[], member: number, group: number) =>
  rows.some(({ pid, pgid }) => pid === member && pgid === group);

function resolveProtect({ protect = [] }: TreeOptions): readonly number[] {
  return typeof protect === 'function' ? (attempt(protect) ?? []) : protect;
}

/** Ending processes is a matter of doing what can still be done. */
function attempt<T>(action: () => T): T | undefined {
  try {
    return action();
  } catch {
    return undefined;
  }
}
