// What a folder of Python packages holds. Only its files tell: nothing else records what is installed.

import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { resolveWithinRoot } from '../../../base/files/insideRoot.ts';

const RECORD_ENDING = '.dist-info';

/** Python's tools write the name of a package in several ways. */
const plain = (name: string) => name.toLowerCase().replace(/[-.]/g, '_');

/** `sherpa_onnx-1.12.0.dist-info` is of "sherpa_onnx", `sherpa_onnx_core-1.12.0.dist-info` isn't. */
const isRecordOf = (entry: string, module: string) =>
  entry.endsWith(RECORD_ENDING) && plain(nameInRecord(entry)) === plain(module);

const nameInRecord = (entry: string) => entry.slice(0, -RECORD_ENDING.length).replace(/-[^-]*$/, '');

function entriesOf(folder: string): readonly string[] {
  try {
    return readdirSync(folder);
  } catch {
    return []; // nothing was installed yet
  }
}

export const holdsPackage = (folder: string, module: string): boolean =>
  module !== '' &&
  entriesOf(folder).some((entry) => entry === module || entry === `${module}.py` || isRecordOf(entry, module));

/** So that files of another version don't stay among those that come. */
export function makeWayFor(coming: string, folder: string): void {
  const records = entriesOf(coming).filter((entry) => entry.endsWith(RECORD_ENDING));
  for (const record of records) removePackage(folder, nameInRecord(record));
}

/** All that the package brought, also when only a part of it is there. What is in use stays. */
export function removePackage(folder: string, module: string): void {
  const entries = entriesOf(folder);
  for (const entry of entries.filter((name) => isRecordOf(name, module))) {
    for (const path of recordedPaths(join(folder, entry, 'RECORD'))) removeInside(folder, path);
    removeInside(folder, entry);
  }
  const name = plain(module);
  const isOfModule = (entry: string) => {
    const [stem = ''] = entry.toLowerCase().split('.');
    return entry.toLowerCase() === name || stem === `_${name}` || (stem === name && /\.(so|pyd|dylib|py)$/.test(entry));
  };
  for (const entry of entries.filter(isOfModule)) removeInside(folder, entry);
}

/** The first column of the table that installers leave. */
function recordedPaths(file: string): readonly string[] {
  try {
    const rows = readFileSync(file, 'utf8').split(/\r?\n/);
    return rows.map((row) => /^"([^"]+)"|^([^,]+)/.exec(row)).map((cell) => cell?.[1] ?? cell?.[2] ?? '');
  } catch {
    return []; // broken off before it was written
  }
}

/** A record may name programs outside of the folder; they aren't ours to remove. */
function removeInside(folder: string, path: string): void {
  if (path === '' || resolve(folder, path) === resolve(folder)) return;
  const found = resolveWithinRoot(folder, path);
  if (!found.ok) return;
  try {
    rmSync(found.path, { recursive: true, force: true });
  } catch {} // still in use: the next installation writes over it
}
