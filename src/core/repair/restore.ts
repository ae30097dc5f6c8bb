// Brings back the files of the agent runtime: installs it anew, and puts into the folder that is in use whatever is missing
// or different there. Nothing else in that folder is touched.

import { lstatSync, mkdirSync, readlinkSync, symlinkSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { sha256OfFile } from '../../base/digest.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { copyFileResilient } from '../../base/files/copyTree.ts';
import { removeTreeQuietly } from '../../base/files/removeTree.ts';
import type { Log } from '../../base/log/log.ts';
import type { Restoring } from './ladder.ts';
import { RestoreFailure, restoreFailureReason } from './reasons.ts';

/** Records of one installation. */
const OWN_RECORDS: ReadonlySet<string> = new Set(['verification.json']);
const MAX_LOGGED = 20;

/** Whoever installs the runtime. */
export interface RuntimeInstaller {
  canReinstall(): boolean;
  /** Gives the folder of the fresh runtime. */
  reinstallForRepair(options: {
    readonly signal: AbortSignal;
    readonly onProgress: (state: InstallerProgress) => void;
  }): Promise<string>;
}

interface InstallerProgress {
  /** "downloading", "installing" or another. */
  readonly status: string;
  readonly percent?: number;
  readonly stagePercent?: number;
}

export interface RestoreNeeds {
  /** Nothing where the application comes without one. */
  readonly installer: () => RuntimeInstaller | undefined;
  /** The runtime's folder that the running application uses; asked when the fresh one is there. */
  readonly runtimeInUse: () => string;
  /** Lets the engine know that its program is back. False when it can't be used. */
  readonly refreshEngine: () => boolean;
  readonly log: Pick<Log, 'info'>;
}

/** Fails with a `RestoreFailure` unless somebody aborts it. */
export async function restoreRuntime(
  { installer, log, refreshEngine, runtimeInUse }: RestoreNeeds,
  progress: (progress: Restoring) => void,
  signal: AbortSignal,
): Promise<{ readonly restartRequired: boolean }> {
  const runtime = installer();
  if (!runtime?.canReinstall()) throw new RestoreFailure('runtime reinstall unavailable in this build', 'damaged');
  try {
    const fresh = await runtime.reinstallForRepair({ signal, onProgress: (state) => progress(progressOf(state)) });
    progress({ stage: 'verify' });
    const current = runtimeInUse();
    const { copied, failed } =
      fresh === current ? { copied: 0, failed: [] } : await copyMissingRuntimeFiles(fresh, current, signal);
    const told = { copied, failed: failed.slice(0, MAX_LOGGED) };
    log.info('engine-repair', 'runtime files copied back into the running install', told);
    return { restartRequired: !refreshEngine() || failed.length > 0 };
  } catch (error) {
    if (signal.aborted) throw error;
    throw new RestoreFailure(messageOf(error), restoreFailureReason(error), error);
  }
}

function progressOf({ percent, stagePercent, status }: InstallerProgress): Restoring {
  if (status === 'downloading') return { stage: 'download', percent };
  return { stage: status === 'installing' ? 'install' : 'verify', percent: stagePercent };
}

export interface CopyResult {
  readonly copied: number;
  /** Paths, each with what went wrong. */
  readonly failed: readonly string[];
}

export async function copyMissingRuntimeFiles(
  fresh: string,
  current: string,
  signal: AbortSignal,
): Promise<CopyResult> {
  const failed: string[] = [];
  let copied = 0;
  const copy = async (path: string, isLink: boolean): Promise<boolean> => {
    const [from, to] = [join(fresh, path), join(current, path)];
    if (isLink) {
      if (lstatSync(to, { throwIfNoEntry: false })) return false;
      mkdirSync(dirname(to), { recursive: true });
      symlinkSync(readlinkSync(from), to);
      return true;
    }
    if (await isSame(from, to)) return false;
    mkdirSync(dirname(to), { recursive: true });
    // Any other entry makes way by itself.
    if (lstatSync(to, { throwIfNoEntry: false })?.isDirectory()) removeTreeQuietly(to);
    copyFileResilient(from, to, current);
    return true;
  };
  const walk = async (folder: string): Promise<void> => {
    for (const entry of await readdir(join(fresh, folder), { withFileTypes: true })) {
      signal.throwIfAborted();
      const path = folder === '' ? entry.name : `${folder}/${entry.name}`;
      if (OWN_RECORDS.has(path) || path.startsWith('.verification-') || entry.name === '__pycache__') continue;
      if (entry.isDirectory()) {
        await walk(path);
        continue;
      }
      try {
        if (await copy(path, entry.isSymbolicLink())) copied += 1;
      } catch (error) {
        signal.throwIfAborted();
        failed.push(`${path}: ${messageOf(error)}`);
      }
    }
  };
  await walk('');
  return { copied, failed };
}

/** A bad disk and a crash damage files without changing their size, and a program that nobody may run is none. */
async function isSame(from: string, to: string): Promise<boolean> {
  const there = lstatSync(to, { throwIfNoEntry: false });
  const { mode, size } = lstatSync(from);
  if (!there?.isFile() || there.size !== size || there.mode !== mode) return false;
  return (await sha256OfFile(from)) === (await sha256OfFile(to));
}
