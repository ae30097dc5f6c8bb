// Writes what an account keeps into one sealed file, while the application goes on working: first every file is held as it
// is at that moment, databases whole and secrets ready to travel. The file appears only when it is complete.

import { once } from 'node:events';
import { createWriteStream } from 'node:fs';
import { copyFile, link, lstat, mkdir, readFile, readlink, rm, symlink, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { backup, DatabaseSync } from 'node:sqlite';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { createGzip } from 'node:zlib';
import { create } from 'tar';
import { renameWithRetry, temporaryBeside } from '../../../base/files/atomicWrite.ts';
import type { AccountScope } from '../accountScope.ts';
import { entriesOf } from '../moving/databaseFiles.ts';
import type { SealedFields } from '../sealedFields.ts';
import { archiveKey, headerBytes, newArchiveHeader, newMigrationKey, sealingStream } from './archiveFile.ts';
import { type CategoryId, categoryOf, mayTravel } from './categories.ts';
import { countingStream, type OnProgress } from './progress.ts';
import { packSecrets, sealsOf, secretsKey } from './travellingSecrets.ts';

const OWNER_ONLY = 0o600;

export interface ExportNeeds {
  readonly scope: AccountScope;
  readonly sealedFields: Pick<SealedFields, 'open' | 'seal'>;
  readonly appVersion: string;
}

export interface ExportOrder {
  readonly accountId: string;
  readonly categories: readonly CategoryId[];
  readonly target: string;
  readonly onProgress: OnProgress;
}

/** Gives the migration key, which is kept nowhere. */
export async function exportAccount(
  { scope, sealedFields, appVersion }: ExportNeeds,
  { accountId, categories, target, onProgress }: ExportOrder,
): Promise<string> {
  const home = scope.privateRoot();
  const held = scope.devicePath('data-export-staging');
  const unfinished = temporaryBeside(target, `.tmp-${process.pid}`);
  const migrationKey = newMigrationKey();
  const header = newArchiveHeader(accountId, { appVersion, categories });
  const key = await archiveKey(header, migrationKey, accountId);
  const packKey = secretsKey(key);
  const pack = (way: string, json: string) => packSecrets(json, sealsOf(home, way, sealedFields), packKey);
  try {
    scope.saveForCopy();
    await rm(held, { recursive: true, force: true });
    await mkdir(held, { recursive: true, mode: 0o700 });
    let bytes = 0;
    for (const name of entriesOf(home)) {
      if (categories.includes(categoryOf(name))) bytes += await hold({ home, held, pack }, name);
    }
    const cipher = sealingStream(header, key);
    const file = createWriteStream(unfinished, { mode: OWNER_ONLY, flush: true });
    file.write(headerBytes(header));
    const tar = Readable.from(create({ cwd: held, portable: true, filter: asOwnFile }, ['.']));
    await pipeline(tar, countingStream(bytes, onProgress), createGzip(), cipher, file, { end: false });
    file.end(cipher.getAuthTag());
    await once(file, 'close');
    await renameWithRetry(unfinished, target);
    return migrationKey;
  } finally {
    await rm(held, { recursive: true, force: true });
    await rm(unfinished, { force: true });
  }
}

/** A held file has a second name in the home, which the archive must not look for. */
function asOwnFile(_path: string, found: object): boolean {
  Object.assign(found, { nlink: 1 });
  return true;
}

interface Holding {
  readonly home: string;
  readonly held: string;
  readonly pack: (way: string, json: string) => string;
}

/** `way` leads to it from the home, with slashes. Gives its size. */
async function hold(holding: Holding, way: string): Promise<number> {
  if (!mayTravel(way)) return 0;
  const [from, to] = [join(holding.home, way), join(holding.held, way)];
  try {
    const found = await lstat(from);
    if (found.isDirectory()) {
      await mkdir(to, { recursive: true });
      let bytes = 0;
      for (const name of entriesOf(from)) bytes += await hold(holding, `${way}/${name}`);
      return bytes;
    }
    if (found.isSymbolicLink()) await symlink(await readlink(from), to);
    else if (!found.isFile())
      return 0; // sockets and pipes of running programs
    else if (/\.db$/i.test(way)) await holdDatabase(from, to);
    else if (way.endsWith('.json')) {
      const bytes = await readFile(from);
      const json = bytes.toString();
      const packed = holding.pack(way, json);
      // People's own files may be in another encoding.
      await writeFile(to, packed === json ? bytes : packed, { mode: found.mode });
    } else await holdFile(from, to);
    return found.size;
  } catch (error) {
    const hasVanished = (error as NodeJS.ErrnoException).code === 'ENOENT' && !(await lstat(from).catch(() => false));
    if (hasVanished) return 0;
    throw error;
  }
}

/** What is written anew takes the place of the old file, which the second name keeps. */
async function holdFile(from: string, to: string): Promise<void> {
  await link(from, to).catch(() => copyFile(from, to)); // some file systems know no second names
}

/** With all that only its side files know yet. What is no database goes as it is. */
async function holdDatabase(from: string, to: string): Promise<void> {
  try {
    using database = new DatabaseSync(from, { readOnly: true });
    await backup(database, to);
  } catch {
    await rm(to, { force: true });
    await mkdir(dirname(to), { recursive: true });
    await copyFile(from, to);
  }
}
