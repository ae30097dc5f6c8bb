// Installs one package: fetched into a folder of its own and, when it is a skill, searched there. Only what passes takes its
// place among the installed ones, whole and with the note that says what it is.

import { mkdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { replaceFolder } from '../../../base/files/replaceFolder.ts';
import type { Logger } from '../../../base/log/logger.ts';
import { t } from '../../../base/texts/translate.ts';
import type { PackageHubProgress, PackageKind, PackageMeta } from '../../../bridge/requests/packages.ts';
import { competitorSkillFindingAt, removeCompetitorSkills } from '../audit/competitors.ts';
import { ReviewedSkills } from '../audit/reviewed.ts';
import { readSkillBlocklist } from '../scanner/blocklist.ts';
import { type FolderScan, scanSkillDir } from '../scanner/folderScan.ts';
import { purgeSkillPaths } from '../scanner/purge.ts';
import { doctorLog } from '../source/scannedCopy.ts';
import type { PackageCatalogItem } from './catalog.ts';
import { isCompetitor } from './catalogRepair.ts';
import { writePackageMeta } from './installedPackages.ts';
import type { PackageHubTransport } from './transport.ts';

/**
 * PackageHub finds folders left behind by this start of their name, so both sides must use the
 * same one.
 */
export const STAGING_START = '.pkg-staging-';

export interface PackageKindConfig {
  /** It may be another one after an account switch. */
  readonly installDir: () => string;
  /** The device's copy of the repository that the catalog is made from. */
  readonly catalogSourceDir?: string;
  /**
   * Awaited once the folder is in place and before 'done' is told; when it fails, the installation
   * is reported as failed.
   */
  readonly onInstalled?: (item: PackageCatalogItem, folder: string) => unknown;
  readonly onRemoved?: (id: string) => unknown;
}

export interface InstallNeeds {
  readonly transport: Pick<PackageHubTransport, 'fetchItemInto'>;
  readonly log: Pick<Logger, 'info' | 'warn'>;
  readonly onProgress: (progress: PackageHubProgress) => void;
  readonly now: () => number;
}

const refused = () => new CodedError('SKILL_REFUSED', t('此技能已因质量审查被忽略，无法安装。'));

/**
 * Works in a staging folder until the package is complete and checked, then swaps it in whole.
 * Progress goes from 'fetching' to 'installing' to 'done', or ends with 'error', and the error is
 * thrown on to the caller.
 */
export async function installOne(
  kind: PackageKind,
  item: PackageCatalogItem,
  config: PackageKindConfig,
  { log, now, onProgress, transport }: InstallNeeds,
): Promise<PackageMeta> {
  const { id, path, version } = item;
  // Asked once, so that an account switch halfway cannot spread one installation over two folders.
  const installDir = config.installDir();
  // Lies beside the install folder, not in it, so a half-fetched package is not listed as
  // installed. The running time at the end keeps two installations of the same package apart.
  const staging = join(dirname(installDir), `${STAGING_START}${kind}-${id}-${process.hrtime.bigint()}`);
  try {
    await mkdir(installDir, { recursive: true });
    // Not recursive on purpose: it fails if the folder exists, so the package starts from an empty
    // one. The line before has made the parent.
    await mkdir(staging);
    onProgress({ kind, id, phase: 'fetching' });
    await transport.fetchItemInto(kind, item, staging);
    // Must come before replaceFolder, while a refusal still leaves the installed version
    // untouched.
    if (kind === 'skill') await cleanSkill(item, staging, config.catalogSourceDir, log);
    onProgress({ kind, id, phase: 'installing' });
    const folder = join(installDir, id);
    const meta = { id, version, installedAt: now(), path: folder };
    // Written before the swap, so the folder appears together with its note. The path in it is
    // already the final one. A skill also keeps its catalog path, by which it is recognised when
    // its id changes.
    await writePackageMeta(staging, kind === 'skill' ? { ...meta, catalogPath: path } : meta);
    await replaceFolder(staging, folder);
    await config.onInstalled?.(item, folder);
    onProgress({ kind, id, phase: 'done' });
    log.info('market', `[package-hub] installed ${kind}/${id}`, { version });
    return meta;
  } catch (error) {
    // A failure to clear up is swallowed, so that the caller gets the error that stopped the
    // installation.
    await rm(staging, { recursive: true, force: true, maxRetries: 3, retryDelay: 200 }).catch(() => {});
    const message = userFacingError(error, t('安装没有完成，请稍后重试'));
    onProgress({ kind, id, phase: 'error', message });
    throw error;
  }
}

/** Removes what is barred or poisoned; fails when that is the skill itself. */
async function cleanSkill(
  item: PackageCatalogItem,
  folder: string,
  repository: string | undefined,
  log: InstallNeeds['log'],
): Promise<void> {
  const { path } = item;
  // Checks the skill itself first, by its catalog entry and then by its files. Only after that are
  // barred skills nested inside it removed, as these do not stop the rest.
  if (isCompetitor(item) || (await competitorSkillFindingAt(path, folder))) {
    throw new CodedError('COMPETITOR_SKILL', t('此技能属于已忽略的竞品技能，无法安装。'));
  }
  const reviewed = new ReviewedSkills();
  if (await reviewed.reviewedSkillFinding(path, folder)) throw refused();
  await reviewed.removeReviewedSkills(folder, path);
  await removeCompetitorSkills(folder, path);

  // Scanned after the removals, so parts that are already gone cannot count against the skill.
  const { hits, units } = await scanned(folder, path, repository, log);
  if (units.length === 0) return;
  // Several hits may come from one rule; the log names each rule once.
  const rules = [...new Set(hits.map(({ rule }) => rule))].join(',');
  log.warn('skill-doctor', '[skill-doctor] 按需安装命中投毒规则，已隔离：', { path, rules });
  // An empty unit means the folder's root, that is the skill itself, so nothing would be left to
  // install. Other units are cut out: with a hit in parts/bad, only that part goes. If
  // purgeSkillPaths hands back any path, the skill is refused after all.
  if (units.includes('') || (await purgeSkillPaths(folder, units)).length > 0) throw refused();
}

async function scanned(
  folder: string,
  relPath: string,
  repository: string | undefined,
  log: InstallNeeds['log'],
): Promise<Pick<FolderScan, 'hits' | 'units'>> {
  const say = doctorLog(log);
  try {
    // Without a copy of the repository the scan runs with no blocklist.
    const blocklist = repository === undefined ? undefined : await readSkillBlocklist(repository, say);
    const scan = await scanSkillDir(folder, { blocklist, relPath });
    if (scan.timedOut !== undefined) {
      say('扫描超时，余下文件跳过（不因超时隔离）', { path: relPath, file: scan.timedOut });
    }
    return scan;
  } catch (error) {
    say('扫描出错，按未命中照装', { path: relPath, error: messageOf(error) });
    return { hits: [], units: [] };
  }
}
