// Can files be written in this folder? Asked by writing one: rights alone don't tell what security products block.

import fs, { rmSync, writeFileSync } from 'node:fs';
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { mkdirp, mkdirpSync } from './createFolder.ts';

const probeIn = (folder: string) => join(folder, `.qv-write-probe-${process.pid}`);

/** Creates the folder if it is missing. Gives nothing when it can be written, else why not. */
export function whyUnwritableSync(folder: string): string | undefined {
  try {
    mkdirpSync(fs, folder);
    writeFileSync(probeIn(folder), '');
    rmSync(probeIn(folder));
    return undefined;
  } catch (error) {
    return reasonOf(error);
  }
}

export async function whyUnwritable(folder: string): Promise<string | undefined> {
  try {
    await mkdirp(fs, folder);
    await writeFile(probeIn(folder), '');
    await rm(probeIn(folder));
    return undefined;
  } catch (error) {
    return reasonOf(error);
  }
}

export const probeWritable = (folder: string): boolean => whyUnwritableSync(folder) === undefined;

const reasonOf = (error: unknown) => (error as NodeJS.ErrnoException).code ?? String((error as Error).message ?? error);
