// Copies files of other assistants into the agent's home. Links are never followed, each file comes whole or not at all, and a
// failure costs one file. What is here already stays, unless it is to be replaced.

import { randomBytes } from 'node:crypto';
import { copyFile, lstat, mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { userFacingError } from '../../base/errors/userFacing.ts';
import { renameWithRetry, temporaryBeside, writeFileAtomicSync } from '../../base/files/atomicWrite.ts';
import { t } from '../../base/texts/translate.ts';
import type { Tally } from './tally.ts';

export interface CopyOptions {
  readonly tally: Tally;
  /** Replaces what is there. */
  readonly overwrite: boolean;
}

/** The agent reads it before every turn. */
const MAX_IDENTITY_BYTES = 64 * 1024;
/** By so much of its beginning a text is known again. */
const KNOWN_BY = 200;

const statOf = (path: string) => lstat(path).catch(() => undefined);

/** Those in `blocked` stay where they are, for the reason given there. */
export async function copySkillDirs(
  from: string,
  to: string,
  blocked: ReadonlyMap<string, string>,
  options: CopyOptions,
): Promise<void> {
  const { tally } = options;
  for (const entry of await entriesOf(from)) {
    const path = join(from, entry.name);
    const reason = blocked.get(entry.name);
    if (entry.isSymbolicLink()) tally.skippedFiles += 1;
    else if (reason !== undefined) tally.errors.push({ path, reason });
    else await copyDirRecursive(path, join(to, entry.name), options);
  }
}

export async function copyDirRecursive(from: string, to: string, options: CopyOptions): Promise<void> {
  if (!(await statOf(from))?.isDirectory()) return;
  for (const entry of await entriesOf(from)) {
    const [path, copy] = [join(from, entry.name), join(to, entry.name)];
    if (entry.isSymbolicLink()) options.tally.skippedFiles += 1;
    else if (entry.isDirectory()) await copyDirRecursive(path, copy, options);
    else if (entry.isFile()) await copyOneFile(path, copy, options);
  }
}

export async function copyOneFile(from: string, to: string, { overwrite, tally }: CopyOptions): Promise<void> {
  const isLink = (await statOf(from))?.isSymbolicLink();
  if (isLink || (!overwrite && (await statOf(to)))) {
    tally.skippedFiles += 1;
    return;
  }
  const copy = temporaryBeside(to, `.tmp-${process.pid}-${randomBytes(4).toString('hex')}`);
  try {
    await mkdir(dirname(to), { recursive: true });
    await copyFile(from, copy);
    await renameWithRetry(copy, to);
    tally.copiedFiles += 1;
  } catch (error) {
    await rm(copy, { force: true }).catch(() => {});
    tally.errors.push({ path: from, reason: userFacingError(error, t('这个文件没有复制成功')) });
  }
}

/** Adds a text to what the agent knows of itself, once. `label` says where it came from. */
export async function appendToSoul(agentHome: string, from: string, label: string, tally: Tally): Promise<void> {
  const file = await statOf(from);
  if (!file?.isFile() || file.size === 0) return;
  if (file.size > MAX_IDENTITY_BYTES) {
    tally.errors.push({ path: from, reason: t('这个文件太长，没有带过来') });
    return;
  }
  const path = join(agentHome, 'SOUL.md');
  try {
    const added = (await readFile(from, 'utf8')).replace(/^\ufeff/, '');
    const known = await readFile(path, 'utf8').catch((error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT') return '';
      throw error;
    });
    if (added.trim() === '' || known.includes(added.trim().slice(0, KNOWN_BY))) return;
    const marker = t('<!-- ─── 由 Quorvane 迁移工具从 {sourceLabel} 导入 ─── -->', { sourceLabel: label });
    writeFileAtomicSync(path, `${known.trimEnd()}\n\n${marker}\n${added}`.trimStart());
    tally.identityAppended = true;
  } catch (error) {
    const p0 = userFacingError(error, t('请检查磁盘空间或文件权限后重试'));
    tally.errors.push({ path: from, reason: t('SOUL.md 追加失败: {p0}', { p0 }) });
  }
}

export const entriesOf = (folder: string) => readdir(folder, { withFileTypes: true }).catch(() => []);
