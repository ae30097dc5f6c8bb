// Tells whether anything of an unpacked runtime has changed since it was last found to work, without starting any of it.

import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { lstat, readdir, readlink, stat } from 'node:fs/promises';
import { join, sep } from 'node:path';
import { mapLimit } from '../../../base/mapLimit.ts';
import { isWindowsKey } from './archivePaths.ts';

const AT_ONCE = 16;
/** Share of the walk over the files; the rest is reading the programs. */
const WALK_PERCENT = 70;

/** Stands beside the files that it names. */
export const CONTENTS = 'contents.json';
/** What installing, checking and running leave behind. */
const LEFT_BEHIND =
  /^(?:installed\.json|contents\.json|\.pending|verification\.json|\.verification-.*|vendor\/quorvane-agent\/dist\/compiled\/.*)$|(?:^|\/)__pycache__\/|\.pyc$/;

export const agentFolder = (platform: string): string => `vendor/quorvane-agent/dist/${platform}`;

/** The programs without which nothing of the runtime works, with "/", below the runtime's folder. */
export function runtimeEntrypoints(platform: string): string[] {
  const isWindows = isWindowsKey(platform);
  const program = (name: string) => (isWindows ? `${name}.exe` : name);
  return [
    'runtime-release.json',
    `vendor/node/${platform}/${program('node')}`,
    `${agentFolder(platform)}/${program('quorvane')}`,
    `${agentFolder(platform)}/python/${isWindows ? 'python.exe' : 'bin/python3'}`,
  ];
}

export async function runtimeFingerprint(
  directory: string,
  platform: string,
  signal: AbortSignal,
  onProgress: (percent: number) => void = () => {},
): Promise<string> {
  const paths = await runtimeFiles(directory);
  let done = 0;
  const rows = await mapLimit(paths, AT_ONCE, async (path) => {
    signal.throwIfAborted();
    const place = join(directory, path);
    const file = await lstat(place, { bigint: true });
    const target = file.isSymbolicLink() ? await readlink(place) : '';
    done += 1;
    onProgress((done * WALK_PERCENT) / paths.length);
    return JSON.stringify([
      path.replaceAll('/', sep),
      ...[file.size, file.mtimeNs, file.ctimeNs, file.mode].map(String),
      target,
    ]);
  });
  const hash = createHash('sha256')
    .update(JSON.stringify([1, platform]))
    .update(rows.sort().join('\n'));

  const programs = runtimeEntrypoints(platform).map((path) => join(directory, path));
  const sizes = await Promise.all(programs.map(async (path) => (await stat(path)).size));
  const total = sizes.reduce((sum, size) => sum + size, 0) || 1;
  let read = 0;
  for (const path of programs) {
    for await (const chunk of createReadStream(path, { signal, highWaterMark: 2 ** 20 })) {
      hash.update(chunk);
      read += chunk.length;
      onProgress(WALK_PERCENT + (read * (100 - WALK_PERCENT)) / total);
    }
  }
  return hash.digest('hex');
}

export const runtimeFiles = async (directory: string): Promise<string[]> =>
  (await filesIn(directory)).filter((path) => !LEFT_BEHIND.test(path));

/** All that isn't a folder, with "/"; links aren't followed. */
async function filesIn(root: string, folder = ''): Promise<string[]> {
  const entries = await readdir(join(root, folder), { withFileTypes: true });
  const found = entries.map((entry) => {
    const path = folder ? `${folder}/${entry.name}` : entry.name;
    return entry.isDirectory() ? filesIn(root, path) : [path];
  });
  return (await Promise.all(found)).flat();
}
