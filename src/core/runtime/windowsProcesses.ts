// The processes of a Windows computer. Which of its two listing commands is there depends on the edition.

import type { ProcessRow } from '../../base/processes/tree.ts';
import { commandOutput } from './commandOutput.ts';

const WMIC = ['process', 'get', 'CommandLine,ParentProcessId,ProcessId', '/format:csv'];
const QUERY =
  "Get-CimInstance Win32_Process | ForEach-Object { '{0},{1},{2}' -f $_.CommandLine, $_.ParentProcessId, $_.ProcessId }";

export async function listProcsWin(): Promise<ProcessRow[]> {
  const listing =
    (await commandOutput('wmic', WMIC, 3000)) ||
    (await commandOutput('powershell', ['-NoProfile', '-NonInteractive', '-Command', QUERY], 8000));
  return parseWinProcRows(listing ?? '');
}

/** Command lines hold commas too, so the numbers are read from the end. */
export function parseWinProcRows(listing: string): ProcessRow[] {
  return listing.split(/\r?\n/).flatMap((line) => {
    const row = line.trimEnd();
    const full = /^(.*),(\d+),(\d+)$/.exec(row);
    if (full) return [{ command: full[1] ?? '', ppid: Number(full[2]), pid: Number(full[3]), pgid: 0 }];
    const short = /^(.*?)[,\s]+(\d+)$/.exec(row);
    return short ? [{ command: short[1] ?? '', ppid: -1, pid: Number(short[2]), pgid: 0 }] : [];
  });
}
