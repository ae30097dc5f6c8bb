// Virus scanners, indexers and backup tools on Windows hold files for short moments. Whatever fails only because of
// that is tried again, within one waiting budget for the whole operation; what stays locked is named to the user.

import { renameSync } from 'node:fs';
import { basename, relative, sep } from 'node:path';
import { t } from '../texts/translate.ts';

export interface RetryPolicy {
  /** Elsewhere a denied file stays denied, so waiting would be in vain. */
  readonly active: boolean;
  readonly delaysMs: readonly number[];
  readonly budgetMs: number;
  /** These operations block, hence so does the wait. */
  readonly sleep: (milliseconds: number) => void;
}

export const fsRetryPolicy: RetryPolicy = {
  active: process.platform === 'win32',
  delaysMs: [50, 100, 150, 250, 400, 600, 850, 1000, 1000],
  budgetMs: 4500,
  sleep: (milliseconds) => {
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, milliseconds);
  },
};

/** Shared by every retry of one whole operation, such as the copy of a tree. */
export interface RetryBudget {
  spentMs: number;
  readonly policy: RetryPolicy;
}

export const newRetryBudget = (policy: RetryPolicy = fsRetryPolicy): RetryBudget => ({ spentMs: 0, policy });

const lockCodes = new Set(['EBUSY', 'EPERM', 'EACCES', 'ETXTBSY']);

export function isLockError(error: unknown, policy: RetryPolicy = fsRetryPolicy): boolean {
  return policy.active && lockCodes.has((error as NodeJS.ErrnoException | undefined)?.code ?? '');
}

/** Throws while another program holds the file, before anything is given up for its move. */
export const assertMovable = (path: string): void => renameSync(path, path);

export interface LockRetryOptions {
  readonly budget?: RetryBudget;
  readonly beforeRetry?: (attempt: number, error: unknown) => void;
}

export function retryOnLock<T>(
  operation: () => T,
  { budget = newRetryBudget(), beforeRetry }: LockRetryOptions = {},
): T {
  const { policy } = budget;
  for (let attempt = 0; ; attempt++) {
    try {
      return operation();
    } catch (error) {
      const delay = policy.delaysMs[attempt];
      if (!isLockError(error, policy) || delay === undefined || budget.spentMs + delay > policy.budgetMs) throw error;
      beforeRetry?.(attempt, error);
      budget.spentMs += delay;
      policy.sleep(delay);
    }
  }
}

/** Says which file or folder is in use; its message is for people. */
export class FileLockedError extends Error {
  readonly fileLocked = true;
  readonly lockedPath: string;
  declare readonly code?: string;

  constructor(cause: unknown, kind: 'file' | 'folder', lockedPath: string, name: string) {
    const message =
      kind === 'file'
        ? t('文件“{name}”正被其他程序使用，请关闭后重试', { name })
        : t('文件夹“{name}”正被其他程序使用，请关闭后重试', { name });
    super(message, { cause });
    this.lockedPath = lockedPath;
    const { code, errno, syscall, path, dest } = cause as NodeJS.ErrnoException & { dest?: string };
    Object.assign(this, { code, errno, syscall, path, dest });
  }
}

export const fileLockedError = (cause: unknown, kind: 'file' | 'folder', lockedPath: string, displayName: string) =>
  new FileLockedError(cause, kind, lockedPath, displayName);

export const isFileLockedError = (error: unknown): error is FileLockedError => error instanceof FileLockedError;

/** The name by which people know an item below this folder. */
export const displayPath = (root: string, path: string): string =>
  relative(root, path).split(sep).join('/') || basename(path);
