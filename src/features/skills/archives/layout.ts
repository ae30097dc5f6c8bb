// Code hosts put everything into one more folder when they make an archive; people who make one themselves often don't.

import { createReadStream } from 'node:fs';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { Parser } from 'tar';
import { SKILL_FILE } from '../scanner/skillPaths.ts';
import type { ArchiveSource } from './collect.ts';

/** "category/skill/SKILL.md" */
const SKILL_DEPTH = 3;

/** How many folders stand above the categories, as far as an archive of skills has them: 0 or 1. */
export function foldersAbove(paths: readonly string[]): 0 | 1 {
  const depths = paths
    .map((path) => path.split(/[\\/]/).filter((part) => part !== '' && part !== '.'))
    .filter((parts) => parts.at(-1) === SKILL_FILE)
    .map((parts) => parts.length);
  return depths.length > 0 && Math.min(...depths) === SKILL_DEPTH ? 0 : 1;
}

export async function pathsInTar(source: ArchiveSource): Promise<readonly string[]> {
  const paths: string[] = [];
  const parser = new Parser({
    onReadEntry: (entry) => {
      paths.push(entry.path);
      entry.resume();
    },
  });
  const bytes = typeof source === 'string' ? createReadStream(source) : Readable.from([source]);
  await pipeline(bytes, parser as unknown as NodeJS.WritableStream);
  return paths;
}
