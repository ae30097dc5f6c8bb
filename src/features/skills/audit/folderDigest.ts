// Tells whether a skill's folder still holds what it held. Links make it fail: what they lead to may change unseen.

import { createHash } from 'node:crypto';
import { lstat, readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { t } from '../../../base/texts/translate.ts';

/** Written beside the content by others. */
const ignoredNames = new Set(['.git', '.package-meta.json', '.DS_Store']);

/** Of the names and contents of all files, as hex digits. */
export async function skillDirectoryDigest(folder: string): Promise<string> {
  const hash = createHash('sha256');
  for (const path of await filesBelow(folder)) {
    hash.update(`${path}\0`);
    hash.update(await readFile(join(folder, path)));
    hash.update('\0');
  }
  return hash.digest('hex');
}

/** Another one after every change of a file, without reading any. */
export async function skillDirectoryStatKey(folder: string): Promise<string> {
  const hash = createHash('sha256');
  for (const path of await filesBelow(folder)) {
    const { size, mtimeMs, ctimeMs } = await lstat(join(folder, path));
    hash.update(`${[path, size, mtimeMs, ctimeMs].join('\0')}\0`);
  }
  return hash.digest('hex');
}

async function filesBelow(folder: string): Promise<string[]> {
  if ((await lstat(folder)).isSymbolicLink()) throw new CodedError('SKILL_IS_LINK', t('技能目录是符号链接'));
  const files: string[] = [];
  const visit = async (within: string) => {
    for (const entry of await readdir(join(folder, within), { withFileTypes: true })) {
      if (ignoredNames.has(entry.name)) continue;
      const path = within + entry.name;
      if (entry.isSymbolicLink()) {
        throw new CodedError('SKILL_HOLDS_LINK', t('技能目录含符号链接，不能认定为已审查内容'));
      }
      if (entry.isDirectory()) await visit(`${path}/`);
      else if (entry.isFile()) files.push(path);
    }
  };
  await visit('');
  return files.sort();
}
