// Builds an account's library anew, beside the old one, whose place it takes when it is whole: the skills that ship with the
// application, and those of the account's source. Each of the latter is searched once more, since what counts as poisoned
// may have changed since it was fetched. One that can't be copied doesn't keep the others out.

import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { writeFileAtomic } from '../../../base/files/atomicWrite.ts';
import { OLD_FOLDER_WORD, replaceFolder } from '../../../base/files/replaceFolder.ts';
import type { Logger } from '../../../base/log/logger.ts';
import { jsonIn, list, number, record, text } from '../../../base/loose.ts';
import { mapLimit } from '../../../base/mapLimit.ts';
import { filterStagedSkills } from '../library/cleaning.ts';
import { copyDir, newHardLinkState, removeStaleSiblings } from '../library/place.ts';
import { addMissingRows, installRoutingMeta } from '../library/routingRows.ts';
import { gateTemplateSkillsInStaging } from '../library/templateGate.ts';
import { readSkillBlocklist, type SkillBlocklist } from '../scanner/blocklist.ts';
import { scanSkillDir } from '../scanner/folderScan.ts';
import { purgeSkillPaths } from '../scanner/purge.ts';
import { type Excluded, hitsAt, noteExcluded, readPreScanExcluded } from '../source/cache.ts';
import { discoverSkills, type FoundSkill, skillsRootOf } from '../source/discover.ts';
import { doctorLog } from '../source/scannedCopy.ts';

/** In the library: what it was built from, and what it holds. */
const MANIFEST = '__manifest.json';
/**
 * Part of the staging folder's name, and given to removeStaleSiblings too, so that a folder left
 * by a run that broke off is found by the same word.
 */
const NEW_FOLDER_WORD = 'new';
const SKILLS_AT_ONCE = 8;
/**
 * With 250 skills onProgress is called at 100, 200 and 250.
 */
const PROGRESS_STEP = 100;
const HITS_IN_LOG = 3;

export interface LibraryManifest {
  /** Of its content; empty when it has to be built again. */
  readonly sourceVersion: string;
  /** Of the agent that has read it. */
  readonly agentStamp: string;
  /** Where its skills were fetched from. */
  readonly source: string;
  /**
   * Shipped and fetched together, after the fetched ones whose place is taken by a shipped one are
   * dropped.
   */
  readonly totalSkills: number;
  /**
   * Those whose copy went through; one that failed, or was poisoned as a whole, isn't counted.
   */
  readonly installedSkills: number;
  /** How many the source offers. */
  readonly fetchedSkills: number;
  /** What was kept out, in the library's paths. */
  readonly blocked: readonly Excluded[];
}

export interface InstallPlan extends Pick<LibraryManifest, 'sourceVersion' | 'agentStamp' | 'source'> {
  readonly library: string;
  readonly shipped: string;
  /**
   * Undefined when only the shipped skills are to be installed; then no blocklist and no earlier
   * findings are read either.
   */
  readonly cache: string | undefined;
}

type Log = Pick<Logger, 'info' | 'warn'>;

/**
 * A manifest that can't be read counts as empty text instead of raising an error. Each field
 * passes through a loose reader, since the file may hold something other than what the type says.
 */
export async function readManifest(library: string): Promise<LibraryManifest | undefined> {
  const stored = jsonIn(await readFile(join(library, MANIFEST), 'utf8').catch(() => ''));
  if (stored === undefined) return undefined;
  const { agentStamp, blocked, fetchedSkills, installedSkills, source, sourceVersion, totalSkills } = record(stored);
  return {
    sourceVersion: text(sourceVersion),
    agentStamp: text(agentStamp),
    source: text(source),
    totalSkills: number(totalSkills),
    installedSkills: number(installedSkills),
    fetchedSkills: number(fetchedSkills),
    blocked: list(blocked)
      .map(record)
      .map(({ path, rules }) => ({ path: text(path), rules: list(rules).map((rule) => text(rule)) })),
  };
}

/**
 * Everything is put together in a staging folder, and the library is only replaced once the
 * manifest lies in it. If a step before that fails, the staging folder is removed, the error is
 * passed on and the old library stays.
 */
export async function installLibrary(
  { agentStamp, cache, library, shipped, source, sourceVersion }: InstallPlan,
  log: Log,
  onProgress: (done: number, total: number) => void = () => {},
  now = Date.now(),
): Promise<LibraryManifest> {
  await removeStaleSiblings(library, [NEW_FOLDER_WORD, OLD_FOLDER_WORD]);
  const own = await discoverSkills(shipped);
  // Compared by category and name: a fetched finance/invoice-check gives way to a shipped one,
  // while the same name under another category is kept.
  const ownKeys = new Set(own.map(keyOf));
  const root = cache === undefined ? undefined : await skillsRootOf(cache);
  // Nobody else's skill takes the place of one that people know from us.
  const offered = root === undefined ? [] : await discoverSkills(root);
  const fetched = offered.filter((skill) => !ownKeys.has(keyOf(skill)));
  const excluded = cache === undefined ? [] : await readPreScanExcluded(cache);
  const blocklist = cache === undefined ? undefined : await readSkillBlocklist(cache, doctorLog(log));

  // With now at 1000, /a/skill-library is built in /a/skill-library.new-1000.
  const staging = `${library}.${NEW_FOLDER_WORD}-${now}`;
  const total = own.length + fetched.length;
  const quarantined: Excluded[] = [];
  // One state for the copies of all fetched skills; the shipped ones are copied without it.
  const links = newHardLinkState();
  let done = 0;
  // Tells whether the skill was copied. Errors end here as false, so one bad skill doesn't stop
  // mapLimit from going through the others.
  const place = async (skill: FoundSkill): Promise<boolean> => {
    const target = join(staging, keyOf(skill));
    try {
      if (ownKeys.has(keyOf(skill))) {
        await copyDir(skill.absPath, target);
        return true;
      }
      const parts = await poisonedParts(skill, blocklist, log);
      // Noted before the copy, so the parts are reported as blocked even if copying the rest
      // fails.
      quarantined.push(...parts);
      // A finding with the skill's own path means that all of it is poisoned, so nothing is
      // copied.
      if (parts.some(({ path }) => path === keyOf(skill))) return false;
      // Turns library paths back into source paths: for office/mixed, the part
      // office/mixed/parts/bad is cut after 13 characters, and parts/bad is skipped under absPath.
      const skipped = parts.map(({ path }) => join(skill.absPath, path.slice(keyOf(skill).length + 1)));
      await copyDir(skill.absPath, target, new Set(skipped), links);
      return true;
    } catch (error) {
      log.warn('skills', `复制 skill 失败: ${keyOf(skill)}`, { error: messageOf(error) });
      return false;
    } finally {
      // Failed and poisoned skills count as well, or done would never reach total and the last
      // progress call would be missing.
      done += 1;
      if (done % PROGRESS_STEP === 0 || done === total) onProgress(done, total);
    }
  };

  try {
    const skills = [...own, ...fetched];
    const isPlaced = await mapLimit(skills, SKILLS_AT_ONCE, place);
    // Matches results to skills by position, so mapLimit has to return them in the order of its
    // input.
    const rows = skills.filter((_, at) => isPlaced[at]).map(({ category, name }) => ({ category, name }));
    // What was kept out when the source was fetched and what was found just now; both have to stay
    // out of the staged files and the routing.
    const paths = [...excluded, ...quarantined].map(({ path }) => path);
    await filterStagedSkills(staging, own, paths, log);
    await gateTemplateSkillsInStaging(staging, rows, log);
    await installRoutingMeta(shipped, staging, own);
    // Only fetched skills that were placed take their routing from the source; for the shipped
    // ones it comes from the application.
    if (root !== undefined)
      await installRoutingMeta(
        root,
        staging,
        rows.filter((row) => !ownKeys.has(keyOf(row))),
        paths,
      );
    await addMissingRows(staging, rows);
    const manifest: LibraryManifest = {
      ...{ sourceVersion, agentStamp, source },
      totalSkills: total,
      installedSkills: rows.length,
      fetchedSkills: offered.length,
      blocked: [...excluded, ...quarantined],
    };
    // The rows are stored along with the manifest, though readManifest doesn't return them.
    await writeFileAtomic(join(staging, MANIFEST), JSON.stringify({ ...manifest, skills: rows }, undefined, 2));
    await replaceFolder(staging, library, now);
    // Done once the new library is in place. The findings are noted before they are purged,
    // because a later search can't find them in the cache any more.
    if (cache !== undefined && root !== undefined && quarantined.length > 0) {
      await noteExcluded(cache, manifest.blocked);
      await purgeSkillPaths(
        root,
        quarantined.map(({ path }) => path),
      );
    }
    return manifest;
  } catch (error) {
    // A failed removal is ignored, so that the caller gets the error that stopped the build.
    await rm(staging, { recursive: true, force: true }).catch(() => {});
    throw error;
  }
}

const keyOf = ({ category, name }: Pick<FoundSkill, 'category' | 'name'>) => `${category}/${name}`;

/** A search that fails or takes too long keeps nothing out. */
async function poisonedParts(
  skill: FoundSkill,
  blocklist: SkillBlocklist | undefined,
  log: Log,
): Promise<readonly Excluded[]> {
  const key = keyOf(skill);
  try {
    const { hits, timedOut, units } = await scanSkillDir(skill.absPath, { blocklist, relPath: key });
    if (timedOut !== undefined) {
      log.warn('skills', '技能扫描超时，余下文件跳过（不因超时隔离），照常安装', { path: key, file: timedOut });
    }
    // An empty unit stands for the whole skill and gets the bare key; the unit parts/bad in
    // office/mixed becomes office/mixed/parts/bad. After a timeout, the units found until then are
    // still kept out.
    return units.map((unit) => {
      const found = hitsAt(unit, hits);
      const part = { path: unit === '' ? key : `${key}/${unit}`, rules: [...new Set(found.map(({ rule }) => rule))] };
      // Only the first three places go into the log; they aren't part of what is returned.
      const at = found.slice(0, HITS_IN_LOG).map(({ file, line }) => `${file}:${line}`);
      log.warn('skill-doctor', '技能命中投毒规则，已隔离不安装', { ...part, at });
      return part;
    });
  } catch (error) {
    log.warn('skill-doctor', '扫描出错，按未命中照装', { path: key, error: messageOf(error) });
    // No parts means that place copies the skill whole.
    return [];
  }
}
