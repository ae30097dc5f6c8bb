// Copies files that people chose into a work folder. What lies there already stays as it is.

import { constants } from 'node:fs';
import { copyFile, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { CodedError } from '../../base/codedError.ts';
import { userFacingError } from '../../base/errors/userFacing.ts';
import { t } from '../../base/texts/translate.ts';
import type { ImportResult } from '../../bridge/requests/workFolders.ts';

/** One that fails doesn't stop the others. */
export async function importWorkFolderFiles(directory: string, sources: readonly string[]): Promise<ImportResult> {
  // Without the directory every copy would fail, so this rejects the whole call instead of filling
  // the list of failures.
  if (!(await isOf(directory, 'isDirectory'))) throw new CodedError('FOLDER_MISSING', t('工作空间目录不可用'));
  const imported: string[] = [];
  const failed: { name: string; message: string }[] = [];
  // A path given twice is copied once; otherwise its second turn would fail on the copy just made.
  for (const source of new Set(sources)) {
    const name = basename(source);
    try {
      imported.push(await importFile(source, join(directory, name)));
    } catch (error) {
      failed.push({ name, message: userFacingError(error, t('导入失败')) });
    }
  }
  // No sources at all give ok with two empty lists.
  return { ok: failed.length === 0, imported, failed };
}

async function importFile(source: string, target: string): Promise<string> {
  if (!(await isOf(source, 'isFile'))) throw new CodedError('NO_FILE', t('请选择文件'));
  try {
    // The copy itself fails when the target exists. A check beforehand could be outdated by the
    // time of writing.
    await copyFile(source, target, constants.COPYFILE_EXCL);
  } catch (error) {
    // Only this code means a taken name. Other errors go on unchanged, to be worded by the caller.
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    throw new CodedError('FILE_EXISTS', t('同名文件已存在，未覆盖'));
  }
  return target;
}

/**
 * A path that can't be read counts as not being of that kind, so callers need no catch.
 */
const isOf = (path: string, kind: 'isFile' | 'isDirectory'): Promise<boolean> =>
  stat(path).then(
    (found) => found[kind](),
    () => false,
  );
