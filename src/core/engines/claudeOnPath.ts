// Whether the Claude Code command-line tool is installed where programs are looked for.

import { spawnSync } from 'node:child_process';

const TIMEOUT_MS = 5000;

/** Keeps the main process waiting, for five seconds at most. */
export function claudeBinaryOnPath(platform: NodeJS.Platform = process.platform): boolean {
  const lookUp = platform === 'win32' ? 'where.exe' : 'which';
  return spawnSync(lookUp, ['claude'], { timeout: TIMEOUT_MS, windowsHide: true, stdio: 'ignore' }).status === 0;
}
