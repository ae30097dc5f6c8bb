// Tasks on their way to another computer or account, and from there.

import { CodedError } from '../../base/codedError.ts';
import { record } from '../../base/loose.ts';
import { codeVersion } from '../../base/places/resources.ts';
import { t } from '../../base/texts/translate.ts';
import type { AppConfig } from '../../core/accounts/appConfig.ts';
import {
  registerWorkspaceTaskTransferHandlers,
  type TaskTransferNeeds,
} from '../../features/tasks/transfer/register.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

const KEY_START = 'Quorvane/super-task-transfer/v1/';
const USUAL_KEY = `${KEY_START}a3b5c7d9e1f20486b8d0f2a4c6e83051`;

/**
 * Leaves out the three values that `answerTaskTransfer` works out itself from the installation,
 * the settings and the desktop's log, so a caller can't be asked for them.
 */
export interface TransferRuntimeNeeds
  extends Pick<RuntimeNeeds, 'desktop' | 'handlers' | 'settings'>,
    Omit<TaskTransferNeeds, 'appKey' | 'appVersion' | 'log'> {}

export function answerTaskTransfer(needs: TransferRuntimeNeeds): void {
  const { desktop, handlers, settings } = needs;
  registerWorkspaceTaskTransferHandlers(handlers, {
    ...needs,
    log: desktop.log,
    appVersion: codeVersion(desktop.installation),
    // Read anew at each call, not once at the start. A malformed setting therefore fails the
    // transfer that asks for the key, and the handlers are registered all the same.
    appKey: () => exportKey(settings.appConfig),
  });
}

/** Installations that exchange files without a password share the setting `superTask.exportKey`. */
export function exportKey({ superTask }: AppConfig): string {
  // The usual key steps in only when the setting is undefined. A null, a number or an empty string
  // goes on to the check below and is refused.
  const { exportKey: key = USUAL_KEY } = record(superTask);
  // The rest after the start must be exactly 32 characters from 0-9 and a-f: 31 of them, or one
  // capital letter, end in the error.
  if (typeof key === 'string' && key.startsWith(KEY_START) && /^[0-9a-f]{32}$/.test(key.slice(KEY_START.length))) {
    return key;
  }
  const message = t('设置 superTask.exportKey 的格式不对：要以 {start} 开头，后面是 32 个小写十六进制字符', {
    start: KEY_START,
  });
  throw new CodedError('INVALID_EXPORT_KEY', message);
}
