// Finds the skills in a tree: two folders down, "category/skill", with a `SKILL.md`.

import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { mapLimit } from '../../../base/mapLimit.ts';
import { competitorSkillFindingAt } from '../audit/competitors.ts';
import type { SkillRow } from '../library/cleaning.ts';
import { SKILL_FILE } from '../scanner/skillPaths.ts';

/** Older repositories keep their skills one folder further down. */
const OLD_ROOT = 'workspace';
const READ_AT_ONCE = 16;
const noCategories = new Set(['docs', 'node_modules', '__pycache__']);

export interface FoundSkill extends SkillRow {
  readonly absPath: string;
}

export async function skillsRootOf(root: string): Promise<string> {
  const old = join(root, OLD_ROOT);
  return (await discoverSkills(old)).length > 0 ? old : root;
}

/** Those that may be installed. A tree that isn't there has none. */
export async function discoverSkills(root: string): Promise<readonly FoundSkill[]> {
  const categories = (await foldersIn(root)).filter((name) => !noCategories.has(name));
  const found = await mapLimit(categories, READ_AT_ONCE, async (category) => {
    const folder = join(root, category);
    return (await foldersIn(folder)).map((name) => ({ name, category, absPath: join(folder, name) }));
  });
  const isInstallable = await mapLimit(found.flat(), READ_AT_ONCE, mayBeInstalled);
  return found.flat().filter((_, at) => isInstallable[at]);
}

async function foldersIn(folder: string): Promise<readonly string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries.filter((entry) => entry.isDirectory() && !entry.name.startsWith('.')).map(({ name }) => name);
}

async function mayBeInstalled({ category, name, absPath }: FoundSkill): Promise<boolean> {
  let content = '';
  try {
    content = await readFile(join(absPath, SKILL_FILE), 'utf8');
  } catch (error) {
    if (['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')) return false;
    // What can't be read now may be readable when it is copied.
  }
  return !(await competitorSkillFindingAt(`${category}/${name}`, absPath, content));
}
