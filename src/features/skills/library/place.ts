// Puts skills into a library. Files become hard links to the ones they come from where the disk can do that, so a library
// of thousands costs next to nothing. So nobody ever writes into a library's file: a new one is written beside it and
// renamed.

import { copyFile, link, mkdir, readdir, rm, stat, utimes } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';

/** What a run of placing learns about the disk. */
export interface HardLinkState {
  enabled: boolean;
  linked: number;
  copied: number;
  failures: number;
  /** Why linking was given up. */
  reason?: string;
}

const LINK_MAX_FAILURES = 20;
const LINK_UNSUPPORTED = new Set(['EXDEV', 'ENOTSUP', 'ENOSYS', 'EMLINK', 'EINVAL', 'EOPNOTSUPP']);
/** Younger ones may belong to somebody who is still at work. */
const STALE_SWAP_DIR_MS = 60 * 60_000;

export const newHardLinkState = (): HardLinkState => ({ enabled: true, linked: 0, copied: 0, failures: 0 });

/** Without a link state the file is copied. */
export async function placeSkillFile(source: string, target: string, links?: HardLinkState): Promise<void> {
  if (links?.enabled) {
    try {
      await link(source, target);
      links.linked += 1;
      return;
    } catch (error) {
      const { code = '', message } = error as NodeJS.ErrnoException;
      links.failures += 1;
      if (LINK_UNSUPPORTED.has(code) || links.failures > LINK_MAX_FAILURES) {
        links.enabled = false;
        links.reason = code || message;
      }
    }
  }
  // Copying into a hard link would change the file that it shares.
  await rm(target, { force: true });
  await copyFile(source, target);
  const { atime, mtime } = await stat(source);
  await utimes(target, atime, mtime);
  if (links) links.copied += 1;
}

/** Files and folders only: links and the like stay behind, as do the paths to skip and what git keeps. */
export async function copyDir(
  source: string,
  target: string,
  skipPaths: ReadonlySet<string> = new Set(),
  links?: HardLinkState,
): Promise<void> {
  await mkdir(target, { recursive: true });
  for (const entry of await readdir(source, { withFileTypes: true })) {
    const [from, to] = [join(source, entry.name), join(target, entry.name)];
    if (entry.name === '.git' || skipPaths.has(from)) continue;
    if (entry.isDirectory()) await copyDir(from, to, skipPaths, links);
    else if (entry.isFile()) await placeSkillFile(from, to, links);
  }
}

/**
 * Removes what a crash left beside a folder while it was being replaced, such as `library.old-1767000000000`, once it is an
 * hour old. `suffixes` are the words after the dot.
 */
export async function removeStaleSiblings(
  target: string,
  suffixes: readonly string[],
  keepPath?: string,
  onRemoved: (name: string) => void = () => {},
  now = Date.now(),
): Promise<void> {
  const parent = dirname(target);
  const marks = suffixes.map((suffix) => `${basename(target)}.${suffix}-`);
  for (const name of await readdir(parent).catch(() => [])) {
    const mark = marks.find((each) => name.startsWith(each));
    const path = join(parent, name);
    if (mark === undefined || path === keepPath) continue;
    const since = Number.parseInt(name.slice(mark.length), 10);
    if (Number.isNaN(since) || now - since < STALE_SWAP_DIR_MS) continue;
    const isGone = await rm(path, { recursive: true, force: true }).then(
      () => true,
      () => false,
    );
    if (isGone) onRemoved(name);
  }
}
