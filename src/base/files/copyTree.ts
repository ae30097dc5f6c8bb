// Copies files and folders in spite of short locks. A file is replaced only by a complete copy; a target that stays locked
// is left as it was and named in the error.

import { randomBytes } from 'node:crypto';
import {
  copyFileSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readlinkSync,
  renameSync,
  rmSync,
  type Stats,
  statSync,
  symlinkSync,
  utimesSync,
} from 'node:fs';
import { basename, dirname, join, parse, relative, resolve, sep } from 'node:path';
import { CodedError } from '../codedError.ts';
import { t } from '../texts/translate.ts';
import { temporaryBeside } from './atomicWrite.ts';
import { isPathInside, resolveWithinRoot } from './insideRoot.ts';
import {
  displayPath,
  fileLockedError,
  isLockError,
  newRetryBudget,
  type RetryBudget,
  type RetryPolicy,
  retryOnLock,
} from './lockRetry.ts';
import { removeTreeQuietly } from './removeTree.ts';

export interface CopyTreeOptions {
  /** False keeps files that exist in the target. */
  readonly force?: boolean;
  /** With `force` off: fail at the first file that exists. */
  readonly errorOnExist?: boolean;
  /** False leaves the file, or the folder with all it holds, out. */
  readonly filter?: (from: string, to: string) => boolean;
  readonly budget?: RetryBudget;
}

/** Links are copied as links. What vanishes from the source during the copy is left out. */
export function copyTreeSync(source: string, target: string, options: CopyTreeOptions = {}): void {
  const { force = true, errorOnExist = false, filter = () => true, budget = newRetryBudget() } = options;
  if (wouldNeverEnd(source, target, filter))
    throw new CodedError('COPY_INTO_ITSELF', t('不能把文件夹复制到它自己里面'));

  const visit = (from: string, to: string) => {
    if (!filter(from, to)) return;
    const kind = kindOfSource(from, from === source, budget);
    if (!kind) return;
    if (kind.isDirectory()) {
      retryOnLock(() => mkdirSync(to, { recursive: true }), { budget });
      for (const name of readdirSync(from)) visit(join(from, name), join(to, name));
      return;
    }
    const existing = lstatSync(to, { throwIfNoEntry: false });
    if (existing && !force) {
      if (!errorOnExist) return;
      const message = `Target already exists: cp returned EEXIST (${to} already exists)`;
      throw Object.assign(new Error(message), { code: 'ERR_FS_CP_EEXIST' });
    }
    retryOnLock(() => mkdirSync(dirname(to), { recursive: true }), { budget });
    if (existing && (existing.isSymbolicLink() || kind.isSymbolicLink())) retryOnLock(() => rmSync(to), { budget });
    if (kind.isSymbolicLink()) copyLink(from, to);
    else if (kind.isFile()) copyFileResilient(from, to, target, budget);
  };
  visit(source, target);
}

/** `root` is the folder below which people know the file. */
export function copyFileResilient(
  from: string,
  to: string,
  root: string,
  budget: RetryBudget = newRetryBudget(),
): void {
  const mark = randomBytes(4).toString('hex');
  const aside = join(dirname(to), `.${basename(to)}.qv-old-${mark}`);
  const copy = temporaryBeside(to, `.tmp-${process.pid}-${mark}`);
  let movedAside = false;
  // A file in use can often still be renamed, which frees its name for the copy.
  const beforeRetry = (attempt: number) => {
    if (attempt > 0 || !lstatSync(to, { throwIfNoEntry: false })?.isFile()) return;
    try {
      renameSync(to, aside);
      movedAside = true;
    } catch {
      // Held too firmly: only waiting helps.
    }
  };
  try {
    retryOnLock(() => copyFileSync(from, copy), { budget });
    retryOnLock(() => renameSync(copy, to), { budget, beforeRetry });
  } catch (error) {
    removeTreeQuietly(copy);
    if (movedAside) putBack(aside, to, root, budget.policy);
    if (!isLockError(error, budget.policy)) throw error;
    throw fileLockedError(error, 'file', to, displayPath(root, to));
  }
  if (movedAside) removeTreeQuietly(aside);
}

/** The only good copy is worth waiting for once more, and worth naming where it lies. */
function putBack(aside: string, to: string, root: string, policy: RetryPolicy): void {
  try {
    retryOnLock(() => renameSync(aside, to), { budget: newRetryBudget(policy) });
  } catch (cause) {
    const message = t('文件“{name}”正被其他程序使用，它的内容现在在“{aside}”里，请关闭那个程序后把名字改回来', {
      name: displayPath(root, to),
      aside: displayPath(root, aside),
    });
    throw new CodedError('FILE_LEFT_ASIDE', message, { cause });
  }
}

export function copyFilePreservingMtime(from: string, to: string): void {
  copyFileSync(from, to);
  const { atime, mtime } = statSync(from);
  utimesSync(to, atime, mtime);
}

/** True when the target lies in the source and the copy would come across it. */
function wouldNeverEnd(source: string, target: string, filter: (from: string, to: string) => boolean): boolean {
  if (!lstatSync(source, { throwIfNoEntry: false })?.isDirectory()) return false;
  const [realSource, realTarget] = [realPathOf(source), realPathOf(target)];
  if (!isPathInside(realSource, realTarget)) return false;
  const way = relative(realSource, realTarget).split(sep);
  return way.every((_, depth) => {
    const part = way.slice(0, depth + 1);
    return filter(join(source, ...part), join(target, ...part));
  });
}

/** The part that exists with its links followed, and the rest. */
function realPathOf(path: string): string {
  const whole = resolve(path);
  const found = resolveWithinRoot(parse(whole).root, whole);
  return found.ok ? found.realPath : whole;
}

function kindOfSource(path: string, isTop: boolean, budget: RetryBudget): Stats | undefined {
  try {
    return lstatSync(path);
  } catch (error) {
    const mayHaveVanished = (error as NodeJS.ErrnoException).code === 'ENOENT' || isLockError(error, budget.policy);
    if (!isTop && mayHaveVanished && !existsSync(path)) return undefined;
    throw error;
  }
}

function copyLink(from: string, to: string): void {
  const link = readlinkSync(from);
  const leadsTo = resolve(dirname(from), link);
  const isFolder = statSync(leadsTo, { throwIfNoEntry: false })?.isDirectory() ?? false;
  if (isFolder && process.platform === 'win32') symlinkSync(leadsTo, to, 'junction');
  else symlinkSync(link, to, isFolder ? 'dir' : 'file');
}
