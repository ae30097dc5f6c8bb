// Finds what was written into a folder since a moment. The folder is people's own and may be large, so there are limits.

import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';

const FRESH_MAX_ENTRIES = 5000;
const FRESH_MAX_DEPTH = 6;

/** Paths within the folder, with forward slashes. What can't be read counts as empty. */
export async function freshFilesIn(folder: string, since: number): Promise<string[]> {
  const fresh: string[] = [];
  let left = FRESH_MAX_ENTRIES;
  const walk = async (within: string, level: number) => {
    const entries = await readdir(join(folder, within), { withFileTypes: true }).catch(() => []);
    for (const entry of entries) {
      if (left-- <= 0) return;
      const path = within ? `${within}/${entry.name}` : entry.name;
      if (entry.isDirectory()) {
        const isSkipped = entry.name.startsWith('.') || entry.name === 'node_modules' || level >= FRESH_MAX_DEPTH;
        if (!isSkipped) await walk(path, level + 1);
      } else if (entry.isFile()) {
        const file = await stat(join(folder, path)).catch(() => undefined);
        if (file && file.mtimeMs >= since) fresh.push(path);
      }
    }
  };
  await walk('', 1);
  return fresh;
}
