// Makes zip archives, and looks into them without unpacking anything. The same files always make the same archive: it holds
// no times. To unpack one, see `extractZipSafely`.

import { lstatSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import AdmZip from 'adm-zip';
import { t } from '../texts/translate.ts';
import { archivePathSegments, DEFAULT_LIMITS, UnsafeArchiveError } from './archive.ts';

export interface ZipFile {
  /** Within the archive, with "/". */
  readonly path: string;
  readonly content: Uint8Array | string;
  readonly isExecutable?: boolean;
}

export interface ZipEntry {
  readonly path: string;
  /** As the archive says; no more than that is read. */
  readonly size: number;
  /** Nothing for one that can't be read, such as an encrypted one. */
  read(): Buffer | undefined;
}

/** The first that such archives know. */
const NO_TIME = new Date(1980, 0, 1);
const CAN_BE_RUN = 0o755;
const USUAL = 0o644;

export function zipOf(files: Iterable<ZipFile>): Buffer {
  const zip = new AdmZip();
  for (const { content, isExecutable, path } of files) {
    const entry = zip.addFile(path, Buffer.from(content as Uint8Array), '', isExecutable ? CAN_BE_RUN : USUAL);
    entry.header.time = NO_TIME;
  }
  return zip.toBuffer();
}

/** The files of a folder for an archive, below a path of theirs there. Links and other things are left out. */
export function* filesBelow(folder: string, within: string): Generator<ZipFile> {
  let count = 0;
  for (const path of pathsBelow(folder, '')) {
    count += 1;
    if (count > DEFAULT_LIMITS.maxEntries) {
      throw new UnsafeArchiveError(t('文件夹里的文件过多（上限 {p0}）', { p0: DEFAULT_LIMITS.maxEntries }));
    }
    const file = join(folder, path);
    const isExecutable = (lstatSync(file).mode & 0o111) !== 0;
    yield { path: `${within}/${path}`, content: readFileSync(file), isExecutable };
  }
}

function* pathsBelow(root: string, within: string): Generator<string> {
  const entries = readdirSync(join(root, within), { withFileTypes: true });
  for (const entry of entries.toSorted((one, other) => (one.name < other.name ? -1 : 1))) {
    if (entry.isDirectory()) yield* pathsBelow(root, `${within}${entry.name}/`);
    else if (entry.isFile()) yield within + entry.name;
  }
}

/** Its files, by the paths to which they would be unpacked. Fails when it is no archive, or one that leads out. */
export const entriesOf = (zip: string | Buffer): readonly ZipEntry[] =>
  new AdmZip(zip, { noSort: true })
    .getEntries()
    .filter(({ isDirectory }) => !isDirectory)
    .map((entry) => ({
      path: archivePathSegments(entry.entryName).join('/'),
      size: entry.header.size,
      read() {
        try {
          return entry.getData();
        } catch {
          return undefined;
        }
      },
    }));
