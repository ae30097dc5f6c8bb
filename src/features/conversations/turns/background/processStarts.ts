// When processes began: a pid alone may belong to another program by now. Never fails; what the system doesn't tell is
// left out.

import { readFile } from 'node:fs/promises';
import { secondsOf } from '../../../../base/processes/backgroundPids.ts';
import { outputOf, runPowerShell } from '../../../../base/processes/systemScript.ts';

export interface ProcessStart {
  /** Seconds since 1970. */
  readonly epochSec: number;
  /** Clock ticks since the system started; only on Linux. */
  readonly ticks?: number;
}

const ON_WINDOWS = `Get-Process -Id ($env:PIDS -split ',') -ErrorAction SilentlyContinue | ForEach-Object {
  '{0} {1}' -f $_.Id, ([DateTimeOffset]$_.StartTime).ToUnixTimeMilliseconds()
}`;
/** Its place in /proc/<pid>/stat behind the program's name, which may hold blanks. */
const TICKS_FIELD = 19;

export async function processStarts(pids: readonly number[]): Promise<ReadonlyMap<number, ProcessStart>> {
  if (pids.length === 0) return new Map();
  if (process.platform === 'win32') {
    const listing = await runPowerShell(ON_WINDOWS, { env: { PIDS: pids.join(',') }, timeoutMs: 8000 });
    return new Map(
      [...listing.matchAll(/^(\d+) (\d+)\s*$/gm)].map(([, pid, ms]) => [Number(pid), { epochSec: Number(ms) / 1000 }]),
    );
  }
  const args = ['-o', 'pid=,etime=', '-p', pids.join(',')];
  const listing = await outputOf('ps', args, { env: { LC_ALL: 'C' }, timeoutMs: 5000 });
  const now = Date.now() / 1000;
  const rows = [...listing.matchAll(/^\s*(\d+)\s+(\S+)\s*$/gm)].map(async ([, pid, elapsed = '']) => {
    const ticks = await ticksOf(Number(pid));
    return [Number(pid), { epochSec: now - secondsOf(elapsed), ...(ticks !== undefined && { ticks }) }] as const;
  });
  return new Map(await Promise.all(rows));
}

async function ticksOf(pid: number): Promise<number | undefined> {
  if (process.platform !== 'linux') return undefined;
  const stat = await readFile(`/proc/${pid}/stat`, 'utf8').catch(() => '');
  const ticks = Number(stat.slice(stat.lastIndexOf(')') + 2).split(' ')[TICKS_FIELD]);
  return Number.isFinite(ticks) ? ticks : undefined;
}
