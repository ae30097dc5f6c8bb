// Commands that ask the user for a folder or for files. While the dialog is open, somebody may switch the account or move the
// folder: what was chosen then counts for nothing.

import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { pickFiles } from '../../base/dialogs/dialogParent.ts';
import { userFacingError } from '../../base/errors/userFacing.ts';
import type { Log } from '../../base/log/log.ts';
import { text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { Sent } from '../../bridge/requests/index.ts';
import type { FolderAnswer, ImportResult, NoFolder, WorkFolder } from '../../bridge/requests/workFolders.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';
import { importWorkFolderFiles } from './importFiles.ts';
import type { WorkFolderStore } from './workFolderStore.ts';

export interface ChoosingNeeds {
  readonly workFolders: WorkFolderStore;
  readonly scope: Pick<AccountScope, 'getActiveAccountKey'>;
  readonly log: Log;
  /**
   * Passed in, so that the caller decides which window the dialog belongs to, and tests can answer
   * without one.
   */
  readonly pick: typeof pickFiles;
}

const canceled = { ok: false, canceled: true } as const;
const refusal = (message: string) => ({ ok: false, message }) as const;

/**
 * Registers a directory that exists already. A closed dialog gives no path and is answered as
 * canceled, which differs from a refusal in that it has no message.
 */
export async function pickFolder(
  { workFolders, scope, log, pick }: ChoosingNeeds,
  { name, setActive }: Sent<'WORK_FOLDER_PICK'>,
): Promise<FolderAnswer> {
  // Noted before the dialog opens. Read later, it would be the new account on both sides of the
  // comparison, and a switch would go unnoticed.
  const account = scope.getActiveAccountKey();
  const [path] = await pick({ kind: 'folder', title: t('选择工作空间目录（对话产出的文档默认落在这里）') });
  if (!path) return canceled;
  // Nothing is awaited between this check and the call of add, so no switch can slip in between
  // them.
  if (scope.getActiveAccountKey() !== account) return refusal(t('账号已切换，请重新选择目录'));
  const folder = await workFolders.add({ name: text(name), path });
  // Left out, setActive means yes. Only an explicit false leaves the active folder as it was.
  if (setActive !== false) await workFolders.setActive(folder.id);
  log.info('work-folder', '已登记工作空间', { id: folder.id, path });
  return { ok: true, folder };
}

export async function createFolder(
  { workFolders, scope, log, pick }: ChoosingNeeds,
  payload: Sent<'WORK_FOLDER_CREATE'>,
): Promise<FolderAnswer> {
  const name = text(payload.name).trim();
  if (name === '') return refusal(t('请先给工作空间起个名字'));
  const account = scope.getActiveAccountKey();
  const chooseParent = () => pick({ kind: 'folder', title: t('选择放置「{p0}」的位置', { p0: name }) });
  // A parent path in the payload spares the user the dialog; blank text counts as none.
  const parent = text(payload.parentPath).trim() || (await chooseParent())[0];
  if (!parent) return canceled;
  if (scope.getActiveAccountKey() !== account) return refusal(t('账号已切换，请重新选择目录'));
  const path = join(parent, directoryNameFor(name));
  try {
    // With recursive, a directory that exists already is no error: it becomes the folder, with
    // whatever it contains.
    await mkdir(path, { recursive: true });
  } catch (error) {
    return refusal(t('创建目录失败：{p0}', { p0: userFacingError(error, t('目录不可写')) }));
  }
  // The typed name is kept for the list, while the directory may be called otherwise: 'a/b:c' lies
  // in 'a_b_c'.
  const folder = await workFolders.add({ name, path });
  await workFolders.setActive(folder.id);
  log.info('work-folder', '已新建工作空间', { id: folder.id, path });
  return { ok: true, folder };
}

/**
 * Points a folder to another directory under the same id, so chats bound to it follow. The store
 * rejects a directory that is invalid or belongs to another folder, and the catch turns this into
 * a refusal with a message.
 */
export async function rebindFolder(needs: ChoosingNeeds, { id }: Sent<'WORK_FOLDER_REBIND'>): Promise<FolderAnswer> {
  const { workFolders, scope, pick } = needs;
  try {
    const account = scope.getActiveAccountKey();
    const folder = await workFolders.get(text(id));
    if (!folder) return refusal(t('找不到该工作空间'));
    const [path] = await pick({ kind: 'folder', title: t('选择新的工作空间目录（现有文件不迁移）'), at: folder.path });
    if (!path) return canceled;
    if (scope.getActiveAccountKey() !== account) return refusal(t('账号已切换，请重新选择目录'));
    return { ok: true, folder: await workFolders.rebind(folder.id, path) };
  } catch (error) {
    return refusal(userFacingError(error, t('操作失败，请稍后重试')));
  }
}

export async function importFiles(
  needs: ChoosingNeeds,
  { id }: Sent<'WORK_FOLDER_IMPORT_FILES'>,
): Promise<ImportResult | NoFolder> {
  const { workFolders, scope, pick } = needs;
  try {
    const account = scope.getActiveAccountKey();
    const folder = await workFolders.get(text(id));
    if (!folder) return refusal(t('找不到该工作空间'));
    const files = await pick({ kind: 'open', many: true, title: t('添加文件到工作空间（同名文件不覆盖）') });
    if (files.length === 0) return canceled;
    // The account comes first: the lookup in the next check reads the list of whichever account is
    // active then.
    if (scope.getActiveAccountKey() !== account) return refusal(t('账号已切换，请重新添加文件'));
    if (!(await isStillAt(workFolders, folder))) return refusal(t('工作空间目录已变化，请重新添加文件'));
    // The await matters: without it a rejection would pass by the catch below and reach the caller
    // as an error.
    return await importWorkFolderFiles(folder.path, files);
  } catch (error) {
    return refusal(userFacingError(error, t('导入失败')));
  }
}

/**
 * Looks the folder up again by id. One that was removed meanwhile has no path, so it counts as
 * moved too.
 */
const isStillAt = async (workFolders: WorkFolderStore, { id, path }: WorkFolder) =>
  (await workFolders.get(id))?.path === path;

/** What no system takes in a name is replaced; a name that begins with a dot would be hidden. */
const directoryNameFor = (name: string): string =>
  name
    .replace(/[\\/:*?"<>|]/g, '_')
    .replace(/^\.+/, '')
    .trim() || 'workspace';
