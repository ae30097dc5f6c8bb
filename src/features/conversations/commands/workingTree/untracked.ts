// Files that git doesn't know yet, shown as if all their lines were new.

import { closeSync, fstatSync, openSync, readSync, statSync } from 'node:fs';
import type { GitDiffFile } from '../../../../bridge/requests/chatCommands.ts';

const GIT_DIFF_UNTRACKED_PREVIEW_BYTES = 32 * 1024;
/** A zero byte among the first ones tells that it is no text. */
const LOOKED_AT_BYTES = 8192;

/** Of "git status --porcelain -z". */
export function parseUntracked(listing: string): string[] {
  const paths: string[] = [];
  const entries = listing.split('\0').values();
  for (const entry of entries) {
    if (entry.length < 4) continue;
    // The path from which it came follows.
    if (/^.?[RC]/.test(entry)) entries.next();
    if (entry.startsWith('??')) paths.push(entry.slice(3));
  }
  return paths;
}

export function untrackedPreview(file: string, path: string): GitDiffFile {
  const binary: GitDiffFile = { path, diff: '', added: 0, removed: 0, binary: true, untracked: true };
  let opened: number | undefined;
  try {
    // Opening a pipe would wait for whoever writes into it.
    if (!statSync(file).isFile()) return binary;
    opened = openSync(file, 'r');
    const buffer = Buffer.alloc(GIT_DIFF_UNTRACKED_PREVIEW_BYTES);
    const read = buffer.subarray(0, readSync(opened, buffer, 0, buffer.length, 0));
    if (read.subarray(0, LOOKED_AT_BYTES).includes(0)) return binary;
    const isClipped = fstatSync(opened).size > read.length;
    const content = isClipped ? read.toString().replace(/\uFFFD+$/, '') : read.toString();
    const text = content.replace(/\n$/, '');
    const lines = text === '' ? [] : text.split('\n');
    const head = [`diff --git a/${path} b/${path}`, 'new file', '--- /dev/null', `+++ b/${path}`];
    const diff = [...head, `@@ -0,0 +1,${lines.length} @@`, ...lines.map((line) => `+${line}`), ''].join('\n');
    const facts = { path, diff, added: lines.length, removed: 0, binary: false, untracked: true } as const;
    return isClipped ? { ...facts, clipped: true } : facts;
  } catch {
    return binary;
  } finally {
    if (opened !== undefined) closeSync(opened);
  }
}
