// Each account works in its own folder among the documents. Files from the time before accounts lie beside them, and only
// the accounts that existed then may see those.

import fs, { existsSync, readdirSync } from 'node:fs';
import { join, relative } from 'node:path';
import { mkdirpSync } from '../files/createFolder.ts';
import { isPathInside } from '../files/insideRoot.ts';
import { StateFile } from '../files/stateFile.ts';
import { record, text } from '../loose.ts';

export interface LegacyOwners {
  readonly version: 1;
  /** Account keys. */
  readonly owners: readonly string[];
  readonly rootHadFiles: boolean;
  readonly registeredAt: string;
}

export interface AccountWorkDirOptions {
  /** The application's folder among the documents, shared by all accounts. */
  readonly rootDir: () => string;
  /** Whether that is another folder for now, since the usual one is away. */
  readonly isRootAway?: () => boolean;
  readonly activeKey: () => string | undefined;
  readonly accountKeys: () => readonly string[];
  /** "documents-legacy-owners.json" in the device's accounts folder. */
  readonly ownersFile: string;
  readonly now?: () => number;
}

export interface AccountWorkDir {
  readonly rootDir: () => string;
  /** Decides once, at the first account folder, who may see the older files. Until they can be seen, nobody may. */
  ensureLegacyOwners(): LegacyOwners;
  canSeeLegacyRoot(key?: string): boolean;
  /** The active account's folder, created if missing; without an account the root itself. */
  workDir(root?: string): string;
  /** Where the older files that correspond to a folder of the active account lie, if it may see them. */
  legacyPathFor(root: string, dir: string): string | undefined;
}

const accountKey = /^[0-9a-f]{16}$/;
/** Put there by the system, not by people. */
const systemFiles = new Set(['desktop.ini', 'thumbs.db']);

export function createAccountWorkDir(options: AccountWorkDirOptions): AccountWorkDir {
  const { rootDir, isRootAway = () => false, accountKeys, ownersFile, now = Date.now } = options;
  const file = new StateFile(ownersFile, parseOwners);

  const activeKey = () => {
    const key = options.activeKey() ?? '';
    return accountKey.test(key) ? key : undefined;
  };

  const registered = (rootHadFiles: boolean): LegacyOwners => {
    const keys = [...accountKeys(), activeKey() ?? ''].filter((key) => accountKey.test(key));
    return {
      version: 1,
      owners: rootHadFiles ? [...new Set(keys)] : [],
      rootHadFiles,
      registeredAt: new Date(now()).toISOString(),
    };
  };

  const ensureLegacyOwners = () => {
    const known = file.read();
    if (known) return known;
    const rootHasFiles = isRootAway() || !file.isReadable() ? undefined : rootHasUserFiles(rootDir());
    const owners = registered(rootHasFiles ?? false);
    if (rootHasFiles === undefined) return owners;
    try {
      file.write(owners);
    } catch {
      // Decided again at the next look.
    }
    return owners;
  };

  const canSeeLegacyRoot = (key = activeKey()) => !key || ensureLegacyOwners().owners.includes(key);

  return {
    rootDir,
    ensureLegacyOwners,
    canSeeLegacyRoot,
    workDir: (root = rootDir()) => {
      const key = activeKey();
      if (!key) return root;
      ensureLegacyOwners();
      const folder = join(root, key);
      try {
        mkdirpSync(fs, folder);
      } catch {
        // Whoever writes there first learns why it can't be done.
      }
      return folder;
    },
    legacyPathFor: (root, dir) => {
      const key = activeKey();
      if (!key || relative(join(rootDir(), key), root) !== '' || !canSeeLegacyRoot(key)) return undefined;
      const legacy = join(rootDir(), relative(root, dir));
      return isPathInside(root, dir) && existsSync(legacy) ? legacy : undefined;
    },
  };
}

function parseOwners(stored: unknown): LegacyOwners | undefined {
  const { owners, rootHadFiles, registeredAt } = record(stored);
  if (!Array.isArray(owners)) return undefined;
  return {
    version: 1,
    owners: owners.filter((key) => accountKey.test(text(key))),
    rootHadFiles: rootHadFiles === true,
    registeredAt: text(registeredAt),
  };
}

/** Account folders and what systems put into every folder don't count. Nothing when nobody can tell now. */
function rootHasUserFiles(root: string): boolean | undefined {
  try {
    return readdirSync(root).some(
      (name) => !name.startsWith('.') && !accountKey.test(name) && !systemFiles.has(name.toLowerCase()),
    );
  } catch {
    return undefined;
  }
}
