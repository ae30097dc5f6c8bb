// On Windows a security product can block the creation of a folder, and the system then says "not found" although the
// parent exists. Creating step by step tells this case apart and names it.

import type nodeFs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { dirname, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';

type SyncFileSystem = Pick<typeof nodeFs, 'mkdirSync' | 'statSync'>;
type AsyncFileSystem = { readonly promises: Pick<typeof nodeFs.promises, 'mkdir' | 'stat'> };
type PatchableFileSystem = Pick<typeof nodeFs, 'mkdirSync' | 'mkdir' | 'statSync' | 'promises'> & {
  __qvMkdirGuard?: boolean;
};

const failures = {
  EEXIST: { errno: -4075, text: 'file already exists' },
  ENOTDIR: { errno: -4052, text: 'not a directory' },
  ENOENT: { errno: -4058, text: 'no such file or directory' },
  EPERM: {
    errno: -4048,
    text: 'operation not permitted (the system reported "not found" for a folder whose parent exists; a security product such as Windows Defender controlled folder access is usually blocking the write)',
  },
};

interface Step {
  readonly path: string;
  /** Creates this one folder; otherwise only looks. */
  readonly create?: boolean;
}

interface Outcome {
  readonly error?: NodeJS.ErrnoException;
  readonly isFolder?: boolean;
}

/** Creates the folder and its missing parents; gives the first folder created, or nothing when all existed. */
export function mkdirpSync(fs: SyncFileSystem, target: string, mode?: number): string | undefined {
  const take = ({ path, create }: Step): Outcome => {
    try {
      if (!create) return { isFolder: fs.statSync(path).isDirectory() };
      fs.mkdirSync(path, { mode });
      return {};
    } catch (error) {
      return { error: error as NodeJS.ErrnoException };
    }
  };
  const steps = creation(target);
  let next = steps.next();
  while (!next.done) next = steps.next(take(next.value));
  return next.value;
}

export async function mkdirp(fs: AsyncFileSystem, target: string, mode?: number): Promise<string | undefined> {
  const take = async ({ path, create }: Step): Promise<Outcome> => {
    try {
      if (!create) return { isFolder: (await fs.promises.stat(path)).isDirectory() };
      await fs.promises.mkdir(path, { mode });
      return {};
    } catch (error) {
      return { error: error as NodeJS.ErrnoException };
    }
  };
  const steps = creation(target);
  let next = steps.next();
  while (!next.done) next = steps.next(await take(next.value));
  return next.value;
}

function* creation(target: string): Generator<Step, string | undefined, Outcome> {
  const path = resolve(target);
  const missing: string[] = [];
  for (let folder = path; ; folder = dirname(folder)) {
    const { error, isFolder } = yield { path: folder };
    if (isFolder) break;
    if (!error) throw failure(missing.length === 0 ? 'EEXIST' : 'ENOTDIR', path);
    if (error.code !== 'ENOENT' && error.code !== 'ENOTDIR') throw error;
    if (dirname(folder) === folder) throw failure('ENOENT', path);
    missing.unshift(folder);
  }
  for (const folder of missing) {
    const { error } = yield { path: folder, create: true };
    if (!error) continue;
    const createdMeanwhile = error.code === 'EEXIST' && (yield { path: folder }).isFolder;
    if (createdMeanwhile) continue;
    const blocked = error.code === 'ENOENT' && (yield { path: dirname(folder) }).isFolder;
    if (blocked) throw Object.assign(failure('EPERM', folder), { blockedBySystem: true, cause: error });
    throw error;
  }
  return missing[0];
}

function failure(code: keyof typeof failures, path: string): Error {
  const { errno, text } = failures[code];
  return Object.assign(new Error(`${code}: ${text}, mkdir '${path}'`), { code, errno, syscall: 'mkdir', path });
}

/**
 * Sends every recursive folder creation of the process through the steps above. Call it before anything else runs.
 * False when there was nothing to do: already done, or not on Windows (unless forced).
 */
export function installMkdirGuard(fs: PatchableFileSystem, { force = false } = {}): boolean {
  if (!fs?.mkdirSync || fs.__qvMkdirGuard || (process.platform !== 'win32' && !force)) return false;
  const { mkdirSync, mkdir, statSync } = fs;
  const promises = { mkdir: fs.promises.mkdir, stat: fs.promises.stat };

  const guardedSync = (path: unknown, options: unknown) => {
    const target = recursiveTarget(path, options);
    if (target === undefined) return Reflect.apply(mkdirSync, fs, [path, options]);
    return mkdirpSync({ mkdirSync, statSync }, target, modeOf(options));
  };
  const guarded = (path: unknown, options: unknown, done: unknown) => {
    const target = typeof done === 'function' ? recursiveTarget(path, options) : undefined;
    if (target === undefined) return Reflect.apply(mkdir, fs, [path, options, done]);
    const answer = done as (error: unknown, first?: string) => void;
    mkdirp({ promises }, target, modeOf(options)).then(
      (first) => process.nextTick(answer, null, first),
      (error) => process.nextTick(answer, error),
    );
  };
  const guardedPromise = async (path: unknown, options: unknown) => {
    const target = recursiveTarget(path, options);
    if (target === undefined) return Reflect.apply(promises.mkdir, fs.promises, [path, options]);
    return mkdirp({ promises }, target, modeOf(options));
  };
  Object.assign(fs, { mkdirSync: guardedSync, mkdir: guarded, __qvMkdirGuard: true });
  Object.assign(fs.promises, { mkdir: guardedPromise });
  // Named imports see the guarded functions only from here on.
  syncBuiltinESMExports();
  return true;
}

/** The folder to create step by step; nothing when the call isn't a recursive one. */
function recursiveTarget(path: unknown, options: unknown): string | undefined {
  if ((options as { recursive?: unknown } | undefined)?.recursive !== true) return undefined;
  if (typeof path === 'string') return path;
  if (Buffer.isBuffer(path)) return path.toString();
  try {
    return path instanceof URL ? fileURLToPath(path) : undefined;
  } catch {
    // The system's own call explains what is wrong with the address.
    return undefined;
  }
}

function modeOf(options: unknown): number | undefined {
  const { mode } = options as { mode?: number | string };
  return typeof mode === 'string' ? Number.parseInt(mode, 8) : mode;
}
