// Whether the Claude Code command-line tool is installed where programs are looked for.

import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

const TIMEOUT_MS = 5000;
const run = promisify(execFile);

export function claudeBinaryOnPath(platform: NodeJS.Platform = process.platform): Promise<boolean> {
  const lookUp = platform === 'win32' ? 'where.exe' : 'which';
  return run(lookUp, ['claude'], { timeout: TIMEOUT_MS, windowsHide: true }).then(
    () => true,
    () => false,
  );
}
