// Models that write along while somebody speaks, and the one that reads the whole sentence once more at its end.

import { statSync } from 'node:fs';
import { join } from 'node:path';
import { type ModelFolders, repositoryDir, snapshotDir } from './folders.ts';

export interface PinnedFile {
  readonly file: string;
  readonly bytes: number;
  readonly sha256: string;
}

export interface StreamingModel {
  /** "asr-stream-zh", "asr-stream-zh-en", "asr-stream-ar" or the one for the final pass. */
  readonly id: string;
  /** What the speech toolkit has to know to load it. */
  readonly kind: string;
  readonly repoId: string;
  readonly revision: string;
  readonly files: readonly PinnedFile[];
  /** A release of the speech toolkit with the same files, without ".tar.bz2". */
  readonly archive: { readonly name: string; readonly bytes: number };
}

/** The release of the speech toolkit that has the archives. */
export const STREAMING_RELEASE_TAG = 'asr-models';

/** Where the files of the archive go. */
export const streamingArchiveDir = ({ own }: Pick<ModelFolders, 'own'>, { archive }: StreamingModel): string =>
  join(own, 'sherpa-onnx', archive.name);

/** The folder that has all its files, each in its full size. */
export function streamingAsrModelDir(folders: ModelFolders, model: StreamingModel): string | undefined {
  const { id, repoId, revision, files } = model;
  if (folders.removing.has(id)) return undefined;
  const fromHubs = [folders.own, folders.hub].map((base) => snapshotDir(repositoryDir(base, repoId), revision));
  return [...fromHubs, streamingArchiveDir(folders, model)].find((folder) =>
    files.every(({ file, bytes }) => statSync(join(folder, file), { throwIfNoEntry: false })?.size === bytes),
  );
}

export interface ReadyStreamingModel {
  readonly spec: StreamingModel;
  readonly dir: string;
}

export const readyStreamingAsrModels = (
  folders: ModelFolders,
  models: readonly StreamingModel[],
): ReadyStreamingModel[] =>
  models.flatMap((spec) => {
    const dir = streamingAsrModelDir(folders, spec);
    return dir === undefined ? [] : [{ spec, dir }];
  });
