// When a program ends by force, Windows takes its children along, but not what those have started. So a program notes the
// command that it runs, and whoever started the program ends what is left of it.

import { execFile } from 'node:child_process';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';

const SEARCH_MS = 10_000;

const noteOf = (program: number) => join(tmpdir(), `quorvane-command-${program}`);

/** Gives the function that takes the note away when the command is over. */
export function noteCommand(command: number, program = process.pid): () => void {
  try {
    writeFileSync(noteOf(program), String(command));
  } catch {
    // A full disk keeps no command from running.
  }
  return () => forget(program);
}

/** The command that an ended program has left, and no longer its note. */
export function takeNotedCommand(program: number): number | undefined {
  try {
    const command = Number(readFileSync(noteOf(program), 'utf8'));
    forget(program);
    return Number.isSafeInteger(command) && command > 1 ? command : undefined;
  } catch {
    return undefined; // it ran none
  }
}

const forget = (program: number) => rmSync(noteOf(program), { force: true });

/** Windows remembers by whom a process was started after that one has gone. */
export async function endLeftOnWindows(program: number): Promise<void> {
  const command = takeNotedCommand(program);
  if (command === undefined) return;
  const script = `$all = Get-CimInstance Win32_Process; $ids = @(${command})
for ($i = 0; $i -lt $ids.Count; $i++) {
  $id = $ids[$i]
  $ids += @($all | Where-Object { $_.ParentProcessId -eq $id -and $ids -notcontains $_.ProcessId } | ForEach-Object { $_.ProcessId })
}
$ids | ForEach-Object { Stop-Process -Id $_ -Force -ErrorAction SilentlyContinue }`;
  const args = ['-NoProfile', '-NonInteractive', '-Command', script];
  await promisify(execFile)('powershell', args, { timeout: SEARCH_MS, windowsHide: true }).catch(() => {});
}
