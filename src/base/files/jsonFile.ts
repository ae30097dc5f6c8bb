// Reads JSON state that may be damaged: an unreadable file is moved aside under a name with the time, never lost.

import { existsSync, readFileSync } from 'node:fs';
import { messageOf } from '../errors/messageOf.ts';
import { t } from '../texts/translate.ts';
import { renameWithRetrySync } from './atomicWrite.ts';
import { retryOnLock } from './lockRetry.ts';

type Warn = (text: string) => void;

/** Editors of Windows put a byte order mark before what people wrote. */
export const parseJsonFile = (content: string): unknown => JSON.parse(content.replace(/^\ufeff/, ''));

/** Where the file is now; nothing when it could not be moved. Then it must not be written over. */
export function quarantineCorruptFile(path: string, reason: string, onWarn: Warn = () => {}): string | undefined {
  const stamped = `${path}.corrupt-${Date.now()}`;
  let backup = stamped;
  for (let count = 1; existsSync(backup); count++) backup = `${stamped}-${count}`;
  try {
    renameWithRetrySync(path, backup);
  } catch (error) {
    onWarn(
      t('{path} 解析失败，且无法改名留档（{p1}），本次不会覆盖它：{p0}', { path, p0: reason, p1: messageOf(error) }),
    );
    return undefined;
  }
  onWarn(t('{path} 解析失败，已备份到 {backup}：{p0}', { path, backup, p0: reason }));
  return backup;
}

/** The object or list that the file holds; the fallback for a missing, damaged or otherwise filled file. */
export function readJsonSafe<T extends object>(path: string, fallback: T, onWarn: Warn = () => {}): T {
  let value: unknown;
  try {
    value = parseJsonFile(retryOnLock(() => readFileSync(path, 'utf8')));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') quarantineCorruptFile(path, messageOf(error), onWarn);
    return fallback;
  }
  if (typeof value === 'object' && value !== null) return value as T;
  onWarn(t('{path} 内容不是对象，已忽略', { path }));
  return fallback;
}
