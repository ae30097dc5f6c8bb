// Marks the skills that are templates for producing content, so that agents only use them when people name them. Neither a
// reader nor a library that shares the file ever sees half a text.

import { readdir, readFile, stat } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { parseSkillFrontmatter } from '../../../base/documents/frontMatter.ts';
import { skillMetadataFromFrontmatter } from '../../../base/documents/skillMetadata.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { writeFileAtomic } from '../../../base/files/atomicWrite.ts';
import type { Logger } from '../../../base/log/logger.ts';
import { mapLimit } from '../../../base/mapLimit.ts';
import { isGenerationTemplateSkill, withUserNamedOnly } from '../routing/templates.ts';
import type { SkillRow } from './cleaning.ts';

/** "no": no template, or no text that can be read. */
export type GateResult = 'no' | 'already' | 'gated';

const STAGED_AT_ONCE = 16;
const OWN_AT_ONCE = 8;
const MAX_DEPTH = 4;
/** An index of the library that agents keep among their own skills. */
const LIBRARY_INDEX = 'quorvane-library';

export async function gateOne(
  skillMd: string,
  fallbackName: string,
  category: string,
  path: string,
): Promise<GateResult> {
  const text = await readFile(skillMd, 'utf8').catch(() => undefined);
  if (text === undefined) return 'no';
  const marked = withUserNamedOnly(text);
  if (marked === undefined) return 'already';
  const { name, description } = skillMetadataFromFrontmatter(parseSkillFrontmatter(text), fallbackName);
  if (!isGenerationTemplateSkill({ name: name.trim(), description, category, path })) return 'no';
  const tmpPath = `${skillMd}.gate-${process.pid}-${Date.now()}`;
  await writeFileAtomic(skillMd, marked, { tmpPath, mode: (await stat(skillMd)).mode, fsync: false });
  return 'gated';
}

/** "category/name" of each that only people choose, whoever marked it. */
export async function gateTemplateSkillsInStaging(
  staging: string,
  rows: readonly SkillRow[],
  log: Pick<Logger, 'info'>,
): Promise<ReadonlySet<string>> {
  const userNamedOnly = new Set<string>();
  let gated = 0;
  let failed = 0;
  await mapLimit(rows, STAGED_AT_ONCE, async ({ category, name }) => {
    const path = `${category}/${name}`;
    try {
      const result = await gateOne(join(staging, path, 'SKILL.md'), name, category, path);
      if (result !== 'no') userNamedOnly.add(path);
      if (result === 'gated') gated += 1;
    } catch {
      failed += 1;
    }
  });
  if (gated + failed > 0) log.info('skills', 'template skills set to user-named only', { count: gated, failed });
  return userNamedOnly;
}

/** Among the agent's own skills only those that it shipped with, not what people put there. Tells how many it marked now. */
export async function gateAgentHomeTemplateSkills(
  agentHome: string,
  log: Pick<Logger, 'info' | 'warn'>,
): Promise<number> {
  const root = join(agentHome, 'skills');
  const shipped = namesIn(await readFile(join(root, '.bundled_manifest'), 'utf8').catch(() => ''));
  if (shipped.size === 0) return 0;
  const files: string[] = [];
  await findSkillMds(root, MAX_DEPTH, files);
  const results = await mapLimit(files, OWN_AT_ONCE, async (file) => {
    const segments = relative(root, file).split(sep).slice(0, -1);
    const path = segments.join('/');
    const folder = segments.at(-1) ?? '';
    try {
      const declared = parseSkillFrontmatter(await readFile(file, 'utf8')).fields.get('name') || folder;
      if (!shipped.has(declared) && !shipped.has(folder)) return 'no';
      return await gateOne(file, folder, segments[0] ?? '', path);
    } catch (error) {
      log.warn('skills', 'could not mark agent skill as user-named only', { path, error: messageOf(error) });
      return 'no';
    }
  });
  const gated = results.filter((result) => result === 'gated').length;
  if (gated > 0) log.info('skills', 'agent template skills set to user-named only', { count: gated });
  return gated;
}

/** A line for each, "name" or "name:digest". */
const namesIn = (manifest: string): ReadonlySet<string> =>
  new Set(
    manifest
      .split(/\r?\n/)
      .map((line) => line.split(':')[0]?.trim() ?? '')
      .filter((name) => name !== '' && !name.startsWith('#')),
  );

/** Adds every `SKILL.md` at most `depth` folders down; within a skill it looks for no others. */
export async function findSkillMds(folder: string, depth: number, found: string[]): Promise<void> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  if (entries.some((entry) => entry.isFile() && entry.name === 'SKILL.md')) {
    found.push(join(folder, 'SKILL.md'));
    return;
  }
  if (depth === 0) return;
  for (const { name } of entries.filter((entry) => entry.isDirectory())) {
    if (!name.startsWith('.') && name !== LIBRARY_INDEX) await findSkillMds(join(folder, name), depth - 1, found);
  }
}
