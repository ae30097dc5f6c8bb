// What the keepers of a skill repository have barred: skills by their path, files by their digest.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { list, record } from '../../../base/loose.ts';
import { safeSkillRelPath } from './skillPaths.ts';

export interface SkillBlocklist {
  /** "category/skill", or a path below it. */
  readonly paths: readonly string[];
  /** Of whole files, in lower-case hex digits. */
  readonly sha256: readonly string[];
}

export type ScanLog = (message: string, data: Readonly<Record<string, unknown>>) => void;

/** In the root of the repository. */
export const BLOCKLIST_PATH = 'security/blocklist.json';

const DAMAGED = '封禁表损坏，本次只按规则扫描';

export function logMissingBlocklist(log: ScanLog | undefined, data: Readonly<Record<string, unknown>>): void {
  log?.('封禁表缺失，本次只按规则扫描', data);
}

/**
 * Undefined means that there is no list to go by: the file is missing, can't be read or isn't
 * JSON. None of these is thrown; the log tells them apart.
 */
export async function readSkillBlocklist(repository: string, log?: ScanLog): Promise<SkillBlocklist | undefined> {
  const file = join(repository, BLOCKLIST_PATH);
  try {
    // Broken JSON is logged and answered in the parser, so the catch below is left with failures
    // to read.
    return parseSkillBlocklist(await readFile(file, 'utf8'), file, log);
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code === 'ENOENT') logMissingBlocklist(log, { file, code });
    else log?.(DAMAGED, { file, error: code ?? messageOf(error) });
    return undefined;
  }
}

export function parseSkillBlocklist(json: string, file: string, log?: ScanLog): SkillBlocklist | undefined {
  let stored: unknown;
  try {
    // `JSON.parse` rejects a byte order mark, and reading as UTF-8 leaves it in the text.
    stored = JSON.parse(json.replace(/^\ufeff/, ''));
  } catch (error) {
    log?.(DAMAGED, { file, error: messageOf(error) });
    return undefined;
  }
  const { paths, sha256 } = record(stored);
  // This only logs. With `paths` in order and `sha256` missing, the paths still count and the
  // digests are empty.
  if (!Array.isArray(paths) || !Array.isArray(sha256)) {
    log?.('封禁表格式不对（paths / sha256 应为数组），缺的部分按空处理', { file });
  }
  // A path for which `safeSkillRelPath` returns nothing is dropped without a log entry. Digests
  // are brought to one form because a set compares them exactly: " AB12" becomes "ab12".
  return {
    paths: textsIn(paths).flatMap((path) => safeSkillRelPath(path) ?? []),
    sha256: textsIn(sha256).map((digest) => digest.trim().toLowerCase()),
  };
}

const textsIn = (value: unknown) => list(value).filter((each) => typeof each === 'string');

/**
 * No blocklist and one without digests give the same undefined, so a set from here is never empty.
 */
export const digestsIn = (blocklist: SkillBlocklist | undefined): ReadonlySet<string> | undefined =>
  blocklist && blocklist.sha256.length > 0 ? new Set(blocklist.sha256) : undefined;
