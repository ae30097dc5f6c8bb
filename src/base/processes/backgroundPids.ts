// Processes that an agent started to go on beyond its turn, such as a development server: the list `processes.json` in the
// agent's home. Whoever ends the agent spares them.

import { execFile } from 'node:child_process';
import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { readText, replaceText } from '../files/sharedFile.ts';
import { jsonIn, type Loose, list, number, record } from '../loose.ts';

const MAX_FILE_BYTES = 5 * 1024 * 1024;
/** On a busy computer a listing takes its time. Whoever is left out ends with the agent. */
const LISTING_MS = 20_000;
/** Several agents share a home. */
const ATTEMPTS = 20;

/** None when the agent's home or its list can't be read. */
export const readRegisteredBackgroundPids = (agentHome: string | undefined): number[] =>
  (readRegisteredProcesses(agentHome) ?? []).map(({ pid }) => number(pid));

/** As the agent wrote them. Nothing when the list can't be read at the moment: that says nothing of the processes. */
export function readRegisteredProcesses(agentHome: string | undefined): readonly Loose[] | undefined {
  if (!agentHome) return [];
  const path = join(agentHome, 'processes.json');
  try {
    const file = statSync(path, { throwIfNoEntry: false });
    if (!file) return [];
    if (!file.isFile() || file.size > MAX_FILE_BYTES) return undefined;
    const stored: unknown = JSON.parse(readFileSync(path, 'utf8'));
    if (!Array.isArray(stored)) return undefined;
    return stored.map(record).filter(({ pid }) => Number.isSafeInteger(pid) && number(pid) > 1);
  } catch {
    return undefined;
  }
}

export interface BackgroundProcess {
  readonly pid: number;
  readonly command: string;
  /** Seconds since 1970. */
  readonly startedAt: number;
}

/** What is left of a process group, without what those processes started themselves. Not on Windows, which has none. */
export async function processesInGroup(group: number, now = Date.now()): Promise<readonly BackgroundProcess[]> {
  if (!isRunning(-group)) return [];
  const args = ['-A', '-ww', '-o', 'pid=,ppid=,pgid=,stat=,etime=,command='];
  const options = { timeout: LISTING_MS, maxBuffer: 32 * 1024 * 1024 };
  const listing = await promisify(execFile)('ps', args, options).catch(() => undefined);
  const rows = [...(listing?.stdout ?? '').matchAll(/^\s*(\d+)\s+(\d+)\s+(\d+)\s+([^\sZ]\S*)\s+(\S+)\s+(.*)$/gm)];
  const members = rows.filter((row) => Number(row[3]) === group);
  const pids = new Set(members.map(([, pid]) => pid));
  return members
    .filter(([, , parent]) => !pids.has(parent))
    .map(([, pid, , , , elapsed = '', command = '']) => {
      return { pid: Number(pid), command, startedAt: Math.round(now / 1000) - secondsOf(elapsed) };
    });
}

/** From "[[days-]hours:]minutes:seconds". */
export function secondsOf(elapsed: string): number {
  const [seconds = 0, minutes = 0, hours = 0, days = 0] = elapsed.split(/[-:]/).map(Number).reverse();
  return ((days * 24 + hours) * 60 + minutes) * 60 + seconds;
}

export interface Origin {
  /** The conversation's session. */
  readonly sessionId: string;
  readonly folder: string;
}

/** Adds them to the list, from which those that have ended go. Throws when it can't be written. */
export function registerBackgroundProcesses(
  agentHome: string,
  processes: readonly BackgroundProcess[],
  { sessionId, folder }: Origin,
): void {
  const added = processes.map(({ pid, command, startedAt }) => ({
    session_id: `${pid}-${startedAt}`,
    pid,
    pid_scope: 'host',
    command,
    cwd: folder,
    started_at: startedAt,
    conversation_session_id: sessionId,
    owner: { pid: process.pid },
  }));
  const path = join(agentHome, 'processes.json');
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    const stored = readText(path);
    // A damaged list names nobody any more.
    const kept = list(jsonIn(stored)).filter((entry) => isRunning(number(record(entry).pid)));
    if (replaceText(path, `${JSON.stringify([...kept, ...added], null, 2)}\n`, stored)) return;
  }
  throw new Error(`${path} is changed all the time.`);
}

/** A negative pid asks for a whole group. */
export function isRunning(pid: number): boolean {
  try {
    return pid !== 0 && process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
