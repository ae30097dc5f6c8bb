// The folders that chats can work in, kept up to date by the main process.

import { shallowRef } from 'vue';
import { t } from '../../src/base/texts/translate.ts';
import type { NoFolder, WorkFolder } from '../../src/bridge/requests/workFolders.ts';
import { type Conversation, quorvane } from '../bridge.ts';
import { succeeds, tell } from '../notices.ts';

/** Last used first. */
export const workFolders = shallowRef<readonly WorkFolder[]>([]);
/** Where new chats begin. */
export const activeFolderId = shallowRef<string | null>(null);

export const folderOf = ({ workFolderId }: Conversation): WorkFolder | undefined =>
  workFolders.value.find(({ id }) => id === workFolderId);

export async function readWorkFolders(): Promise<void> {
  const { folders, activeId } = await quorvane.workFolder.list();
  workFolders.value = folders;
  activeFolderId.value = activeId;
}

/** Gives the function that ends it. */
export const followWorkFolders = (): (() => void) =>
  quorvane.workFolder.onChanged(() => void succeeds(readWorkFolders()));

/** Null: the account's own folder. */
export const bindChat = (conversationId: string, workFolderId: string | null): Promise<unknown> =>
  outcomeOf(quorvane.workFolder.bind(conversationId, workFolderId));

/** Asks for a folder, for this chat alone. */
export async function chooseFolderFor(conversationId: string): Promise<void> {
  const answer = await outcomeOf(quorvane.workFolder.pick({ setActive: false }));
  if (answer?.ok) await bindChat(conversationId, answer.folder.id);
}

/** Tells of a refusal or failure. Nothing after a failure. */
export async function outcomeOf<Answer extends { readonly ok: boolean }>(
  asked: Promise<Answer | NoFolder>,
): Promise<Answer | NoFolder | undefined> {
  let answer: Answer | NoFolder | undefined;
  await succeeds(
    asked.then((given) => {
      answer = given;
    }),
  );
  if (answer && 'message' in answer && typeof answer.message === 'string') tell(answer.message);
  return answer;
}

export async function importFilesTo({ id }: WorkFolder): Promise<void> {
  const answer = await outcomeOf(quorvane.workFolder.importFiles(id));
  if (!answer || !('failed' in answer)) return;
  const [first] = answer.failed;
  tell(
    first
      ? t('{name} 没有添加：{reason}', { name: first.name, reason: first.message })
      : t('已添加 {n} 个文件', { n: answer.imported.length }),
  );
}
