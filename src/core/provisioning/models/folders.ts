// Where speech models lie. They belong to the device, so all accounts share them. Those from a model hub lie as hubs lay
// them out: `models--<account>--<name>`, in it `refs/main` with the revision and `snapshots/<revision>` with the files.

import { homedir } from 'node:os';
import { join } from 'node:path';
import { deviceLocalDir } from '../../../base/places/resources.ts';

type System = Pick<NodeJS.Process, 'platform' | 'env'>;

export interface ModelFolders {
  /** The application's own; it is looked in first, and everything new goes there. */
  readonly own: string;
  /** What the user's other programs got from the hubs. */
  readonly hub: string;
  /** Ids of models that are being removed. They count as absent, so that nobody starts them again meanwhile. */
  readonly removing: Set<string>;
}

export const openModelFolders = (userDataDir: string, system: System = process): ModelFolders => ({
  own: whisperModelsDir(userDataDir, system),
  hub: hfHubDir(system),
  removing: new Set(),
});

/** On Windows it doesn't roam with the user's profile. */
export const whisperModelsDir = (userDataDir: string, system: System = process): string =>
  system.env.QUORVANE_WHISPER_MODELS_DIR?.trim() ||
  (deviceLocalDir('whisper-models', userDataDir, system) ?? join(userDataDir, 'whisper-models'));

/** The cache that programs of the global hub share. */
export function hfHubDir({ env }: Pick<System, 'env'> = process): string {
  const { HF_HUB_CACHE: cache, HF_HOME: home, XDG_CACHE_HOME: caches = join(homedir(), '.cache') } = env;
  return cache?.trim() || join(home?.trim() || join(caches, 'huggingface'), 'hub');
}

/** The folder of a hub's repository, such as "account/name". */
export const repositoryDir = (base: string, repoId: string): string =>
  join(base, `models--${repoId.replaceAll('/', '--')}`);

/** As git names them. */
export const isRevision = (value: string): boolean => /^[0-9a-f]{40}$/.test(value);

export const revisionFile = (repository: string): string => join(repository, 'refs', 'main');

export const snapshotDir = (repository: string, revision: string): string => join(repository, 'snapshots', revision);

/** A file on its way, named by the digest of what it will be, so that another hub can go on with it. */
export const unfinishedFile = (repository: string, digest: string): string => join(repository, 'incomplete', digest);
