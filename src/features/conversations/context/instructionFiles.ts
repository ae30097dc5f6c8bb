// Finds and reads the files in which people tell AI employees how to work in a folder.

import { closeSync, existsSync, openSync, readSync, statSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { decodeTextBytes } from '../../../base/documents/textDecoding.ts';
import { isPathInside, resolveWithinRoot } from '../../../base/files/insideRoot.ts';

/** The file that is created for people. */
export const PROJECT_INSTRUCTIONS_FILE = 'QUORVANE.md';
const PROJECT_INSTRUCTIONS_ALT = join('.quorvane', 'INSTRUCTIONS.md');
const PROJECT_INSTRUCTIONS_AGENT = '.quorvane.md';
const PROJECT_INSTRUCTIONS_AGENTS_MD = 'AGENTS.md';
/** What one person adds for themselves and doesn't share with the project. */
const PROJECT_INSTRUCTIONS_LOCAL = 'QUORVANE.local.md';

const MAX_DEPTH = 64;
const WRITABLE_FOR_ALL = 0o002;
const ROOT_MARKERS = ['.git', '.hg', '.svn', '.quorvane-root'];

export interface FileNames {
  /** Further names that the user's projects use. */
  readonly fallbackNames: readonly string[];
}

export interface CappedText {
  readonly content: string;
  readonly truncated: boolean;
}

/** The first of a folder's files that tells everybody how to work there. */
export const candidateIn = (dir: string, { fallbackNames }: FileNames): string | undefined =>
  firstFile(dir, [
    PROJECT_INSTRUCTIONS_FILE,
    PROJECT_INSTRUCTIONS_ALT,
    PROJECT_INSTRUCTIONS_AGENT,
    PROJECT_INSTRUCTIONS_AGENTS_MD,
    ...fallbackNames,
  ]);

export const localFileIn = (dir: string): string | undefined => firstFile(dir, [PROJECT_INSTRUCTIONS_LOCAL]);

/** A link that leads out of the folder doesn't count. */
const firstFile = (dir: string, names: readonly string[]): string | undefined =>
  names.map((name) => join(dir, name)).find((path) => mayInstruct(path, dir) && resolveWithinRoot(dir, path).ok);

/** Where every user of the computer may leave files, as in "/tmp", those of others don't count. */
export function mayInstruct(path: string, dir: string): boolean {
  try {
    const file = statSync(path);
    const isOurs = file.uid === 0 || file.uid === process.getuid?.();
    return file.isFile() && (isOurs || (statSync(dir).mode & WRITABLE_FOR_ALL) === 0);
  } catch {
    return false; // what can't be looked at
  }
}

/**
 * The folders whose files hold for work in a folder, outermost first: from the project's root down, else from the home
 * folder down, else only the folder itself.
 */
export function searchDirs(workingDirectory: string, homeDir: string): readonly string[] {
  const upwards = [...foldersUpwards(resolve(workingDirectory)).take(MAX_DEPTH)];
  const root = upwards.findIndex((dir) => ROOT_MARKERS.some((marker) => existsSync(join(dir, marker))));
  if (root !== -1) return upwards.slice(0, root + 1).reverse();
  const atHome = upwards.filter((dir) => isPathInside(resolve(homeDir), dir));
  return atHome.length > 0 ? atHome.reverse() : upwards.slice(0, 1);
}

function* foldersUpwards(from: string): Generator<string, undefined> {
  let dir = from;
  while (true) {
    yield dir;
    const parent = dirname(dir);
    if (parent === dir) return;
    dir = parent;
  }
}

/** The beginning of a text file, in code points; nothing for what is no text or can't be read. */
export function readCapped(filePath: string, maxChars: number): CappedText | undefined {
  const maxBytes = maxChars * 4 + 4;
  try {
    // Opening a pipe would wait for whoever writes into it.
    const entry = statSync(filePath);
    if (!entry.isFile()) return undefined;
    const bytes = readStart(filePath, maxBytes);
    const isCut = entry.size > maxBytes;
    const { text, encoding } = decodeTextBytes(bytes, { truncated: isCut });
    if (bytes.includes(0) && !encoding.startsWith('utf-16')) return undefined;
    const characters = [...text];
    return { content: characters.slice(0, maxChars).join(''), truncated: isCut || characters.length > maxChars };
  } catch {
    return undefined;
  }
}

function readStart(path: string, maxBytes: number): Uint8Array {
  const file = openSync(path, 'r');
  try {
    const bytes = Buffer.alloc(maxBytes);
    let length = 0;
    while (length < maxBytes) {
      const read = readSync(file, bytes, length, maxBytes - length, null);
      if (read === 0) break;
      length += read;
    }
    return bytes.subarray(0, length);
  } finally {
    closeSync(file);
  }
}
