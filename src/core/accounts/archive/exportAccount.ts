// Writes what an account keeps into one sealed file, while the application goes on working: first every file is held as it
// is at that moment, databases whole and secrets ready to travel. The file appears only when it is complete.

import { once } from 'node:events';
import { createWriteStream, existsSync } from 'node:fs';
import { copyFile, link, lstat, mkdir, readFile, readlink, rm, symlink, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { backup, DatabaseSync } from 'node:sqlite';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { createGzip } from 'node:zlib';
import { create } from 'tar';
import { CodedError } from '../../../base/codedError.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { removeAbandonedWrites } from '../../../base/files/abandonedWrites.ts';
import { renameWithRetry, temporaryBeside } from '../../../base/files/atomicWrite.ts';
import { jsonIn, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { AccountScope } from '../accountScope.ts';
import { entriesOf } from '../moving/databaseFiles.ts';
import type { SealedFields } from '../sealedFields.ts';
import { archiveKey, headerBytes, newArchiveHeader, newMigrationKey, sealingStream } from './archiveFile.ts';
import { CATEGORIES, type CategoryId, categoryOf, mayTravel } from './categories.ts';
import { notePlaces, type Places } from './movedPlaces.ts';
import { countingStream, type OnProgress } from './progress.ts';
import { MAX_BYTES_WITH_SECRETS, packSecrets, sealsOf, secretsKey } from './travellingSecrets.ts';

const OWNER_ONLY = 0o600;
const KNOWLEDGE = 'knowledge-base';
const KNOWLEDGE_SETTINGS = 'knowledge-base.settings.json';
/** People may have files of their own beside them. */
const KNOWLEDGE_PARTS = ['documents', 'assets', '.knowledge'];

export interface ExportNeeds {
  readonly scope: AccountScope;
  readonly sealedFields: Pick<SealedFields, 'open' | 'seal'>;
  readonly appVersion: string;
  readonly places: () => Places;
}

export interface ExportOrder {
  readonly accountId: string;
  readonly categories: readonly CategoryId[];
  readonly target: string;
  readonly onProgress: OnProgress;
}

/** Gives the migration key, which is kept nowhere. */
export async function exportAccount(
  { scope, sealedFields, appVersion, places }: ExportNeeds,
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
    removeAbandonedWrites(target);
    await rm(held, { recursive: true, force: true });
    await mkdir(held, { recursive: true, mode: 0o700 });
    let bytes = 0;
    for (const name of entriesOf(home)) {
      if (categories.includes(categoryOf(name))) bytes += await hold({ home, held, pack }, name);
    }
    if (categories.includes(categoryOf(KNOWLEDGE))) bytes += await holdChosenKnowledge(held);
    await notePlaces(held, places());
    const cipher = sealingStream(header, key);
    const file = createWriteStream(unfinished, { mode: OWNER_ONLY, flush: true });
    file.write(headerBytes(header));
    const tar = Readable.from(create({ cwd: held, portable: true, filter: asOwnFile }, ['.']));
    await pipeline(tar, countingStream(bytes, onProgress), createGzip(), cipher, file, { end: false });
    file.end(cipher.getAuthTag());
    await once(file, 'close');
    await renameWithRetry(unfinished, target);
    return migrationKey;
  } catch (error) {
    if (error instanceof CodedError) throw error;
    const message = t('数据没能导出：{p0}', { p0: userFacingError(error) });
    throw new CodedError('NOT_EXPORTED', message, { cause: error });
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

/**
 * Another computer doesn't have the folder that people chose for the company's papers: there they lie in the account's own.
 * Gives their size.
 */
async function holdChosenKnowledge(held: string): Promise<number> {
  const settings = join(held, KNOWLEDGE_SETTINGS);
  const { root, ...others } = record(jsonIn(await readFile(settings, 'utf8').catch(() => '')));
  const chosen = text(root).trim();
  if (chosen === '') return 0;
  if (!existsSync(chosen)) {
    const message = t('找不到知识库文件夹 {path}。请接上它所在的磁盘，或者这次不导出“{category}”', {
      path: chosen,
      category: t(CATEGORIES.memory.label),
    });
    throw new CodedError('KNOWLEDGE_MISSING', message);
  }
  await writeFile(settings, JSON.stringify(others), { mode: OWNER_ONLY });
  await rm(join(held, KNOWLEDGE), { recursive: true, force: true });
  // Nothing of it is changed on the way, since it holds no secrets.
  const holding = { home: chosen, held: join(held, KNOWLEDGE), pack: (_way: string, json: string) => json };
  await mkdir(holding.held, { recursive: true });
  let bytes = 0;
  for (const part of KNOWLEDGE_PARTS) bytes += await hold(holding, part);
  return bytes;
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
    else if (way.endsWith('.json') && found.size <= MAX_BYTES_WITH_SECRETS) {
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
