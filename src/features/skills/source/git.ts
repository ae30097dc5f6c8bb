// What fetching a repository needs of git.

import { readdir, rm, stat } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { execGit, liveGitProcesses } from '../../../base/git/run.ts';
import type { Logger } from '../../../base/log/logger.ts';

export interface GitStep {
  readonly ok: boolean;
  readonly stdout: string;
  readonly stderr: string;
}

export interface TreeEntry {
  /** In the repository, with "/". */
  readonly path: string;
  readonly size: number;
  readonly sha: string;
}

/** Large repositories take minutes on slow lines. */
export const TIMEOUT_MS = 10 * 60_000;
/** No step of ours takes longer, so nobody is at work any more. */
export const STALE_GIT_LOCK_MS = 15 * 60_000;
const ERROR_LENGTH = 300;
const fileModes = new Set(['100644', '100755']);

export async function runGit(
  args: readonly string[],
  cwd: string,
  timeoutMs = TIMEOUT_MS,
  lowPriority = false,
): Promise<GitStep> {
  const { code, stdout, stderr, timedOut } = await execGit(args, { cwd, timeoutMs, lowPriority });
  const tooLong = timedOut ? `\n[skill-sync] git 超时 ${Math.round(timeoutMs / 1000)}s` : '';
  return { ok: code === 0 && !timedOut, stdout, stderr: stderr + tooLong };
}

/** Links and other repositories within it aren't among them. */
export async function lsTree(repository: string, commit: string): Promise<readonly TreeEntry[]> {
  const { ok, stdout, stderr } = await runGit(['ls-tree', '-r', '-z', '--long', commit], repository);
  if (!ok) throw new CodedError('GIT_TREE', stderr.slice(0, ERROR_LENGTH) || 'git ls-tree failed');
  return stdout.split('\0').flatMap((row) => {
    const tab = row.indexOf('\t');
    const [mode = '', , sha = '', size = ''] = row.slice(0, tab).split(/ +/);
    return fileModes.has(mode) ? [{ path: row.slice(tab + 1), size: Number(size), sha }] : [];
  });
}

/** A git that was killed half-way leaves them, and then no other one starts. */
export async function clearStaleGitLocks(
  repository: string,
  log: Pick<Logger, 'info'>,
  now = Date.now(),
): Promise<void> {
  if (liveGitProcesses() > 0) return;
  const root = join(repository, '.git');
  const refs = await readdir(join(root, 'refs'), { recursive: true, withFileTypes: true }).catch(() => []);
  const others = await Promise.all(
    [root, join(root, 'objects', 'info')].map((folder) => readdir(folder, { withFileTypes: true }).catch(() => [])),
  );
  for (const entry of [...refs, ...others.flat()]) {
    if (!entry.isFile() || !entry.name.endsWith('.lock')) continue;
    const path = join(entry.parentPath, entry.name);
    try {
      if (now - (await stat(path)).mtimeMs < STALE_GIT_LOCK_MS) continue;
      await rm(path);
      log.info('skills', '清掉上次 git 中途被杀留下的锁文件', { file: relative(root, path) });
    } catch {
      // Somebody still holds it, or it has just gone.
    }
  }
}
