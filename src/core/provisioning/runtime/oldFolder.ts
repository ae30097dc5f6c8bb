// Moves the runtimes of an older application to where they lie now. At no moment is the only whole copy gone.

import { cpSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { codeOf } from './failures.ts';

const removed = { recursive: true, force: true, maxRetries: 3 } as const;

/** Gives the folder to use. */
export function migrateLegacyRuntimeRoot(legacy: string, next: string, log: Log, rename = renameSync): string {
  if (legacy === next || isEmpty(legacy)) return next;
  try {
    if (!isEmpty(next)) {
      removeOld(legacy, log);
      return next;
    }
    mkdirSync(dirname(next), { recursive: true });
    rmSync(next, removed);
    try {
      rename(legacy, next);
    } catch (error) {
      if (codeOf(error) !== 'EXDEV') throw error;
      log.info('runtime', '运行时目录跨磁盘，复制一次', { legacy, next });
      copyWhole(legacy, next);
      removeOld(legacy, log);
    }
    log.info('runtime', '运行时目录已迁移', { legacy, next });
    return next;
  } catch (error) {
    log.warn('runtime', '运行时目录迁移失败，本次沿用旧目录，下次启动再试', { error: messageOf(error) });
    return isEmpty(legacy) ? next : legacy;
  }
}

/** Beside its place first: a copy that was cut off must not count as the runtime. */
function copyWhole(legacy: string, next: string): void {
  const unfinished = `${next}.copy`;
  rmSync(unfinished, removed);
  cpSync(legacy, unfinished, { recursive: true, preserveTimestamps: true, verbatimSymlinks: true });
  renameSync(unfinished, next);
}

function removeOld(legacy: string, log: Log): void {
  try {
    rmSync(legacy, removed);
  } catch (error) {
    log.warn('runtime', '旧运行时目录未能全部删除，之后的启动会再试', { error: messageOf(error) });
  }
}

function isEmpty(folder: string): boolean {
  try {
    return readdirSync(folder).length === 0;
  } catch {
    return true;
  }
}
