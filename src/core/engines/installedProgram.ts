// Asks the system where it finds a command. The folders of the path may lie on a network, so nobody is kept waiting by it.

import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

const TIMEOUT_MS = 5000;
const run = promisify(execFile);

/** Its whole path; nothing when it isn't installed. */
export async function installedProgram(name: string): Promise<string | undefined> {
  const lookUp = process.platform === 'win32' ? 'where.exe' : 'which';
  const found = await run(lookUp, [name], { timeout: TIMEOUT_MS, windowsHide: true }).catch(() => undefined);
  return found?.stdout.split('\n')[0]?.trim() || undefined;
}
