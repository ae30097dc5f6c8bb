// Which Node runs the script of a command-line engine, decided once for each run of the application: the shipped one when it
// works, else the one that is installed on the computer.

import { execFile } from 'node:child_process';
import { existsSync, readdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import type { Log } from '../../../base/log/log.ts';
import { silentLog } from '../../../base/log/log.ts';
import { withoutDebugger } from '../environment.ts';
import { installedProgram } from '../installedProgram.ts';

const SOURCE = 'script-runtime';
const VERSION_MS = 3000;
/** A shipped Node with this library beside it starts on every Mac. */
const MAC_LIBRARY = /\.141\.dylib$/;

const run = promisify(execFile);
const versions = new Map<string, Promise<string | undefined>>();

/** Asked once for each executable. Nothing when it doesn't run. */
export function scriptRuntimeVersion(executable: string, timeoutMs = VERSION_MS): Promise<string | undefined> {
  const asked = versions.get(executable) ?? askVersion(executable, timeoutMs);
  versions.set(executable, asked);
  return asked;
}

async function askVersion(executable: string, timeout: number): Promise<string | undefined> {
  const options = { timeout, windowsHide: true, env: withoutDebugger(process.env) };
  const asked = run(executable, ['--version'], options);
  asked.child.stdin?.end();
  const answer = await asked.catch(() => undefined);
  const line = answer?.stdout.split('\n')[0]?.trim() ?? '';
  return /v\d+\.\d+\.\d+/.exec(line)?.[0] ?? (line || undefined);
}

let chosen: Promise<string | undefined> | undefined;

/** `locate` gives the shipped executable. */
export function probeScriptRuntime(locate: () => string | undefined, log: Log = silentLog) {
  chosen ??= chooseScriptRuntime(locate, log);
  return chosen;
}

export async function chooseScriptRuntime(
  locate: () => string | undefined,
  log: Log,
  lookUp: () => Promise<string | undefined> = () => installedProgram('node'),
): Promise<string | undefined> {
  const shipped = attempt(locate);
  if (shipped) {
    if (hasMacLibrary(shipped) || (await scriptRuntimeVersion(shipped))) return shipped;
    log.warn(SOURCE, 'The shipped Node does not run', { shipped });
  }
  const installed = await lookUp();
  if (installed && existsSync(installed) && (await scriptRuntimeVersion(installed))) {
    log.info(SOURCE, "The computer's own Node runs command-line engines", { installed });
    return installed;
  }
  log.warn(SOURCE, 'No Node can run command-line engines');
  return undefined;
}

function attempt(locate: () => string | undefined): string | undefined {
  try {
    return locate();
  } catch {
    // It says that there is none.
    return undefined;
  }
}

function hasMacLibrary(executable: string): boolean {
  if (process.platform !== 'darwin') return false;
  const folder = dirname(executable);
  return [folder, join(dirname(folder), 'lib')].some(
    (place) => existsSync(place) && readdirSync(place).some((name) => MAC_LIBRARY.test(name)),
  );
}
