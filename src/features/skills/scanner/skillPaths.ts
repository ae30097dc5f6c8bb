// Which part of a tree goes when something in it is poisoned: the nearest skill around it, not its neighbours. Paths are
// relative to the tree, with "/".

import { posix } from 'node:path';

export const SKILL_FILE = 'SKILL.md';

/** The one form of a path below a library; nothing for one that leads elsewhere. */
export function safeSkillRelPath(path: string): string | undefined {
  const slashed = path.trim().replaceAll('\\', '/');
  if (slashed.includes('\0') || /^(?:\/|[a-z]:)/i.test(slashed)) return undefined;
  const normal = posix.normalize(slashed).replace(/\/$/, '');
  return normal === '.' || normal === '' || normal.split('/').includes('..') ? undefined : normal;
}

/** The path, then each folder above it. Archives may hold paths that begin with "/", above which there is nothing. */
export function* upwards(path: string): Generator<string> {
  for (let at = path; at !== '.' && at !== '' && at !== '/'; at = posix.dirname(at)) yield at;
}

/** The nearest skill's folder; the file itself when it belongs to none. */
export function unitOf(file: string, isSkillFolder: (folder: string) => boolean): string {
  for (const folder of upwards(posix.dirname(file))) if (isSkillFolder(folder)) return folder;
  return isSkillFolder('') ? '' : file;
}

/** The listed path that this one is or lies under. */
export function listedAbove(path: string, listed: ReadonlySet<string>): string | undefined {
  for (const each of upwards(path)) if (listed.has(each)) return each;
  return undefined;
}
