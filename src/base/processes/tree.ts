// Ends a process together with everything that it started, sparing the processes that are meant to go on. Nothing here
// throws: what can't be listed or signalled is passed over, and the rest is still done.

import { type ChildProcess, execFile, execFileSync } from 'node:child_process';
import { promisify } from 'node:util';
import { endLeftOnWindows } from './windowsLeftovers.ts';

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
  /** A negative pid addresses the whole group; the signal 0 only asks whether anybody is there, and throws if not. */
  kill(pid: number, signal: NodeJS.Signals | 0): void;
  listProcs(): readonly ProcessRow[];
  /** Holds nobody up, and gives nothing where the system can't say in time. */
  listProcsSoon(): Promise<readonly ProcessRow[]>;
  taskkillTree(pid: number): void;
  taskkillTreeSoon(pid: number): Promise<void>;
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

const LISTING = ['-A', '-ww', '-o', 'pid=,ppid=,pgid=,command='];
const LISTING_MS = 3000;
/** Somebody waits for the end of what stands still by then. */
const SOON_MS = 1000;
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
      return parsePsRows(
        attempt(() =>
          execFileSync('ps', LISTING, {
            timeout: LISTING_MS,
            maxBuffer: LISTING_BYTES,
            encoding: 'utf8',
            stdio: ['ignore', 'pipe', 'ignore'],
          }),
        ) ?? '',
      );
    },
    listProcsSoon: async () => {
      const options = { timeout: SOON_MS, killSignal: 'SIGKILL', maxBuffer: LISTING_BYTES } as const;
      return parsePsRows((await outputOf('ps', LISTING, options).catch(() => undefined))?.stdout ?? '');
    },
    taskkillTree: (pid) => {
      const options = { timeout: LISTING_MS, stdio: 'ignore', windowsHide: true } as const;
      attempt(() => execFileSync('taskkill', taskkillArgs(pid), options));
      // Where a company's rules forbid that program, at least the process itself ends.
      attempt(() => process.kill(pid, 'SIGKILL'));
    },
    taskkillTreeSoon: async (pid) => {
      await outputOf('taskkill', taskkillArgs(pid), { timeout: LISTING_MS, windowsHide: true }).catch(() => {});
      attempt(() => process.kill(pid, 'SIGKILL'));
    },
  };
}

const taskkillArgs = (pid: number) => ['/PID', String(pid), '/T', '/F'];
const outputOf = promisify(execFile);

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
  if (sys.platform === 'win32') sys.taskkillTree(rootPid);
  else signalTree(sys.listProcs(), rootPid, signal, options);
}

/** `leadsGroup`: the root is known to, whatever the listing says or leaves out. */
function signalTree(
  rows: readonly ProcessRow[],
  rootPid: number,
  signal: NodeJS.Signals,
  options: TreeOptions,
  leadsGroup = false,
): void {
  const { sys = realSystem } = options;
  const spared = new Set(resolveProtect(options));
  const root = rows.find(({ pid }) => pid === rootPid);
  // A group can outlive the process that it is named after.
  const groupLives = leadsGroup || (root ? root.pgid === rootPid : rows.some(({ pgid }) => pgid === rootPid));
  if (groupLives && !isInGroup(rows, sys.selfPid, rootPid)) attempt(() => sys.kill(-rootPid, signal));
  const groups = Map.groupBy(rows, ({ pgid }) => pgid);
  for (const pid of collectDescendants(rows, rootPid, spared)) {
    if (isUnsafePid(pid, sys)) continue;
    // What one of a group starts at this moment is in no listing.
    const isWholeGroup = groups.has(pid) && !groups.get(pid)?.some((member) => spared.has(member.pid));
    attempt(() => sys.kill(isWholeGroup ? -pid : pid, signal));
  }
  attempt(() => sys.kill(rootPid, signal));
}

/**
 * Kills a child with all that it started, or what an ended one left in its group. Holds nobody up meanwhile: the group
 * stands still at once, so that nothing gets away while the system is asked for what has left it.
 */
export async function endTree(child: ChildProcess, options: TreeOptions = {}): Promise<void> {
  const { sys = realSystem } = options;
  const { pid } = child;
  if (pid === undefined || isUnsafePid(pid, sys)) return;
  const leadsGroup = treeOwned.has(child);
  if (hasExited(child)) {
    if (sys.platform === 'win32') await endLeftOnWindows(pid);
    else if (leadsGroup && isThere(-pid, sys)) sweepGroup(await sys.listProcsSoon(), pid, options);
    return;
  }
  if (sys.platform === 'win32') return sys.taskkillTreeSoon(pid);
  if (leadsGroup) attempt(() => sys.kill(-pid, 'SIGSTOP'));
  const rows = await sys.listProcsSoon();
  // Meanwhile the pid of one without a group may have gone to somebody else.
  if (leadsGroup || !hasExited(child)) signalTree(rows, pid, 'SIGKILL', options, leadsGroup);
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
  if (sys.platform === 'win32') await endTree(child, options);
  else attempt(() => child.kill('SIGTERM'));
  if (await waitExit(child, graceMs)) {
    await endTree(child, options);
    return 'exited';
  }
  attempt(() => onEscalate?.(child.pid));
  await endTree(child, options);
  return (await waitExit(child, killWaitMs)) ? 'killed' : 'stuck';
}

/** Kills what an ended child left behind in its own process group, if anything there isn't protected. */
export function sweepGroupLeftoversSync(child: ChildProcess, options: TreeOptions = {}): void {
  const { sys = realSystem } = options;
  const { pid: group } = child;
  // Asking for the group is cheap; looking through all processes isn't.
  if (group !== undefined && treeOwned.has(child) && isThere(-group, sys)) sweepGroup(sys.listProcs(), group, options);
}

function sweepGroup(rows: readonly ProcessRow[], group: number, options: TreeOptions): void {
  const { sys = realSystem } = options;
  const spared = new Set([group, ...resolveProtect(options)]);
  if (isInGroup(rows, sys.selfPid, group)) return;
  const hasLeftovers = rows.some(({ pid, pgid }) => pgid === group && !spared.has(pid));
  // Where the system lists nothing, somebody is there all the same; only a protected one would have to be told apart.
  if (hasLeftovers || (rows.length === 0 && spared.size === 1)) attempt(() => sys.kill(-group, 'SIGKILL'));
}

function isThere(pid: number, sys: ProcTreeSys): boolean {
  try {
    sys.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

/** For the last moment, when nobody can wait any more. */
export function forceKillChildSync(child: ChildProcess, options: TreeOptions = {}): void {
  const { sys = realSystem } = options;
  const { pid } = child;
  // The pid of an ended child may belong to somebody else by now.
  if (hasExited(child)) sweepGroupLeftoversSync(child, options);
  else if (pid === undefined || isUnsafePid(pid, sys)) return;
  else if (sys.platform === 'win32') sys.taskkillTree(pid);
  else signalTree(sys.listProcs(), pid, 'SIGKILL', options, treeOwned.has(child));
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
