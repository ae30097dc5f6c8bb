// Finds a program as a shell would: in the folders of the path, on Windows also by the endings that programs have there.

import { accessSync, constants, statSync } from 'node:fs';
import { posix, win32 } from 'node:path';

const USUAL_ENDINGS = '.COM;.EXE;.BAT;.CMD';

/** Its whole path, or null. `extraDirs` come first. */
export function findOnPath(
  name: string,
  env: Readonly<Record<string, string | undefined>> = process.env,
  platform: NodeJS.Platform = process.platform,
  extraDirs: readonly string[] = [],
): string | null {
  const isWindows = platform === 'win32';
  const { join, delimiter } = isWindows ? win32 : posix;
  const variable = (wanted: string) => env[Object.keys(env).find((key) => key.toUpperCase() === wanted) ?? wanted];
  const folders = [...extraDirs, ...(variable('PATH') ?? '').split(delimiter)].filter(Boolean);
  const endings = isWindows ? (variable('PATHEXT') ?? USUAL_ENDINGS).split(';').filter(Boolean) : [''];
  const names = endings.map((ending) => (name.toLowerCase().endsWith(ending.toLowerCase()) ? name : name + ending));
  const places = folders.flatMap((folder) => names.map((one) => join(folder, one)));
  return places.find(isProgram) ?? null;
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
