// Files from a Mac and from archives may have names whose accents are characters of their own. Models write them as one,
// and people can't tell the difference.

import { existsSync, readdirSync } from 'node:fs';
import { join, parse, sep } from 'node:path';
import { networkShare } from '../../src/base/files/networkShare.ts';

/** The path as the file system has it, where only the form of its letters differs. */
export function nameOnDisk(path: string): string {
  // Nobody looks at a server before the person has agreed.
  if (!/[^\0-\x7f]/.test(path) || networkShare(path) || existsSync(path)) return path;
  const { root } = parse(path);
  const names = path.slice(root.length).split(sep).filter(Boolean);
  return names.reduce((folder, name) => {
    const asWritten = join(folder, name);
    return existsSync(asWritten) ? asWritten : join(folder, sameName(folder, name));
  }, root);
}

function sameName(folder: string, wanted: string): string {
  try {
    return readdirSync(folder).find((name) => name.normalize() === wanted.normalize()) ?? wanted;
  } catch {
    return wanted; // there is no such folder yet
  }
}
