// Searches the installed skills again whenever what counts as poisoned has changed.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { sha256Hex } from '../../../base/digest.ts';
import { writeFileAtomic } from '../../../base/files/atomicWrite.ts';
import type { Logger } from '../../../base/log/logger.ts';
import { readSkillBlocklist } from '../scanner/blocklist.ts';
import { purgePoisonedSkillTree } from '../scanner/purge.ts';
import { SKILL_DOCTOR_RULES_VERSION } from '../scanner/rules/table.ts';
import { safeSkillRelPath } from '../scanner/skillPaths.ts';
import { doctorLog } from '../source/scannedCopy.ts';
import { listInstalled } from './installedPackages.ts';

const SCANNED_MARK = '.doctor-scanned';

/** `repository` is the device's copy of the one whose blocklist counts. */
export async function purgeInstalledSkills(
  folder: string,
  repository: string | undefined,
  log: Pick<Logger, 'warn'>,
): Promise<void> {
  const installed = await listInstalled(folder);
  if (installed.length === 0) return;
  const blocklist = repository === undefined ? undefined : await readSkillBlocklist(repository, doctorLog(log));
  const listed = blocklist ? `|${sha256Hex(JSON.stringify(blocklist)).slice(0, 16)}` : '';
  const mark = SKILL_DOCTOR_RULES_VERSION + listed;
  if ((await readFile(join(folder, SCANNED_MARK), 'utf8').catch(() => '')) === mark) return;
  // An id is a common word; only the path in the catalog says which skill is meant.
  const paths = new Map(installed.map(({ id, catalogPath = '' }) => [id, safeSkillRelPath(catalogPath)]));
  const removed = await purgePoisonedSkillTree(folder, {
    log: doctorLog(log),
    blocklist: blocklist ?? 'none',
    relPathOf: (id) => paths.get(id) ?? '.',
  });
  if (removed.length > 0) {
    log.warn('skill-doctor', `[skill-doctor] 已删除命中投毒规则的按需安装技能：${removed.join(', ')}`);
  }
  await writeFileAtomic(join(folder, SCANNED_MARK), mark);
}
