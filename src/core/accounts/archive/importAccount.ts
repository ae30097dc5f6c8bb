// Opens a file with an account's data. Nothing that is there changes yet: the data lies ready until the next start, which
// takes it over before anything else has read or written the account's home.

import { isUtf8 } from 'node:buffer';
import { randomUUID } from 'node:crypto';
import { createReadStream, existsSync } from 'node:fs';
import { mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { basename, join, relative, sep } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { extractTarSafely, LARGE_ARCHIVE_LIMITS, UnsafeArchiveError } from '../../../base/files/archive.ts';
import { renameWithRetry, writeJsonAtomic } from '../../../base/files/atomicWrite.ts';
import { assertRoomFor } from '../../../base/files/freeSpace.ts';
import { isLockError } from '../../../base/files/lockRetry.ts';
import type { Log } from '../../../base/log/log.ts';
import { t } from '../../../base/texts/translate.ts';
import type { AccountScope } from '../accountScope.ts';
import type { SealedFields } from '../sealedFields.ts';
import { accountIdHash, archiveKey, openingStream, readArchive } from './archiveFile.ts';
import { MoveHistory } from './history.ts';
import { type MovePlaces, movePlacesInLines, movePlacesInMemory, type Places, takeNotedPlaces } from './movedPlaces.ts';
import { type PendingImport, pendingImportPath } from './pendingImport.ts';
import { countingStream, type OnProgress } from './progress.ts';
import { MAX_BYTES_WITH_SECRETS, sealsOf, secretsKey, unpackSecrets } from './travellingSecrets.ts';

export interface ImportNeeds {
  readonly scope: AccountScope;
  readonly sealedFields: Pick<SealedFields, 'open' | 'seal'>;
  readonly places: () => Places;
  readonly log: Log;
}

export interface ImportOrder {
  readonly file: string;
  readonly migrationKey: string;
  /** Empty when nobody is signed in. */
  readonly accountId: string;
  readonly onProgress: OnProgress;
}

/** Gives how many entries were left out, since they lead out of the data. */
export async function importAccount(
  { scope, sealedFields, places, log }: ImportNeeds,
  { file, migrationKey, accountId, onProgress }: ImportOrder,
): Promise<{ readonly skipped: number }> {
  // The header can be read without the key, so the account is checked before anything is written.
  const archive = await readArchive(file);
  const { header, dataStart, dataEnd } = archive;
  // Both cases are told here, since `whyNotOpened` would later put a failed decryption down to the
  // migration key.
  if (header.binding === 'account') {
    if (!accountId) {
      throw new CodedError('SIGN_IN_FIRST', t('此备份绑定了账户：请先登录导出时使用的同一账号，再导入'));
    }
    if (accountIdHash(accountId) !== header.accountIdHash) {
      throw new CodedError('OTHER_ACCOUNT', t('账户不匹配：此备份属于另一个账号，无法在当前登录身份下解密'));
    }
  }
  const key = await archiveKey(header, migrationKey, accountId);
  // Each account has a staging folder of its own, and 'root' serves while no account is active.
  const accountKey = scope.getActiveAccountKey() ?? 'root';
  const ready = scope.devicePath(`import-staging-${accountKey}`);
  // Unpacking goes into a folder beside `ready`, so an earlier import that still waits there stays
  // whole if this one fails.
  const staging = `${ready}-new`;
  let skipped = 0;
  try {
    // What an interrupted try left behind would otherwise mix with the new files.
    await rm(staging, { recursive: true, force: true });
    await mkdir(staging, { recursive: true, mode: 0o700 });
    const unpack = async () => {
      await assertRoomFor(dataEnd - dataStart, staging);
      // `end` is inclusive while `dataEnd` is the first byte after the data: with 100 and 300, the
      // bytes 100 to 299 are read, the same 200 that `countingStream` expects.
      const sealed = createReadStream(file, { start: dataStart, end: dataEnd - 1 });
      const counted = countingStream(dataEnd - dataStart, onProgress);
      await extractTarSafely([sealed, counted, openingStream(archive, key)], {
        cwd: staging,
        links: 'inside',
        limits: LARGE_ARCHIVE_LIMITS,
        // Such an entry is only counted and logged, and the rest still unpacks. An
        // `UnsafeArchiveError` ends the import instead.
        onUnsafe: (path, { message }) => {
          skipped += 1;
          log.warn('data-migration', '导入跳过不安全的条目', { path, reason: message });
        },
      });
    };
    // Only errors of unpacking are translated. What fails further down, such as EMPTY, keeps its
    // own message.
    await unpack().catch((error) => {
      throw whyNotOpened(error);
    });
    // Must come before the check for emptiness: it removes the whole folder of the note, which
    // would otherwise make an archive without any data look filled. It gives nothing when no
    // folder has to move.
    const movePlaces = await takeNotedPlaces(staging, places());
    if ((await readdir(staging)).length === 0) throw new CodedError('EMPTY', t('备份内容为空'));
    for (const { path, way } of await filesBelow(staging)) {
      // A `.jsonl` file is streamed, since it may be too long for one string. It doesn't end in
      // `.json`, so the next line passes over it.
      if (path.endsWith('.jsonl') && movePlaces) await movePlacesInLines(path, way, movePlaces);
      if (!path.endsWith('.json')) continue;
      await changeText(path, (json) => {
        // The secrets are unpacked with the archive's key and the seals of this home. Without
        // places to move, that text is the result.
        const sealed = unpackSecrets(json, sealsOf(scope.privateRoot(), way, sealedFields), secretsKey(key));
        return movePlaces?.(sealed, way) ?? sealed;
      });
    }
    if (movePlaces) await changeMemory(join(staging, 'shared-memory.db'), movePlaces, log);
    const { binding, categories } = header;
    const [id, at] = [randomUUID(), new Date().toISOString()];
    // Only a whole import takes the place of an earlier one that nobody restarted for.
    const history = new MoveHistory(scope.privateRoot());
    // From here on the earlier import is given up. Its pending note goes before its folder, so
    // that at no moment a note names a folder that is already gone.
    for (const earlier of history.all()) if (earlier.status === 'staged') history.setStatus(earlier.id, 'failed');
    await rm(pendingImportPath(scope), { force: true });
    await rm(ready, { recursive: true, force: true });
    // A folder can't be renamed onto one that has files in it, hence the removal just before.
    await renameWithRetry(staging, ready);
    history.add({ id, type: 'import', at, file, binding, categories, status: 'staged' });
    // `moveId` ties the note to its entry in the history, which is where `setStatus` finds it by
    // id.
    const pending: PendingImport = { accountKey, staging: ready, at, sourceFile: basename(file), moveId: id, tries: 0 };
    // Written last: once the note exists, both the folder and the history entry it names are
    // there.
    writeJsonAtomic(pendingImportPath(scope), pending);
    return { skipped };
  } catch (error) {
    // Files that were just being unpacked may still come. What stays in spite of all goes at the next start.
    await rm(staging, { recursive: true, force: true, maxRetries: 10 }).catch(() => {});
    throw error;
  }
}

/** A wrong key shows itself as damage. A full disk must not be taken for one. */
function whyNotOpened(error: unknown): unknown {
  // The order counts: the last case takes whatever is left, so all that has another cause must be
  // picked out first.
  if (error instanceof UnsafeArchiveError) {
    return new CodedError('UNSAFE', t('迁移包里含不安全的路径，已拒绝导入'), { cause: error });
  }
  // Errors without a code, as many libraries throw them, get an empty one and match nothing in the
  // list.
  const { code = '' } = error as NodeJS.ErrnoException;
  if (['ENOSPC', 'EDQUOT', 'EROFS', 'EIO'].includes(code) || isLockError(error)) {
    const values = { p0: userFacingError(error) };
    return new CodedError('NOT_WRITTEN', t('数据没能写到这台电脑上：{p0}', values), { cause: error });
  }
  return new CodedError('WRONG_KEY', t('解密失败：密钥不正确（请核对导出时展示的迁移密钥）'), { cause: error });
}

/** `way` leads to each from the folder, with slashes. */
async function filesBelow(folder: string): Promise<readonly { readonly path: string; readonly way: string }[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  // A symbolic link is not a file to `isFile` here, so its target isn't changed by way of the
  // link.
  const paths = entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
  // Below `staging`, `hooks\hooks.json` becomes `hooks/hooks.json` on Windows too, the form in
  // which `movePlaces` compares names.
  return paths.map((path) => ({ path, way: relative(folder, path).replaceAll(sep, '/') }));
}

/**
 * Rewrites a file only when `by` gives another text. One above the size limit stays as it is, with
 * its old places.
 */
async function changeText(path: string, by: (json: string) => string): Promise<void> {
  const { mode, size } = await stat(path);
  if (size > MAX_BYTES_WITH_SECRETS) return;
  const bytes = await readFile(path);
  // Decoding would put replacement characters for the foreign bytes, and writing them back would
  // spoil the file.
  if (!isUtf8(bytes)) return; // a file of people's own, in another encoding
  const json = bytes.toString();
  const changed = by(json);
  if (changed !== json) await writeFile(path, changed, { mode });
}

/** A damaged one goes on as it is. */
async function changeMemory(path: string, move: MovePlaces, log: Log): Promise<void> {
  // `movePlacesInMemory` commits once at its end, so a failure on the way leaves the old values,
  // and the import goes on with them.
  try {
    if (existsSync(path)) await movePlacesInMemory(path, move);
  } catch (error) {
    log.warn('data-migration', '导入的工作流记录仍指向原来的文件夹', { error: messageOf(error) });
  }
}
