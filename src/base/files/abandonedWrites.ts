// Whoever is killed in the middle of a write leaves its temporary file behind, named after the process.

import { readdirSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { isPidAlive } from '../processes/alive.ts';
import { temporaryBeside } from './atomicWrite.ts';
import { removeTreeQuietly } from './removeTree.ts';

/** Removes those of this file. Never fails. */
export function removeAbandonedWrites(path: string): void {
  const folder = dirname(path);
  const prefix = basename(temporaryBeside(path, '.tmp-'));
  for (const name of namesIn(folder)) {
    const processId = name.startsWith(prefix) ? Number.parseInt(name.slice(prefix.length), 10) : 0;
    if (processId > 0 && !isPidAlive(processId)) removeTreeQuietly(join(folder, name));
  }
}

function namesIn(folder: string): readonly string[] {
  try {
    return readdirSync(folder);
  } catch {
    return []; // nothing was ever written there
  }
}
