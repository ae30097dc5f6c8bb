// Whether a packaged tool is installed, and if not, what is missing.

import { existsSync, statSync } from 'node:fs';

export type InstallProbe =
  | { readonly installed: true }
  | { readonly installed: false; readonly reason: 'root_missing' | 'executable_missing' | 'executable_not_file' };

export function probeInstall(rootPath: string, executablePath: string): InstallProbe {
  // The root comes first, so that a package that is absent altogether is told apart from one that
  // lacks its program.
  if (!existsSync(rootPath)) return { installed: false, reason: 'root_missing' };
  // A missing file gives undefined here instead of an exception; a folder of that name gets as far
  // as the isFile check.
  const status = statSync(executablePath, { throwIfNoEntry: false });
  if (!status) return { installed: false, reason: 'executable_missing' };
  return status.isFile() ? { installed: true } : { installed: false, reason: 'executable_not_file' };
}
