// The files that a runtime consists of, noted while they are known to be whole. Many of them are needed only now and then, so
// that its programs may start although others are missing or damaged.

import { lstat, readFile, readlink } from 'node:fs/promises';
import { join } from 'node:path';
import { sha256OfFile } from '../../../base/digest.ts';
import { writeFileAtomic } from '../../../base/files/atomicWrite.ts';
import { jsonIn, record } from '../../../base/loose.ts';
import { mapLimit } from '../../../base/mapLimit.ts';
import { CONTENTS, runtimeFiles } from './fingerprint.ts';

const AT_ONCE = 16;
const MAX_NAMED = 5;

export async function noteContents(directory: string, signal: AbortSignal): Promise<void> {
  const paths = await runtimeFiles(directory);
  const digests = await mapLimit(paths, AT_ONCE, (path) => digestOf(join(directory, path), signal));
  const contents = Object.fromEntries(paths.map((path, at) => [path, digests[at]]));
  await writeFileAtomic(join(directory, CONTENTS), JSON.stringify(contents));
}

/** Fails when one of them is missing or damaged. Of runtimes without such a note nothing is known. */
export async function requireContents(directory: string, signal: AbortSignal): Promise<void> {
  const noted = record(jsonIn(await readFile(join(directory, CONTENTS), 'utf8').catch(() => '')));
  const isWhole = async ([path, digest]: [string, unknown]) =>
    (await digestOf(join(directory, path), signal).catch(() => signal.throwIfAborted())) === digest;
  const files = Object.entries(noted);
  const found = await mapLimit(files, AT_ONCE, isWhole);
  const damaged = files.filter((_, at) => !found[at]).map(([path]) => path);
  if (damaged.length === 0) return;
  throw new Error(`${damaged.length} files are missing or damaged: ${damaged.slice(0, MAX_NAMED).join(', ')}`);
}

async function digestOf(path: string, signal: AbortSignal): Promise<string> {
  signal.throwIfAborted();
  return (await lstat(path)).isSymbolicLink() ? `-> ${await readlink(path)}` : sha256OfFile(path, signal);
}
