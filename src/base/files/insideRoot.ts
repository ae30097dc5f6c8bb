// Keeps a path that a page, an agent or a package named inside its folder, also when links or the long and device
// forms of Windows paths would lead it out.

import { lstatSync, realpathSync } from 'node:fs';
import { posix, win32 } from 'node:path';

export type RefusalReason = 'invalid' | 'outside' | 'symlink-escape' | 'not-found';

export type RootVerdict =
  | {
      readonly ok: true;
      readonly path: string;
      /** The path with every existing link resolved: open this one. */
      readonly realPath: string;
      readonly exists: boolean;
    }
  | { readonly ok: false; readonly reason: RefusalReason; readonly path?: string };

export interface ResolveOptions {
  readonly platform?: NodeJS.Platform;
  readonly fs?: { realpath(path: string): string; isLink(path: string): boolean };
  readonly mustExist?: boolean;
}

export class PathOutsideRootError extends Error {
  override readonly name = 'PathOutsideRootError';
  readonly code = 'PATH_OUTSIDE_ROOT';
  readonly target: string;
  readonly root: string;
  readonly reason: RefusalReason;

  constructor(target: string, root: string, reason: RefusalReason) {
    super(`path outside root (${reason}): ${target} ∉ ${root}`);
    this.target = target;
    this.root = root;
    this.reason = reason;
  }
}

const realFileSystem = {
  realpath: (path: string) => realpathSync.native(path),
  isLink: (path: string) => {
    try {
      return lstatSync(path).isSymbolicLink();
    } catch {
      return false;
    }
  },
};

const rulesOf = (platform: NodeJS.Platform) => (platform === 'win32' ? win32 : posix);

/** The root itself counts as inside. */
export function isPathInside(root: string, target: string, platform: NodeJS.Platform = process.platform): boolean {
  const { relative, isAbsolute, sep } = rulesOf(platform);
  const way = relative(root, target);
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** The plain form of a Windows path; nothing for devices and other names that aren't paths of files. */
export function normalizeWin32Input(path: string): string | undefined {
  if (/^[\\/]{2}\.[\\/]/.test(path)) return undefined;
  const longForm = /^\\\\\?\\(UNC\\)?(.*)$/is.exec(path);
  if (!longForm) return path;
  const [, network, rest = ''] = longForm;
  if (network) return `\\\\${rest}`;
  return /^[a-z]:[\\/]/i.test(rest) ? rest : undefined;
}

export function resolveWithinRoot(root: unknown, target: unknown, options: ResolveOptions = {}): RootVerdict {
  const { platform = process.platform, fs = realFileSystem, mustExist = false } = options;
  const { resolve } = rulesOf(platform);
  const plainRoot = plainPath(root, platform);
  const plainTarget = plainPath(target, platform);
  if (!plainRoot?.trim() || plainTarget === undefined) return { ok: false, reason: 'invalid' };

  const absoluteRoot = resolve(plainRoot);
  const path = resolve(absoluteRoot, plainTarget);
  if (!isPathInside(absoluteRoot, path, platform)) return { ok: false, reason: 'outside', path };

  const real = realPathOf(path, platform, fs);
  if ('reason' in real) return { ok: false, reason: real.reason, path };
  if (mustExist && !real.exists) return { ok: false, reason: 'not-found', path };
  // The root may itself lie behind a link, and needn't exist yet.
  const realRoot = realPathOf(absoluteRoot, platform, fs);
  if ('reason' in realRoot || !isPathInside(realRoot.path, real.path, platform)) {
    return { ok: false, reason: 'symlink-escape', path };
  }
  return { ok: true, path, realPath: real.path, exists: real.exists };
}

function plainPath(path: unknown, platform: NodeJS.Platform): string | undefined {
  if (typeof path !== 'string' || path.includes('\0')) return undefined;
  return platform === 'win32' ? normalizeWin32Input(path) : path;
}

type RealPath = { readonly path: string; readonly exists: boolean } | { readonly reason: RefusalReason };

/** Follows every link of the part that exists and appends the rest. */
function realPathOf(path: string, platform: NodeJS.Platform, fs: typeof realFileSystem): RealPath {
  const { basename, dirname, join } = rulesOf(platform);
  const missing: string[] = [];
  for (let probed = path; ; probed = dirname(probed)) {
    try {
      return { path: join(fs.realpath(probed), ...missing), exists: missing.length === 0 };
    } catch (error) {
      const code = (error as NodeJS.ErrnoException).code;
      if (code === 'ELOOP') return { reason: 'symlink-escape' };
      if (code !== 'ENOENT' && code !== 'ENOTDIR') return { reason: 'invalid' };
      // A link to nowhere: whoever writes through it would create a file wherever it points.
      if (fs.isLink(probed)) return { reason: 'symlink-escape' };
    }
    if (dirname(probed) === probed) return { path, exists: false };
    missing.unshift(basename(probed));
  }
}
