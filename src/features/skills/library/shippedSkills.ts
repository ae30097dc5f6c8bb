// The skills that ship with the application come into the account's library. That is built anew beside the old one, whose
// place it takes when it is whole; while nothing has changed, nothing is written.

import { readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomic } from '../../../base/files/atomicWrite.ts';
import { OLD_FOLDER_WORD, replaceFolder } from '../../../base/files/replaceFolder.ts';
import type { Logger } from '../../../base/log/logger.ts';
import { jsonIn, record } from '../../../base/loose.ts';
import { SKILL_COMPETITOR_REVISION } from '../audit/competitors.ts';
import { skillDirectoryDigest } from '../audit/folderDigest.ts';
import { filterStagedSkills, type SkillRow } from './cleaning.ts';
import { copyDir, removeStaleSiblings } from './place.ts';
import { gateTemplateSkillsInStaging } from './templateGate.ts';

/** In the library: what it was built from, and the skills that it holds. */
const MANIFEST = '__manifest.json';
const NEW_FOLDER_WORD = 'new';

/** "category/name", as they lie in their folder. */
export async function discoverBundledSkills(root: string): Promise<SkillRow[]> {
  const files = await readdir(root, { recursive: true, withFileTypes: true });
  const skills = files.filter((file) => file.isFile() && file.name === 'SKILL.md');
  const paths = skills.map((file) => file.parentPath.slice(root.length + 1).split(/[\\/]/));
  return paths
    .filter((path) => path.length === 2 && path.every((name) => !name.startsWith('.')))
    .map(([category = '', name = '']) => ({ category, name }));
}

/** True when the library has changed. */
export async function placeShippedSkills(
  shipped: string,
  library: string,
  log: Pick<Logger, 'info' | 'warn'>,
  now = Date.now(),
): Promise<boolean> {
  await removeStaleSiblings(library, [NEW_FOLDER_WORD, OLD_FOLDER_WORD]);
  const sourceVersion = `${await skillDirectoryDigest(shipped)}:${SKILL_COMPETITOR_REVISION}`;
  const manifest = record(jsonIn(await readFile(join(library, MANIFEST), 'utf8').catch(() => '')));
  if (manifest.sourceVersion === sourceVersion) return false;
  const skills = await discoverBundledSkills(shipped);
  const staging = `${library}.${NEW_FOLDER_WORD}-${now}`;
  try {
    for (const { category, name } of skills)
      await copyDir(join(shipped, category, name), join(staging, category, name));
    await filterStagedSkills(staging, skills, [], log);
    await gateTemplateSkillsInStaging(staging, skills, log);
    await writeFileAtomic(join(staging, MANIFEST), JSON.stringify({ sourceVersion, skills }, undefined, 2));
    await replaceFolder(staging, library, now);
  } catch (error) {
    await rm(staging, { recursive: true, force: true }).catch(() => {});
    throw error;
  }
  return true;
}
