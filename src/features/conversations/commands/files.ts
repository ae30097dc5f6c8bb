// Files on their way between people and employees: what somebody adds to a message is kept until it is read, and what a chat
// names is opened with the system's programs, or shown where it lies.

import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { openPathGuarded, toNativePath } from '../../../base/dialogs/openPath.ts';
import { safeFileName } from '../../../base/files/fileName.ts';
import { text } from '../../../base/loose.ts';
import { expandHome } from '../../../base/places/expandHome.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import type { SavedAttachment } from '../../../bridge/requests/conversations.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import type { AccountScope } from '../../../core/accounts/accountScope.ts';
import { decodeAttachment } from '../../../core/engines/commands/attachments.ts';
import type { System } from '../../../host/index.ts';
import type { ResolveConversationWorkingDirectory } from '../context/workingFolder.ts';

/**
 * saveAttachment takes only `scope` and openFile only the rest, so either can be called with just
 * its own part.
 */
export interface FileNeeds {
  readonly scope: Pick<AccountScope, 'accountPath'>;
  readonly system: Pick<System, 'openPath' | 'revealPath'>;
  readonly resolveConversationWorkingDirectory: ResolveConversationWorkingDirectory;
}

export function registerFileHandlers({ handle }: Registrar, needs: FileNeeds): void {
  handle('INPUT_SAVE_ATTACHMENT', (payload) => saveAttachment(needs, payload));
  handle('CONVERSATION_FILE_OPEN', (payload) => openFile(needs, payload));
}

/** For what has no file of its own, such as a pasted picture. */
export async function saveAttachment(
  { scope }: Pick<FileNeeds, 'scope'>,
  { dataBase64, name, mimeType }: Sent<'INPUT_SAVE_ATTACHMENT'>,
): Promise<SavedAttachment> {
  const bytes = decodeAttachment(text(dataBase64));
  // A number in place of the bytes means that the limit was passed. This has to be ruled out
  // before `length` is read.
  if (typeof bytes === 'number') throw new CodedError('TOO_LARGE', t('附件超过 50MB，暂不支持'));
  if (bytes.length === 0) throw new CodedError('INVALID_PAYLOAD', t('附件为空或解码失败'));
  const folder = scope.accountPath('attachments', '_input');
  // The time and six characters of a random id keep two pictures of the same name apart, so the
  // second doesn't overwrite the first.
  const filePath = join(folder, `${Date.now()}_${randomUUID().slice(0, 6)}_${safeFileName(text(name))}`);
  await mkdir(folder, { recursive: true });
  // Only the owner may read or write the file. The mode counts when a file is created, which the
  // new name provides for.
  await writeFile(filePath, bytes, { mode: 0o600 });
  return { filePath, kind: text(mimeType).startsWith('image/') ? 'image' : 'file', sizeBytes: bytes.length };
}

/**
 * Resolves the path, makes sure that something is there, and turns whatever went wrong into one
 * NOT_OPENED error with a text for the user.
 */
export async function openFile(
  { system, resolveConversationWorkingDirectory }: Omit<FileNeeds, 'scope'>,
  { conversationId, path, reveal }: Sent<'CONVERSATION_FILE_OPEN'>,
): Promise<{ readonly ok: true }> {
  const folder = await resolveConversationWorkingDirectory(text(conversationId));
  const named = expandHome(text(path));
  // A relative path is taken from the chat's folder, while an absolute one replaces it:
  // 'report.md' lands in the folder, '/x/setup.sh' stays as it is. The home folder is expanded
  // first, since a leading '~' would otherwise pass for a relative name.
  const file = resolve(folder, toNativePath(named));
  if (!existsSync(file)) throw new CodedError('FILE_NOT_FOUND', t('找不到这个文件，它可能已被移动或删除'));
  const failure = t('系统没能打开它，请在文件夹里找到它再打开');
  // openPathGuarded works with reasons, so success becomes an empty string and failure the
  // message.
  const open = async (native: string) => ((await system.openPath(native)) ? '' : failure);
  // Revealing starts nothing and therefore skips the guard. Either way a falsy `reason` (false or
  // '') means success. Only a literal true reveals; other values open the file.
  const reason = reveal === true ? !(await system.revealPath(file)) && failure : await openPathGuarded(file, open);
  if (reason) throw new CodedError('NOT_OPENED', reason);
  return { ok: true };
}
