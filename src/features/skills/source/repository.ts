// Fetches a source that is a git repository. Git writes none of its files: they are searched where git keeps them, and only
// what passes is written, into a folder that then takes the place of the old copy.

import { randomInt } from 'node:crypto';
import { mkdir, rename, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { archivePathSegments } from '../../../base/files/archive.ts';
import { replaceFolder } from '../../../base/files/replaceFolder.ts';
import type { Logger } from '../../../base/log/logger.ts';
import { mapLimit } from '../../../base/mapLimit.ts';
import { t } from '../../../base/texts/translate.ts';
import { preScanTree } from '../archives/treeScan.ts';
import { BLOCKLIST_PATH, parseSkillBlocklist } from '../scanner/blocklist.ts';
import { type BlobReader, openBlobReader } from './blobs.ts';
import {
  type CachePlace,
  cacheHolds,
  excludedBy,
  knownDigest,
  NEW_CACHE_WORD,
  noteSource,
  PRESCAN_GIT_MARKER,
  writeExcluded,
} from './cache.ts';
import { clearStaleGitLocks, type GitStep, lsTree, runGit, type TreeEntry } from './git.ts';
import { gitProxies, withDirectRetry } from './proxies.ts';
import { doctorLog, logPreScanHits, passedBy } from './scannedCopy.ts';
import { DEFAULT_BRANCH } from './source.ts';

const WRITES_AT_ONCE = 8;

/** True when the cache holds something new. */
export async function fetchRepository(
  gitUrl: string,
  place: CachePlace,
  log: Pick<Logger, 'info' | 'warn'>,
): Promise<boolean> {
  const { cache, source } = place;
  await clearStaleGitLocks(cache, log);
  const finished = `${cache}.${NEW_CACHE_WORD}-${Date.now()}-${randomInt(1_000_000)}`;
  const isKnown = (await cacheHolds(place)) && (await isThere(join(cache, '.git')));
  const repository = isKnown ? cache : finished;
  await mkdir(finished, { recursive: true });
  try {
    if (!isKnown) await demanded(runGit(['init', '-q'], finished), source.branch);
    await demanded(fetchBranch(gitUrl, source.branch, repository, log), source.branch);
    const commit = (await demanded(runGit(['rev-parse', 'FETCH_HEAD'], repository), source.branch)).stdout.trim();
    if ((await knownDigest(place)) === commit) return false;
    await writeFiles(repository, commit, finished, log);
    await demanded(runGit(['update-ref', '--no-deref', 'HEAD', commit], repository), source.branch);
    await noteSource(finished, source, commit);
    if (isKnown) await rename(join(cache, '.git'), join(finished, '.git'));
    await replaceFolder(finished, cache);
    return true;
  } finally {
    // Whoever starts the next time cleans up.
    await rm(finished, { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
  }
}

/** The commit whose files are there. */
export async function headOf(repository: string): Promise<string | undefined> {
  if (!(await isThere(join(repository, '.git')))) return undefined;
  const { ok, stdout } = await runGit(['rev-parse', '--verify', '-q', 'HEAD'], repository);
  return ok && stdout.trim() !== '' ? stdout.trim() : undefined;
}

const isThere = (path: string) =>
  stat(path).then(
    () => true,
    () => false,
  );

async function fetchBranch(
  gitUrl: string,
  branch: string,
  repository: string,
  log: Pick<Logger, 'info'>,
): Promise<GitStep> {
  const fetched = (reference: string) =>
    withDirectRetry(
      (args) => runGit(args, repository, undefined, true),
      ['fetch', '--depth', '1', '--no-tags', '--quiet', '--', gitUrl, reference],
      log,
      () => gitProxies(repository),
    );
  const step = await fetched(branch);
  const isMissing = /couldn't find remote ref/i.test(step.stderr);
  // Who names no branch means the repository's main one, whatever that is called.
  return isMissing && branch === DEFAULT_BRANCH ? fetched('HEAD') : step;
}

async function demanded(running: Promise<GitStep>, branch: string): Promise<GitStep> {
  const step = await running;
  if (step.ok) return step;
  throw new CodedError('GIT_FETCH', sentenceFor(step.stderr, branch), { cause: new Error(step.stderr) });
}

function sentenceFor(stderr: string, branch: string): string {
  if (/couldn't find remote ref/i.test(stderr)) return t('仓库里没有分支「{branch}」，请检查后重新填写', { branch });
  if (/not found|does not (?:exist|appear)|denied|authentication failed|could not read (?:user|pass)/i.test(stderr)) {
    return t('打不开这个 Git 仓库。请检查地址，以及这台电脑有没有读取它的权限');
  }
  return userFacingError(stderr, t('技能库没有下载成功，请稍后重试'));
}

async function writeFiles(
  repository: string,
  commit: string,
  folder: string,
  log: Pick<Logger, 'warn'>,
): Promise<void> {
  const entries = await lsTree(repository, commit);
  const blobs = openBlobReader(repository);
  try {
    const shas = new Map(entries.map(({ path, sha }) => [path, sha]));
    const read = async (path: string) => blobs.read(shas.get(path) ?? '');
    const listed = shas.has(BLOCKLIST_PATH) ? await read(BLOCKLIST_PATH) : undefined;
    const blocklist = listed && parseSkillBlocklist(listed.toString('utf8'), BLOCKLIST_PATH, doctorLog(log));
    const scan = await preScanTree({ entries, blocklist, read, log: doctorLog(log) });
    logPreScanHits(scan, log);
    await writeExcluded(join(repository, '.git', PRESCAN_GIT_MARKER), excludedBy(scan));
    const isKept = passedBy(scan);
    const kept = entries.filter(({ path }) => isKept(path));
    await mapLimit(kept, WRITES_AT_ONCE, (entry) => writeBlob(entry, blobs, folder));
  } finally {
    blobs.close();
  }
}

async function writeBlob({ path, sha }: TreeEntry, blobs: BlobReader, folder: string): Promise<void> {
  const segments = archivePathSegments(path);
  // Some disks take other spellings for the folder in which git keeps its settings.
  if (segments.some((segment) => /^\.git$|^git~\d+$/i.test(segment))) return;
  const bytes = await blobs.read(sha);
  if (!bytes) return;
  const file = join(folder, ...segments);
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, bytes);
}
