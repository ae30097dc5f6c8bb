// Supervised children: started as leaders of their own process group, killed with all that they started when the
// application quits, and ended by a small watchdog when the application dies without quitting.

import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';
import { spawnWithWinCmdCompat } from '../childProcess.ts';
import { createProcTreeSys, forceKillChildSync, hasExited, type TreeOptions, treeOwned } from './tree.ts';
import { noteCommand, takeNotedCommand } from './windowsLeftovers.ts';

interface Managed {
  readonly child: ChildProcess;
  readonly protect: TreeOptions['protect'];
}

type Spawn = (command: string, args: readonly string[], options: SpawnOptions) => ChildProcess;

const managed = new Set<Managed>();

/** `protect` names what may go on after the child and the application have ended. */
export function launchManaged(
  command: string,
  args: readonly string[],
  { protect, ...options }: SpawnOptions & Pick<TreeOptions, 'protect'> = {},
): ChildProcess {
  const ownGroup = process.platform !== 'win32';
  const child = spawnWithWinCmdCompat(command, args, { ...options, detached: ownGroup });
  const entry = { child, protect };
  managed.add(entry);
  if (ownGroup) treeOwned.add(child);
  // Of an earlier program with the same number.
  else if (child.pid !== undefined) takeNotedCommand(child.pid);
  child.once('exit', () => managed.delete(entry));
  child.once('error', () => {
    if (child.pid === undefined) managed.delete(entry);
  });
  return child;
}

/**
 * Ends the child with all that it started when this process is gone, whatever ended it. A small shell waits for that: its
 * input closes with us. Gives the function that lets the child go.
 */
export function endWithUs(child: ChildProcess): () => void {
  if (child.pid === undefined) return () => {};
  if (process.platform === 'win32') return noteCommand(child.pid);
  const script = `read -r word || kill -s KILL -- -${child.pid}`;
  const guard = spawn('/bin/sh', ['-c', script], { detached: true, stdio: ['pipe', 'ignore', 'ignore'] });
  // Without it a child is one safety poorer, no more.
  guard.on('error', () => {});
  guard.stdin.on('error', () => {});
  guard.unref();
  return () => guard.stdin.end('go\n');
}

/** The last step of quitting. */
export function killAllManagedSync(): void {
  if (managed.size === 0) return;
  const system = createProcTreeSys();
  const rows = system.listProcs();
  const sys = { ...system, listProcs: () => rows };
  for (const { child, protect } of managed) forceKillChildSync(child, { protect, sys });
}

/**
 * Starts a small process that kills the children still alive after this time, even when the application is gone by
 * then. Gives their pids.
 */
export function armDetachedReaper(delayMs: number, start: Spawn = spawn): number[] {
  if (process.platform === 'win32') return [];
  const pids = [...managed].flatMap(({ child }) =>
    child.pid && child.pid > 1 && !hasExited(child) ? [child.pid] : [],
  );
  if (pids.length > 0) startDetached(start, '/bin/sh', ['-c', buildReaperScript(pids, delayMs / 1000)]);
  return pids;
}

/** Makes sure that a child doesn't outlive the application. True when the watchdog was started. */
export function armParentWatchdog(childPid: number, start: Spawn = spawn): boolean {
  if (!Number.isSafeInteger(childPid) || childPid < 2) return false;
  return process.platform === 'win32'
    ? startDetached(start, process.execPath, ['-e', buildParentWatchdogWinScript(process.pid, childPid)])
    : startDetached(start, '/bin/sh', ['-c', buildParentWatchdogShScript(process.pid, childPid)]);
}

function startDetached(start: Spawn, command: string, args: readonly string[]): boolean {
  try {
    const helper = start(command, args, { detached: true, stdio: 'ignore', windowsHide: true });
    // A helper that doesn't come up is one safety less, not a failure of the child.
    helper.on('error', () => {});
    helper.unref();
    return true;
  } catch {
    return false;
  }
}

const buildReaperScript = (pids: readonly number[], delaySeconds: number) => `sleep ${delaySeconds}
for pid in ${pids.join(' ')}; do
  kill -0 $pid 2>/dev/null || continue
  kill -s KILL -- -$pid 2>/dev/null
  kill -s KILL $pid 2>/dev/null
done`;

export function buildParentWatchdogShScript(parentPid: number, childPid: number): string {
  const [parent, child] = [Math.floor(parentPid), Math.floor(childPid)];
  return `while kill -0 ${child} 2>/dev/null; do
  if kill -0 ${parent} 2>/dev/null; then sleep 2; continue; fi
  kill -s TERM ${child} 2>/dev/null
  for second in 1 2 3 4 5; do kill -0 ${child} 2>/dev/null || break; sleep 1; done
  kill -s KILL -- -${child} 2>/dev/null
  kill -s KILL ${child} 2>/dev/null
  exit 0
done
exit 0`;
}

export function buildParentWatchdogWinScript(parentPid: number, childPid: number): string {
  const [parent, child] = [Math.floor(parentPid), Math.floor(childPid)];
  return `const { spawnSync } = require('node:child_process');
const alive = (pid) => { try { process.kill(pid, 0); return true; } catch (error) { return error.code === 'EPERM'; } };
setInterval(() => {
  if (!alive(${child})) process.exit(0);
  if (alive(${parent})) return;
  spawnSync('taskkill', ['/PID', '${child}', '/T', '/F'], { windowsHide: true, stdio: 'ignore' });
  process.exit(0);
}, 2000);`;
}
