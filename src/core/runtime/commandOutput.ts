// Asks the system's own small commands. Nothing comes back when one isn't there, fails or takes too long.

import { type ExecFileOptions, execFile } from 'node:child_process';
import { promisify } from 'node:util';

const MAX_BYTES = 32 * 1024 * 1024;

export async function commandOutput(
  command: string,
  args: readonly string[],
  timeout: number,
  place: Pick<ExecFileOptions, 'cwd' | 'env'> = {},
): Promise<string | undefined> {
  try {
    const options = { ...place, timeout, maxBuffer: MAX_BYTES, windowsHide: true };
    return (await promisify(execFile)(command, args, options)).stdout;
  } catch {
    return undefined;
  }
}
