// Brings what a source holds now into the cache.

import { randomInt } from 'node:crypto';
import { mkdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { sha256Hex } from '../../../base/digest.ts';
import { writeFileAtomic } from '../../../base/files/atomicWrite.ts';
import { replaceFolder } from '../../../base/files/replaceFolder.ts';
import { isGitAvailable } from '../../../base/git/available.ts';
import { mapLimit } from '../../../base/mapLimit.ts';
import { t } from '../../../base/texts/translate.ts';
import { ARCHIVE_SYNCED_MARK } from '../library/cleaning.ts';
import { type FetchNeeds, fetchArchive } from './archive.ts';
import {
  type CachePlace,
  excludedBy,
  knownDigest,
  NEW_CACHE_WORD,
  noteSource,
  PRESCAN_ARCHIVE_MARKER,
  writeExcluded,
} from './cache.ts';
import { discoverSkills, skillsRootOf } from './discover.ts';
import { fetchRepository } from './repository.ts';
import { copyScanned, doctorLog, filesBelow, logPreScanHits } from './scannedCopy.ts';
import type { SkillSource } from './source.ts';

/** What a folder of skills says about them. */
const accompanying = ['security', '.routing'];
const FOLDERS_AT_ONCE = 16;

export interface SourceNeeds extends FetchNeeds {
  readonly hasGit?: () => Promise<boolean>;
}

/** True when the cache holds something new; it keeps what it has when this fails. */
export async function fetchSource(source: SkillSource, cache: string, needs: SourceNeeds): Promise<boolean> {
  const place = { cache, source };
  if (source.kind === 'local') return fetchFolder(source.localPath, place, needs.log);
  if (source.kind === 'archive') return fetchArchive(source.archiveUrl, place, needs);
  if (await (needs.hasGit ?? isGitAvailable)()) return fetchRepository(source.gitUrl, place, needs.log);
  const archive = source.kind === 'git-https' ? source.archiveUrl : undefined;
  if (archive !== undefined) return fetchArchive(archive, place, needs);
  throw new CodedError('GIT_MISSING', t('读取这个技能库需要 Git。请先在这台电脑上安装 Git，再重新同步'));
}

/** Copied, since people go on working in their folder: what they change there has to pass again. */
async function fetchFolder(folder: string, place: CachePlace, log: FetchNeeds['log']): Promise<boolean> {
  const { cache, source } = place;
  const isFolder = await stat(folder).then(
    (stats) => stats.isDirectory(),
    () => false,
  );
  if (!isFolder) throw new CodedError('SOURCE_FOLDER_MISSING', t('找不到文件夹 {folder}，请重新选择', { folder }));
  const root = await skillsRootOf(folder);
  const folders = [...(await discoverSkills(root)).map(({ category, name }) => join(category, name)), ...accompanying];
  const files = (await mapLimit(folders, FOLDERS_AT_ONCE, (within) => filesBelow(root, within))).flat();
  const digest = sha256Hex(JSON.stringify(files));
  if ((await knownDigest(place)) === digest) return false;

  const finished = `${cache}.${NEW_CACHE_WORD}-${Date.now()}-${randomInt(1_000_000)}`;
  try {
    await mkdir(finished, { recursive: true });
    const scan = await copyScanned(root, files, finished, doctorLog(log));
    logPreScanHits(scan, log);
    await writeExcluded(join(finished, PRESCAN_ARCHIVE_MARKER), excludedBy(scan));
    await writeFileAtomic(join(finished, ARCHIVE_SYNCED_MARK), `${digest}-${Date.now()}`);
    await noteSource(finished, source, digest);
    await replaceFolder(finished, cache);
    return true;
  } finally {
    // Whoever starts the next time cleans up.
    await rm(finished, { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
  }
}
