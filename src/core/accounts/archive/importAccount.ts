// Opens a file with an account's data. Nothing that is there changes yet: the data lies ready until the next start, which
// takes it over before anything else has read or written the account's home.

import { randomUUID } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { basename, join, relative, sep } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { extractTarSafely, LARGE_ARCHIVE_LIMITS, UnsafeArchiveError } from '../../../base/files/archive.ts';
import { renameWithRetry, writeJsonAtomic } from '../../../base/files/atomicWrite.ts';
import { isLockError } from '../../../base/files/lockRetry.ts';
import type { Log } from '../../../base/log/log.ts';
import { t } from '../../../base/texts/translate.ts';
import type { AccountScope } from '../accountScope.ts';
import type { SealedFields } from '../sealedFields.ts';
import { accountIdHash, archiveKey, openingStream, readArchive } from './archiveFile.ts';
import { MoveHistory } from './history.ts';
import { type PendingImport, pendingImportPath } from './pendingImport.ts';
import { countingStream, type OnProgress } from './progress.ts';
import { MAX_BYTES_WITH_SECRETS, sealsOf, secretsKey, unpackSecrets } from './travellingSecrets.ts';

export interface ImportNeeds {
  readonly scope: AccountScope;
  readonly sealedFields: Pick<SealedFields, 'open' | 'seal'>;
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
  { scope, sealedFields, log }: ImportNeeds,
  { file, migrationKey, accountId, onProgress }: ImportOrder,
): Promise<{ readonly skipped: number }> {
  const archive = await readArchive(file);
  const { header, dataStart, dataEnd } = archive;
  if (header.binding === 'account') {
    if (!accountId) {
      throw new CodedError('SIGN_IN_FIRST', t('此备份绑定了账户：请先登录导出时使用的同一账号，再导入'));
    }
    if (accountIdHash(accountId) !== header.accountIdHash) {
      throw new CodedError('OTHER_ACCOUNT', t('账户不匹配：此备份属于另一个账号，无法在当前登录身份下解密'));
    }
  }
  const key = await archiveKey(header, migrationKey, accountId);
  const accountKey = scope.getActiveAccountKey() ?? 'root';
  const ready = scope.devicePath(`import-staging-${accountKey}`);
  const staging = `${ready}-new`;
  let skipped = 0;
  try {
    await rm(staging, { recursive: true, force: true });
    await mkdir(staging, { recursive: true, mode: 0o700 });
    const sealed = createReadStream(file, { start: dataStart, end: dataEnd - 1 });
    const counted = countingStream(dataEnd - dataStart, onProgress);
    await extractTarSafely([sealed, counted, openingStream(archive, key)], {
      cwd: staging,
      links: 'inside',
      limits: LARGE_ARCHIVE_LIMITS,
      onUnsafe: (path, { message }) => {
        skipped += 1;
        log.warn('data-migration', '导入跳过不安全的条目', { path, reason: message });
      },
    }).catch((error) => {
      throw whyNotOpened(error);
    });
    if ((await readdir(staging)).length === 0) throw new CodedError('EMPTY', t('备份内容为空'));
    await sealSecretsAnew(staging, secretsKey(key), (way) => sealsOf(scope.privateRoot(), way, sealedFields));
    const { binding, categories } = header;
    const [id, at] = [randomUUID(), new Date().toISOString()];
    // Only a whole import takes the place of an earlier one that nobody restarted for.
    const history = new MoveHistory(scope.privateRoot());
    for (const earlier of history.all()) if (earlier.status === 'staged') history.setStatus(earlier.id, 'failed');
    await rm(pendingImportPath(scope), { force: true });
    await rm(ready, { recursive: true, force: true });
    await renameWithRetry(staging, ready);
    history.add({ id, type: 'import', at, file, binding, categories, status: 'staged' });
    const pending: PendingImport = { accountKey, staging: ready, at, sourceFile: basename(file), moveId: id, tries: 0 };
    writeJsonAtomic(pendingImportPath(scope), pending);
    return { skipped };
  } catch (error) {
    await rm(staging, { recursive: true, force: true });
    throw error;
  }
}

/** A wrong key shows itself as damage. A full disk must not be taken for one. */
function whyNotOpened(error: unknown): unknown {
  if (error instanceof UnsafeArchiveError) {
    return new CodedError('UNSAFE', t('迁移包里含不安全的路径，已拒绝导入'), { cause: error });
  }
  const { code = '' } = error as NodeJS.ErrnoException;
  if (['ENOSPC', 'EDQUOT', 'EROFS', 'EIO'].includes(code) || isLockError(error)) {
    const values = { p0: messageOf(error) };
    return new CodedError('NOT_WRITTEN', t('数据没能写到这台电脑上：{p0}', values), { cause: error });
  }
  return new CodedError('WRONG_KEY', t('解密失败：密钥不正确（请核对导出时展示的迁移密钥）'), { cause: error });
}

async function sealSecretsAnew(staging: string, key: Buffer, seals: (way: string) => ReturnType<typeof sealsOf>) {
  for (const entry of await readdir(staging, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile() || !entry.name.endsWith('.json')) continue;
    const path = join(entry.parentPath, entry.name);
    const { mode, size } = await stat(path);
    if (size > MAX_BYTES_WITH_SECRETS) continue;
    const json = await readFile(path, 'utf8');
    const sealed = unpackSecrets(json, seals(relative(staging, path).replaceAll(sep, '/')), key);
    if (sealed !== json) await writeFile(path, sealed, { mode });
  }
}
