// The commands with which people take an account's data to another computer.

import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { pickFiles } from '../../../base/dialogs/dialogParent.ts';
import { ensureSaveExtension } from '../../../base/dialogs/saveFile.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { list, present, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import { broadcast } from '../../../bridge/pushes.ts';
import type { DataFileInspection } from '../../../bridge/requests/dataMoves.ts';
import type { Window } from '../../../host/index.ts';
import type { AccountContext } from '../accountContext.ts';
import { accountIdHash, readArchive } from '../archive/archiveFile.ts';
import { CATEGORIES, CATEGORY_IDS } from '../archive/categories.ts';
import { type ExportNeeds, exportAccount } from '../archive/exportAccount.ts';
import { MoveHistory } from '../archive/history.ts';
import { importAccount } from '../archive/importAccount.ts';
import { userIdOf } from '../userRecord.ts';

/**
 * Used for the suggested name as well as for the filters of both dialogs, so that a saved file can
 * be found again when opening.
 */
const EXTENSION = 'qvbk';

export interface DataMoveNeeds
  extends Pick<AccountContext, 'log' | 'scheduleAccountResync' | 'scope' | 'serviceAuth'>,
    ExportNeeds {
  /** By default the system's. */
  readonly dialog?: typeof pickFiles;
}

/**
 * The busy flag and the accepted code live in this closure: the commands of one registration share
 * them, and they are gone once the process ends.
 */
export function registerDataMoves({ handle }: Registrar, needs: DataMoveNeeds): void {
  const { scope, serviceAuth, log, dialog = pickFiles } = needs;
  // Read anew for each request, because people may sign in or out between two of them. An empty
  // result counts as nobody being signed in.
  const accountId = () => userIdOf(serviceAuth?.getAuthState().user);
  const onProgress = (percent: number) => broadcast('DATA_MIGRATION_PROGRESS', { percent });
  let isBusy = false;
  /** A code counts only once for the service; whoever mistypes the key needs no other one. */
  let acceptedCode = '';

  // Lets one export or import run at a time; a second one is refused at once rather than queued.
  // No await stands between the check and the setting of the flag, so two requests cannot both get
  // past it. The `finally` frees the flag after a failure or a cancelled dialog too; without it
  // one failed export would block all later ones.
  async function alone<Result>(work: () => Promise<Result>): Promise<Result> {
    if (isBusy) throw new CodedError('BUSY', t('正在导出或导入数据，请等它完成'));
    isBusy = true;
    try {
      return await work();
    } finally {
      isBusy = false;
    }
  }

  handle('DATA_MIGRATION_CATEGORIES', () =>
    CATEGORY_IDS.map((id) => ({ id, label: t(CATEGORIES[id].label), preselected: CATEGORIES[id].preselected })),
  );

  handle('DATA_MIGRATION_EXPORT', ({ categoryIds }, from) =>
    alone(async () => {
      // Taken before the dialog opens, so the file belongs to the account that asked, however long
      // the dialog stays open.
      const id = accountId();
      if (!id || !scope.getActiveAccountKey()) throw new CodedError('SIGN_IN_FIRST', t('请先登录'));
      // Filters the known categories instead of the asked ones, which drops unknown ids and
      // duplicates and keeps a fixed order: ['x', 'conversations', 'conversations'] becomes
      // ['conversations'].
      const categories = CATEGORY_IDS.filter((category) => list(categoryIds).includes(category));
      if (categories.length === 0) throw new CodedError('NOTHING_CHOSEN', t('请至少选择一类数据'));
      const target = await whereTo(dialog, from);
      if (!target) return { ok: false, canceled: true };
      const migrationKey = await exportAccount(needs, { accountId: id, categories, target, onProgress });
      try {
        // Comes after the file is written, so a cancelled or failed export leaves no entry saying
        // 'done'.
        new MoveHistory(scope.privateRoot()).add({
          ...{ id: randomUUID(), type: 'export', at: new Date().toISOString(), file: target },
          ...{ binding: 'account', categories, status: 'done' },
        });
      } catch (error) {
        // Without its key the file would be lost.
        log.warn('data-migration', '导出记录没有写入', { error: messageOf(error) });
      }
      return { ok: true, path: target, migrationKey };
    }),
  );

  handle('DATA_MIGRATION_INSPECT', (_asked, from) => inspect(dialog, from, accountId()));

  handle('DATA_MIGRATION_SEND_VERIFY_CODE', async () => {
    if (!serviceAuth) return { ok: false, unsupported: true };
    const sent = await serviceAuth.sendSelfVerifyCode();
    // A refusal by the service goes to the page unchanged, with the service's own message.
    if (!sent.ok) return sent;
    return { ok: true, target: text(sent.target), requestId: text(sent.requestId) };
  });

  handle('DATA_MIGRATION_IMPORT', ({ file, migrationKey, verifyCode, verifyRequestId }) =>
    alone(async () => {
      const id = accountId();
      const remarks: string[] = [];
      // Ties the accepted code to the account and to the request it was sent for: 'u1', 'r1' and
      // '123456' give '["u1","r1","123456"]'. After a change of account or a newly sent code the
      // strings differ, and the service is asked again.
      const code = JSON.stringify([id, verifyRequestId, verifyCode]);
      if (serviceAuth && id && code !== acceptedCode) {
        const checked = await serviceAuth.checkSelfVerifyCode(text(verifyCode).trim(), text(verifyRequestId));
        // A wrong code ends the import here. A service that cannot check codes does not: its
        // message joins the remarks, and nothing is remembered as accepted.
        if (!checked.ok && !checked.unsupported) return { ok: false, message: checked.message };
        // Remembered before the import starts, because the import may still fail over a mistyped
        // key and the service would not take the same code twice.
        if (checked.ok) acceptedCode = code;
        else remarks.push(checked.message);
      }
      const order = { file: text(file), migrationKey: text(migrationKey), accountId: id, onProgress };
      try {
        const { skipped } = await importAccount({ ...needs, log }, order);
        // Reached only when the import went through. If it throws, the accepted code stays for the
        // next try.
        acceptedCode = '';
        if (skipped > 0) {
          const values = { p0: skipped, n: skipped };
          remarks.push(t('已跳过 {p0} 个指向备份之外、已失效或循环的链接（或不安全的路径），其余数据照常导入', values));
        }
        // Without remarks the joined text is empty and becomes undefined, so the page gets no
        // blank message.
        return present({ ok: true, needsRestart: true, message: remarks.join('\n') || undefined });
      } catch (error) {
        // A coded error carries a text meant for people and becomes an ordinary answer; anything
        // else goes on to the caller. The cause is written to the log alone.
        if (!(error instanceof CodedError)) throw error;
        log.warn('data-migration', '导入失败', { code: error.code, cause: String(error.cause ?? '') });
        return { ok: false, message: error.message };
      }
    }),
  );

  handle('DATA_MIGRATION_HISTORY', () => new MoveHistory(scope.privateRoot()).all());
  handle('DATA_MIGRATION_RESTART', () => {
    needs.scheduleAccountResync();
    return undefined;
  });
}

async function whereTo(dialog: typeof pickFiles, parent: Window): Promise<string | undefined> {
  // The first ten characters of the ISO time are year, month and day in UTC, so near midnight the
  // name may show another day than the local calendar.
  const name = `Quorvane-${new Date().toISOString().slice(0, 10)}.${EXTENSION}`;
  const at = join(homedir(), 'Documents', name);
  const [chosen] = await dialog({ kind: 'save', title: t('导出我的数据'), at, filters: filters(), parent });
  // A cancelled dialog gives no path, and undefined passes through; the export reports that as
  // canceled.
  return chosen && ensureSaveExtension(chosen, name, existsSync);
}

/**
 * A function rather than a constant, so that the label is translated each time a dialog opens.
 */
const filters = () => [{ name: t('Quorvane 加密备份'), extensions: [EXTENSION] }];

/**
 * Tells what a backup holds before people enter a key: the header is read with the path alone.
 * Failures that have a code come back as an answer, as in the import.
 */
async function inspect(dialog: typeof pickFiles, parent: Window, accountId: string): Promise<DataFileInspection> {
  const [file] = await dialog({ kind: 'open', title: t('选择数据备份文件'), filters: filters(), parent });
  if (!file) return { ok: false, message: t('已取消'), canceled: true };
  try {
    const { header } = await readArchive(file);
    const { createdAt, appVersion, binding } = header;
    const categories = CATEGORY_IDS.filter((id) => header.categories.includes(id));
    // `accountMatch` is there only for files bound to an account, since spreading `false` adds no
    // field. The header holds a hash of the account id, so the current id is hashed for the
    // comparison; with nobody signed in the answer is false.
    return {
      ok: true,
      file,
      sizeBytes: (await stat(file)).size,
      header: { createdAt, appVersion, binding, categories: categories.map((id) => t(CATEGORIES[id].label)) },
      ...(binding === 'account' && {
        accountMatch: accountId !== '' && accountIdHash(accountId) === header.accountIdHash,
      }),
    };
  } catch (error) {
    if (!(error instanceof CodedError)) throw error;
    return { ok: false, message: error.message };
  }
}
