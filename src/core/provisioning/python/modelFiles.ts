// Where the files of each family of speech models come from, how they are known to be there, and how they go.

import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { t } from '../../../base/texts/translate.ts';
import type { DownloadSource, InstallResult } from '../../../bridge/requests/localComponents.ts';
import { type ModelFolders, repositoryDir, snapshotDir, unfinishedFile } from '../models/folders.ts';
import { whisperDownloadEndpoints } from '../models/hubOrder.ts';
import { KWS_RELEASE_TAG, kwsModelDir, kwsModelReady } from '../models/keywords.ts';
import { type DownloadedModel, downloadHubModel } from '../models/modelDownload.ts';
import { HUBS, sherpaReleaseUrls } from '../models/sources.ts';
import { pinnedSpeakerModelPath } from '../models/speakers.ts';
import { STREAMING_RELEASE_TAG, streamingArchiveDir, streamingAsrModelDir } from '../models/streaming.ts';
import { isWhisperModelCached, removeWhisperModelCache, whisperRepository } from '../models/whisper.ts';
import { type ArchiveDownloadOptions, downloadArchiveVia, type PackedModel } from './archiveDownload.ts';
import type { CatalogueEntry, Model } from './catalogue.ts';

export interface ModelDownloadNeeds extends ArchiveDownloadOptions {
  readonly folders: ModelFolders;
  readonly channel: DownloadSource;
  readonly fetch?: typeof fetch;
}

/** One way to get a model. */
interface Attempt {
  /** From where, as people are told. */
  readonly from: string;
  readonly run: () => Promise<InstallResult>;
}

export function isModelThere(folders: ModelFolders, model: Model): boolean {
  switch (model.family) {
    case 'whisper':
      return isWhisperModelCached(folders, model.size);
    case 'keywords':
      return kwsModelReady(folders, model.model);
    case 'streaming':
      return streamingAsrModelDir(folders, model.model) !== undefined;
    case 'speaker':
      return pinnedSpeakerModelPath(folders, model.model) !== undefined;
  }
}

/** Never fails. */
export async function downloadModel(entry: CatalogueEntry, needs: ModelDownloadNeeds): Promise<InstallResult> {
  const { report, signal } = needs;
  const attempts = attemptsFor(entry, needs, await whisperDownloadEndpoints(needs.channel, needs));
  let last: InstallResult | undefined;
  for (const [index, { from, run }] of attempts.entries()) {
    if (signal.aborted) break;
    if (index > 0) report({ id: entry.id, phase: 'resolving', line: t('换源重试：{p0}', { p0: from }) });
    last = await run();
    if (last.ok) return last;
  }
  return last ?? { ok: false, id: entry.id, installed: false, error: t('模型下载失败') };
}

function attemptsFor(
  { id, label, model }: CatalogueEntry,
  needs: ModelDownloadNeeds,
  hubs: readonly string[],
): readonly Attempt[] {
  const { fetch, folders, report, signal } = needs;
  const options = { report, signal, ...(fetch && { fetch }) };
  const isReady = () => isModelThere(folders, model);
  const fromHub =
    (wanted: Omit<DownloadedModel, 'id' | 'label'>) =>
    (hub: string): Attempt => ({
      from: hostOf(hub),
      run: () => downloadHubModel(hub, { id, label: t(label), ...wanted }, folders.own, { ...options, isReady }),
    });
  const fromArchive =
    (packed: Omit<PackedModel, 'id' | 'isReady'>) =>
    (url: string): Attempt => ({
      from: hostOf(url),
      run: () => downloadArchiveVia(url, { id, isReady, ...packed }, needs),
    });
  /** The domestic hub has no copy of those whose files are known beforehand. */
  const others = hubs.filter((hub) => hub !== HUBS.cn);

  switch (model.family) {
    case 'whisper':
      return hubs.map(fromHub({ repoId: whisperRepository(model.size) }));
    case 'speaker': {
      const { repoId, revision, file, bytes, sha256 } = model.model;
      if (!revision || !sha256) return [];
      return others.map(fromHub({ repoId, pinned: { revision, files: [{ file, bytes, sha256 }] } }));
    }
    case 'keywords': {
      const { release, bytes, sha256 } = model.model;
      const { all } = sherpaReleaseUrls(KWS_RELEASE_TAG, release, hubs[0] === HUBS.cn);
      return sha256 ? all.map(fromArchive({ folder: kwsModelDir(folders, model.model), bytes, sha256 })) : [];
    }
    case 'streaming': {
      const { archive, files, repoId, revision } = model.model;
      const isDomestic = others[0] === HUBS.mirror;
      const { official, proxied } = sherpaReleaseUrls(STREAMING_RELEASE_TAG, archive.name, isDomestic);
      const keep = Object.fromEntries(files.map(({ file, sha256 }) => [file, sha256]));
      const packed = fromArchive({ folder: streamingArchiveDir(folders, model.model), bytes: archive.bytes, keep });
      const [first, ...rest] = others.map(fromHub({ repoId, pinned: { revision, files } }));
      const [releases, ways] = [official.map(packed), proxied.map(packed)];
      const order = isDomestic
        ? [first, ...ways, ...rest, ...releases]
        : [first, ...releases, ...rest, ...ways.slice(0, 2)];
      return order.filter((attempt) => attempt !== undefined);
    }
  }
}

const hostOf = (url: string) => URL.parse(url)?.host ?? url;

/** Its id stands in `folders.removing`, and whatever used it has been stopped. */
export async function removeModel(folders: ModelFolders, model: Model): Promise<void> {
  if (model.family === 'whisper') return removeWhisperModelCache(folders, model.size);
  await removeAll(placesOf(folders, model, [folders.own, folders.hub]));
}

/** What a download that is no longer wanted has left. The model itself isn't there. */
export const discardUnfinished = (folders: ModelFolders, model: Model): Promise<void> =>
  removeAll(placesOf(folders, model, [folders.own]));

function placesOf(folders: ModelFolders, model: Model, bases: readonly string[]): readonly string[] {
  switch (model.family) {
    case 'whisper':
      return bases.map((base) => repositoryDir(base, whisperRepository(model.size)));
    case 'keywords':
      return packedPlaces(kwsModelDir(folders, model.model));
    case 'streaming': {
      const repositories = bases.map((base) => repositoryDir(base, model.model.repoId));
      return [...repositories, ...packedPlaces(streamingArchiveDir(folders, model.model))];
    }
    case 'speaker': {
      // Two models share a repository.
      const { file, repoId, revision = '', sha256 = '' } = model.model;
      return bases
        .map((base) => repositoryDir(base, repoId))
        .flatMap((folder) => [join(snapshotDir(folder, revision), file), unfinishedFile(folder, sha256)]);
    }
  }
}

async function removeAll(places: readonly string[]): Promise<void> {
  for (const place of places) await rm(place, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
}

/** With what a broken download left beside it. */
const packedPlaces = (folder: string) => [folder, `${folder}.part`, `${folder}.tmp`, `${folder}.old`];
