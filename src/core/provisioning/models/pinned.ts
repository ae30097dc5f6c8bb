// Models that are taken only as the vendor has seen them: each file has a size and a digest. The digests are shipped among
// the resources, in `config/speech-models.json`; the README says what stands there. A model without them isn't offered, but
// one that is there anyway, from a model pack for instance, is used.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isSha256 } from '../../../base/digest.ts';
import { list, number, record, text } from '../../../base/loose.ts';
import { isRevision } from './folders.ts';
import { type KeywordModel, KWS_MODELS } from './keywords.ts';
import { SPEAKER_MODELS, type SpeakerModel } from './speakers.ts';
import type { StreamingModel } from './streaming.ts';

export interface PinnedModels {
  readonly keywords: readonly KeywordModel[];
  readonly speakers: readonly SpeakerModel[];
  /** With the one for the final pass. */
  readonly streaming: readonly StreamingModel[];
}

const isRepository = (value: string) => /^[\w-][\w.-]*\/[\w-][\w.-]*$/.test(value);
/** A plain name: it becomes a part of a path. */
const isFileName = (value: string) => /^[\w-][\w.-]*$/.test(value);

/** `configDir` is the folder "config" of the resources. */
export function readPinnedModels(configDir: string): PinnedModels {
  const shipped = readShipped(join(configDir, 'speech-models.json'));
  return {
    keywords: KWS_MODELS.map((model) => {
      const sha256 = text(record(shipped[model.id]).sha256);
      return isSha256(sha256) ? { ...model, sha256 } : model;
    }),
    speakers: SPEAKER_MODELS.map((model) => {
      const pin = record(shipped[model.id]);
      const [repoId, revision, sha256] = [text(pin.repoId, model.repoId), text(pin.revision), text(pin.sha256)];
      const isSound = isRepository(repoId) && isRevision(revision) && isSha256(sha256);
      return isSound ? { ...model, repoId, revision, sha256 } : model;
    }),
    streaming: Object.entries(shipped).flatMap(([id, pin]) => streamingModel(id, pin) ?? []),
  };
}

function streamingModel(id: string, value: unknown): StreamingModel | undefined {
  const pin = record(value);
  const [repoId, revision, kind] = [text(pin.repoId), text(pin.revision), text(pin.kind)];
  const archive = { name: text(record(pin.archive).name), bytes: number(record(pin.archive).bytes) };
  const files = list(pin.files)
    .map(record)
    .map(({ file, bytes, sha256 }) => ({ file: text(file), bytes: number(bytes), sha256: text(sha256) }));
  const areFilesSound =
    files.length > 0 && files.every(({ file, bytes, sha256 }) => isFileName(file) && bytes > 0 && isSha256(sha256));
  const isSound = isRepository(repoId) && isRevision(revision) && isFileName(archive.name) && areFilesSound;
  return isSound ? { id, kind, repoId, revision, files, archive } : undefined;
}

/** Files of the installation are replaced as a whole; one that can't be read says nothing. */
function readShipped(path: string) {
  try {
    return record(JSON.parse(readFileSync(path, 'utf8')));
  } catch {
    return {};
  }
}
