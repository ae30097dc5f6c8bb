// Models that tell voices apart: two make a voiceprint, one hears when several people speak at once.

import { statSync } from 'node:fs';
import { join } from 'node:path';
import { type ModelFolders, repositoryDir, snapshotDir } from './folders.ts';

export interface SpeakerModel {
  readonly id: string;
  readonly file: string;
  readonly bytes: number;
  readonly repoId: string;
  /** Without these two the model can't be downloaded (`readPinnedModels`). */
  readonly revision?: string;
  readonly sha256?: string;
}

const EMBEDDINGS = 'csukuangfj/speaker-embedding-models';

/** Its id is also the name of the worker that knows voices. */
export const SPEAKER_MODEL: SpeakerModel = {
  id: 'speaker-campplus',
  file: '3dspeaker_speech_campplus_sv_zh_en_16k-common_advanced.onnx',
  bytes: 28_281_164,
  repoId: EMBEDDINGS,
};

export const SPEAKER_MODEL_V2: SpeakerModel = {
  id: 'speaker-eres2netv2',
  file: '3dspeaker_speech_eres2netv2_sv_zh-cn_16k-common.onnx',
  bytes: 71_441_526,
  repoId: EMBEDDINGS,
};

export const OVERLAP_MODEL: SpeakerModel = {
  id: 'speaker-overlap-seg3',
  file: 'model.int8.onnx',
  bytes: 1_540_506,
  repoId: 'csukuangfj/sherpa-onnx-pyannote-segmentation-3-0',
};

export const SPEAKER_MODELS: readonly SpeakerModel[] = [SPEAKER_MODEL, SPEAKER_MODEL_V2, OVERLAP_MODEL];

/** Where the model's file lies, if it is there in its full size. */
export function pinnedSpeakerModelPath(folders: ModelFolders, model: SpeakerModel): string | undefined {
  const { id, file, bytes, repoId, revision } = model;
  if (!revision || folders.removing.has(id)) return undefined;
  const places = [folders.own, folders.hub].map((base) =>
    join(snapshotDir(repositoryDir(base, repoId), revision), file),
  );
  return places.find((path) => statSync(path, { throwIfNoEntry: false })?.size === bytes);
}
