// What pages ask of work folders.

import { mkdir } from 'node:fs/promises';
import { CodedError } from '../../base/codedError.ts';
import { pickFiles } from '../../base/dialogs/dialogParent.ts';
import { text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import { broadcast } from '../../bridge/pushes.ts';
import type { Sent } from '../../bridge/requests/index.ts';
import type { System, Window } from '../../host/index.ts';
import { type BindNeeds, bindChat } from './bindChat.ts';
import { type ChoosingNeeds, createFolder, importFiles, pickFolder, rebindFolder } from './choosing.ts';
import { type RemovalNeeds, removeFolder } from './removeFolder.ts';
import { isLocalDirectory, type WorkFolderStore } from './workFolderStore.ts';

/**
 * Leaves out pick, because it depends on the window that asks and is made anew for each request.
 */
export interface WorkFolderNeeds
  extends Omit<ChoosingNeeds, 'pick'>,
    Pick<BindNeeds, 'isSuperTaskChat' | 'workflowTaskActions'> {
  readonly workFolders: WorkFolderStore;
  /**
   * One store serves both binding and removal, so it must have the methods that either of them
   * needs.
   */
  readonly conversations: BindNeeds['conversations'] & RemovalNeeds['conversations'];
  readonly deleteConversation: RemovalNeeds['deleteConversation'];
  readonly system: Pick<System, 'openPath'>;
}

/**
 * Connects each request to the store or to a command. Ids and names pass through text first, here
 * or in the command, since payloads come from pages.
 */
export function registerWorkFolderHandlers({ handle }: Registrar, needs: WorkFolderNeeds): void {
  const { workFolders } = needs;
  // Adds a pick whose dialog belongs to the asking window. The command's own question is kept, and
  // only the parent is added.
  const askingIn = (parent: Window): ChoosingNeeds => ({
    ...needs,
    pick: (question) => pickFiles({ ...question, parent }),
  });
  // Changes are announced from the store and not by each handler, so commands needn't do it
  // themselves. The push carries no data; pages have to ask for the list again.
  workFolders.onChanged(() => broadcast('WORK_FOLDER_CHANGED', undefined));

  // The store says undefined when no folder is active, while pages get null.
  handle('WORK_FOLDER_LIST', async () => ({
    folders: await workFolders.list(),
    activeId: (await workFolders.getActive())?.id ?? null,
  }));
  handle('WORK_FOLDER_GET_ACTIVE', async () => (await workFolders.getActive()) ?? null);
  handle('WORK_FOLDER_SET_ACTIVE', async ({ id }) => (await workFolders.setActive(text(id))) ?? null);
  handle('WORK_FOLDER_PICK', (payload, from) => pickFolder(askingIn(from), payload));
  handle('WORK_FOLDER_CREATE', (payload, from) => createFolder(askingIn(from), payload));
  // Here the path comes from the page and not from a dialog, so it is checked before it reaches
  // the store. A bad one throws, unlike the dialog commands, which answer with a refusal.
  handle('WORK_FOLDER_REGISTER', ({ path, name }) => {
    if (!isLocalDirectory(text(path).trim())) throw new CodedError('INVALID_PATH', t('请选择有效的本地目录'));
    return workFolders.add({ path: text(path), name: text(name) });
  });
  handle('WORK_FOLDER_REBIND', (payload, from) => rebindFolder(askingIn(from), payload));
  handle('WORK_FOLDER_RENAME', async ({ id, name }) => (await workFolders.rename(text(id), text(name))) ?? null);
  handle('WORK_FOLDER_IMPORT_FILES', (payload, from) => importFiles(askingIn(from), payload));
  handle('WORK_FOLDER_REMOVE', (payload) => removeFolder(needs, payload));
  handle('WORK_FOLDER_REVEAL', (payload) => revealFolder(needs, payload));
  handle('WORK_FOLDER_BIND', (payload) => bindChat(needs, payload));
}

/**
 * Opens the folder in the system's file manager. An unknown id and a folder that can't be opened
 * are both thrown as coded errors.
 */
async function revealFolder({ workFolders, system }: WorkFolderNeeds, { id }: Sent<'WORK_FOLDER_REVEAL'>) {
  const folder = await workFolders.get(text(id));
  if (!folder) throw new CodedError('WORK_FOLDER_NOT_FOUND', t('找不到该工作空间'));
  // A folder deleted on disk is made again, empty, so that there is something to open. When that
  // fails, for example because a file has its place, the error is held back for the message below.
  const isThere = await mkdir(folder.path, { recursive: true }).then(
    () => true,
    () => false,
  );
  // The system is asked to open the path only if the directory is there.
  if (!isThere || !(await system.openPath(folder.path))) {
    throw new CodedError('NOT_OPENED', t('打不开文件夹 {path}，请检查它是否还在', { path: folder.path }));
  }
  return { ok: true } as const;
}
