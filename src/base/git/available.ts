// Whether this computer has git. On a Mac without the developer's tools there is a program of that name, but it only asks
// people to install them: it is never started.

import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { findOnPath } from '../programOnPath.ts';
import { execGit } from './run.ts';

const PROBE_TIMEOUT_MS = 5000;
const MAC_PLACEHOLDER = '/usr/bin/git';

const run = promisify(execFile);

const isMacCltInstalled = (): Promise<boolean> =>
  run('/usr/bin/xcode-select', ['-p'], { timeout: PROBE_TIMEOUT_MS }).then(
    () => true,
    () => false,
  );

export async function isGitAvailable(
  gitPath = findOnPath('git'),
  { platform = process.platform, hasMacTools = isMacCltInstalled } = {},
): Promise<boolean> {
  if (gitPath === null) return false;
  if (platform === 'darwin' && gitPath === MAC_PLACEHOLDER && !(await hasMacTools())) return false;
  return (await execGit(['--version'], { gitPath, timeoutMs: PROBE_TIMEOUT_MS })).code === 0;
}
