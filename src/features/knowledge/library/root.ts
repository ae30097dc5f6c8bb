// Moves the knowledge to another folder, or begins or goes on in one. Of a folder only our own three parts are touched.

import { existsSync } from 'node:fs';
import { cp, lstat, mkdir, readdir, rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { isPathInside } from '../../../base/files/insideRoot.ts';
import { t } from '../../../base/texts/translate.ts';
import type { RootMode } from '../../../bridge/requests/knowledge.ts';
import { ASSETS_DIR, DOCS_DIR, INDEX_DIR, LIBRARY_FILE } from '../folder.ts';

const PARTS = [DOCS_DIR, ASSETS_DIR, INDEX_DIR];

export const hasLibrary = (folder: string): boolean => existsSync(join(folder, INDEX_DIR, LIBRARY_FILE));

/** What can be done with a folder that somebody chose. */
export function modesFor(target: string): readonly RootMode[] {
  if (hasLibrary(target)) return ['open'];
  return PARTS.some((part) => existsSync(join(target, part))) ? [] : ['move', 'fresh'];
}

/** Says why a folder can't be used. */
export async function prepareRoot(root: string, target: string, mode: RootMode): Promise<void> {
  if (isPathInside(root, target) || isPathInside(target, root)) {
    throw new CodedError('NESTED_PATH', t('新目录不能在当前知识库目录里面，也不能是它的上级目录'));
  }
  await mkdir(target, { recursive: true });
  if (modesFor(target).includes(mode)) return;
  if (mode === 'open') throw new CodedError('NO_LIBRARY', t('目标目录里没有知识库'));
  if (hasLibrary(target)) {
    const message = t('目标目录里已经有一份知识库，请选择「直接使用」或换一个目录');
    throw new CodedError('TARGET_HAS_LIBRARY', message);
  }
  const message = t('目标目录已有 documents、assets 或 .knowledge，请选择其他目录，避免覆盖现有文件');
  throw new CodedError('TARGET_CONFLICT', message);
}

/** With what people put there or change while it is copied. */
export async function copyParts(root: string, target: string): Promise<void> {
  // Times stay: files that seem changed would have to be read again.
  const options = { recursive: true, preserveTimestamps: true };
  const neverReplacing = { ...options, force: false, errorOnExist: true };
  const onlyNews = { ...options, filter: async (from: string, to: string) => !(await isCopied(from, to)) };
  for (const pass of [neverReplacing, onlyNews]) {
    for (const part of PARTS) if (existsSync(join(root, part))) await cp(join(root, part), join(target, part), pass);
  }
}

/** What can't be deleted stays, and so does a file that changed after it was copied. */
export async function removeParts(root: string, target: string): Promise<void> {
  await rm(join(root, INDEX_DIR), { recursive: true, force: true }).catch(() => {});
  for (const part of [DOCS_DIR, ASSETS_DIR]) await removeCopied(join(root, part), join(target, part)).catch(() => {});
}

async function removeCopied(folder: string, copy: string): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const [path, copied] = [join(folder, entry.name), join(copy, entry.name)];
    if (entry.isDirectory()) await removeCopied(path, copied).catch(() => {});
    else if (!entry.isFile() || (await isCopied(path, copied))) await rm(path, { force: true }).catch(() => {});
  }
  await rmdir(folder);
}

async function isCopied(path: string, copy: string): Promise<boolean> {
  const [one, other] = await Promise.all([path, copy].map((at) => lstat(at).catch(() => undefined)));
  if (!one?.isFile() || !other?.isFile()) return false;
  return one.size === other.size && Math.abs(one.mtimeMs - other.mtimeMs) <= 1;
}
