// The files that a tool call writes, and whether they lie in the folder that the agent may write to.

import { homedir } from 'node:os';
import { posix } from 'node:path';
import { list, record, text } from '../../../base/loose.ts';
import { pathInputs } from '../toolNames.ts';

const MAX_PATHS = 50;
export function writePaths(
  input: unknown,
  permission: { readonly fileChanges?: readonly { readonly path: string }[] } | undefined,
  toolName = '',
): string[] {
  const given = record(input);
  const changed = list(permission?.fileChanges).map((change) => record(change).path);
  // One key may hold a single path or a list of them; both end up in the same flat list.
  const named = pathInputs(toolName).flatMap((key) => (Array.isArray(given[key]) ? list(given[key]) : [given[key]]));
  const paths = [...changed, ...named].map((value) => text(value).trim());
  // Blank values go before the cut, so they don't use up any of the 50 places.
  return paths.filter((path) => path !== '').slice(0, MAX_PATHS);
}

export const slashed = (path: string) => path.replaceAll('\\', '/');

/** With "/" between folders; nothing for a path that is not absolute. */
export function normalizeAbs(path: string): string | undefined {
  // Only "~" alone or before a slash means the home folder; "~bob/x" stays as it is and counts as
  // not absolute. The replacement is a function so that a "$" in the home folder's path isn't read
  // as a replacement pattern.
  const given = slashed(path).replace(/^~(?=\/|$)/, () => slashed(homedir()));
  const [, drive, rest] = /^([A-Za-z]):(\/.*)$/s.exec(given) ?? [];
  // "C:\a\..\b" becomes "c:/b". "C:b" has no slash after its colon and doesn't get here.
  if (drive && rest) return `${drive.toLowerCase()}:${posix.normalize(rest)}`;
  return given.startsWith('/') ? posix.normalize(given) : undefined;
}

/**
 * Expects a root that normalizeAbs has already shaped, since the first two characters of a drive
 * root are taken as its drive.
 */
export function resolveForRoot(path: string, root: string, isDriveRoot: boolean): string {
  const absolute = normalizeAbs(path);
  if (absolute !== undefined) return absolute;
  const [drive, folder] = isDriveRoot ? [root.slice(0, 2), root.slice(2)] : ['', root];
  const [, ownDrive, rest] = /^([A-Za-z]):(.*)$/s.exec(slashed(path)) ?? [];
  // For a root such as "/" or "c:" the folder is empty, and without the "/" posix.resolve would
  // fall back on the process's working directory.
  if (ownDrive === undefined || rest === undefined) return drive + posix.resolve(folder || '/', slashed(path));
  const own = `${ownDrive.toLowerCase()}:`;
  // With the root "c:/work", "C:x" becomes "c:/work/x", but "D:x" becomes "d:/x", which lies
  // outside.
  return own + posix.resolve(own === drive ? folder || '/' : '/', rest);
}

const withoutEnd = (path: string) => path.replace(/\/+$/, '');

/** The first path outside the folder, as it was given. */
export function pathOutsideRoot(paths: readonly string[], root: string | undefined): string | undefined {
  const absolute = root === undefined ? undefined : normalizeAbs(root);
  if (absolute === undefined) return undefined;
  const folder = withoutEnd(absolute);
  const isDriveRoot = /^[a-z]:/.test(absolute);
  const comparable = (path: string) => (isDriveRoot ? path.toLowerCase() : path);
  return paths.find((path) => {
    const resolved = comparable(withoutEnd(resolveForRoot(path, folder, isDriveRoot)));
    // The added slash keeps "/work2" from passing as part of "/work".
    return resolved !== comparable(folder) && !resolved.startsWith(`${comparable(folder)}/`);
  });
}
