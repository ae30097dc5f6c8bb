// Takes out of a library what is barred from it, see `audit`.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { writeFileAtomic } from '../../../base/files/atomicWrite.ts';
import type { Logger } from '../../../base/log/logger.ts';
import { mapLimit } from '../../../base/mapLimit.ts';
import { removeCompetitorSkills, SKILL_COMPETITOR_REVISION } from '../audit/competitors.ts';
import { SKILL_AUDIT_REVISION } from '../audit/findings.ts';
import { cleanSkillReferences } from '../audit/references.ts';
import { ReviewedSkills } from '../audit/reviewed.ts';

const CLEANED_MARK = '.cache-cleaned';
/** Holds when the source was last downloaded as an archive. */
export const ARCHIVE_SYNCED_MARK = '.archive-synced';
const SKILLS_AT_ONCE = 8;

/** A skill in a library: the folder "category/name". */
export interface SkillRow {
  readonly name: string;
  readonly category: string;
}

/** Once for each state of the source and of the rules. */
export async function cleanSkillCacheIfChanged(
  cache: string,
  head: string | undefined,
  wasRestored: boolean,
  log: Pick<Logger, 'info'>,
  reviewed = new ReviewedSkills(),
): Promise<void> {
  const source = head ?? ((await readMark(cache, ARCHIVE_SYNCED_MARK)) || 'none');
  const key = `${source}:audit-${SKILL_AUDIT_REVISION}:competitors-${SKILL_COMPETITOR_REVISION}`;
  if (!wasRestored && (await readMark(cache, CLEANED_MARK)) === key) return;
  const turnedAway = await reviewed.removeReviewedSkills(cache);
  const competitors = await removeCompetitorSkills(cache);
  if (competitors.length > 0) log.info('skills', '已过滤竞品专用技能', { count: competitors.length });
  if (turnedAway.length > 0) log.info('skills', '已移除源库审查命中技能', { count: turnedAway.length });
  // Without the mark it is cleaned again next time.
  await writeFileAtomic(join(cache, CLEANED_MARK), key).catch(() => {});
}

const readMark = async (folder: string, name: string): Promise<string> =>
  (await readFile(join(folder, name), 'utf8').catch(() => '')).trim();

/** The skills that ship with the application have gone through no cache; the quarantined ones are named by others. */
export async function filterStagedSkills(
  staging: string,
  shipped: readonly SkillRow[],
  quarantinedPaths: readonly string[],
  log: Pick<Logger, 'warn'>,
): Promise<void> {
  await mapLimit(shipped, SKILLS_AT_ONCE, async ({ category, name }) => {
    const path = `${category}/${name}`;
    try {
      await removeCompetitorSkills(join(staging, path), path);
    } catch (error) {
      log.warn('skills', '内置技能包的竞品过滤失败', { path, error: messageOf(error) });
    }
  });
  const quarantined = quarantinedPaths.map((path) => ({ path }));
  // A line that leads nowhere does no harm.
  await cleanSkillReferences(staging, quarantined).catch(() => {});
}
