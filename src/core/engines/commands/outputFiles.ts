// Which of the paths that a reply names are files that people may be shown.

import { realpathSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { isAbsolute, relative, resolve, sep } from 'node:path';
import { isPathInside } from '../../../base/files/insideRoot.ts';
import type { OutputFile } from '../../../bridge/requests/engines.ts';

/** Without roots, the user's home folder is the only one. Files under a name that begins with a dot stay hidden. */
export function filterOutputFiles(
  paths: readonly string[],
  roots: readonly string[],
  baseDir?: string,
): readonly OutputFile[] {
  const allowed = (roots.length > 0 ? roots : [homedir()])
    .map(withHome)
    .filter(Boolean)
    .map((root) => resolve(root));
  const named = paths
    .map((path) => withHome(path.trim()))
    .filter((path) => path !== '' && (isAbsolute(path) || baseDir !== undefined))
    .map((path) => resolve(baseDir ?? '/', path));
  return [...new Set(named)].flatMap((path) => fileAt(path, allowed));
}

function fileAt(path: string, roots: readonly string[]): OutputFile[] {
  const real = realPath(path);
  if (real === undefined || !roots.some((root) => isShown(root, path, real))) return [];
  const status = statSync(real, { throwIfNoEntry: false });
  return status?.isFile() ? [{ path, size: status.size, mtimeMs: status.mtimeMs }] : [];
}

/** A link may lead from one file of the folder to another, but not out of it. The folder may lie behind a link itself. */
function isShown(root: string, path: string, real: string): boolean {
  const realRoot = realPath(root) ?? root;
  return (isVisible(root, path) || isVisible(realRoot, path)) && isVisible(realRoot, real);
}

const isVisible = (root: string, path: string) =>
  isPathInside(root, path) &&
  !relative(root, path)
    .split(sep)
    .some((name) => name.startsWith('.'));

const withHome = (path: string) => path.replace(/^~(?=$|[\\/])/, () => homedir());

function realPath(path: string): string | undefined {
  try {
    return realpathSync.native(path);
  } catch {
    return undefined; // Nothing is there, or nobody may look.
  }
}
