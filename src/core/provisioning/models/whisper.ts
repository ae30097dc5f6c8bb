// The whisper models, which write down what was said, in several sizes. Those that come with the application are copied to
// the other models once; a size that the user removed doesn't come back by itself.

import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { cp, mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { writeFileAtomic } from '../../../base/files/atomicWrite.ts';
import { replaceFolder } from '../../../base/files/replaceFolder.ts';
import type { Log } from '../../../base/log/log.ts';
import { t } from '../../../base/texts/translate.ts';
import { type ModelFolders, repositoryDir, revisionFile, snapshotDir } from './folders.ts';
import { WHISPER_ACCOUNT } from './sources.ts';

/** The largest first. */
export const WHISPER_SIZE_ORDER = ['large-v3', 'large-v2', 'medium', 'small', 'base', 'tiny'] as const;
export type WhisperSize = (typeof WHISPER_SIZE_ORDER)[number];

export const isWhisperSize = (value: unknown): value is WhisperSize =>
  WHISPER_SIZE_ORDER.some((size) => size === value);

/** On the global hub. */
export const whisperRepository = (size: WhisperSize): string => `${WHISPER_ACCOUNT}/faster-whisper-${size}`;

/** The size that a repository of any hub holds. */
export function whisperSizeOf(repoId: string): WhisperSize | undefined {
  const size = /^(?:[^/]+\/)?faster-whisper-(.+)$/.exec(repoId)?.[1];
  return isWhisperSize(size) ? size : undefined;
}

/** All that a size needs, each more than empty. */
const NEEDED_FILES = ['model.bin', 'config.json', 'tokenizer.json'];

export function modelPresentIn(base: string, size: WhisperSize): boolean {
  const repository = repositoryDir(base, whisperRepository(size));
  try {
    const revision = readFileSync(revisionFile(repository), 'utf8').trim();
    if (!/^[\w-]+$/.test(revision)) return false;
    return NEEDED_FILES.map((name) => statSync(join(snapshotDir(repository, revision), name))).every(
      (file) => file.isFile() && file.size > 0,
    );
  } catch {
    return false;
  }
}

/** What a size is called in `ModelFolders.removing`. */
export const whisperModelId = (size: WhisperSize): string => `whisper-${size}`;

export const isWhisperModelRemoving = ({ removing }: ModelFolders, size: WhisperSize): boolean =>
  removing.has(whisperModelId(size));

export const isWhisperModelCached = (folders: ModelFolders, size: WhisperSize): boolean =>
  !isWhisperModelRemoving(folders, size) && [folders.own, folders.hub].some((base) => modelPresentIn(base, size));

/** Written when the user removes a size: then the copy among the resources isn't wanted either. */
const removalMarker = (own: string, size: WhisperSize) => join(own, `.removed-${size}`);

/** After the user got a size anew, by a download or from a model pack. */
export const forgetWhisperRemoval = (own: string, size: WhisperSize): Promise<void> =>
  rm(removalMarker(own, size), { force: true });

/** The id of `size` stands in `removing` meanwhile; a worker that holds the model must have been stopped. */
export async function removeWhisperModelCache(folders: ModelFolders, size: string): Promise<void> {
  if (!isWhisperSize(size)) throw new CodedError('UNKNOWN_SPEECH_MODEL', t('无效语音模型'));
  const mark = () => writeFileAtomic(removalMarker(folders.own, size), 'removed by user\n');
  // On a full disk there is room for it only afterwards.
  const isMarked = await mark().then(
    () => true,
    () => false,
  );
  for (const base of new Set([folders.own, folders.hub])) {
    const repository = repositoryDir(base, whisperRepository(size));
    await rm(repository, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
  }
  if (!isMarked) await mark();
}

export const bundledWhisperModelsDir = (resourcesDir: string): string => join(resourcesDir, 'whisper-models');

const seedings = new Map<string, Promise<void>>();

/**
 * Copies what came with the application and isn't there yet. Never fails. Gigabytes may have to be copied, so whoever only
 * lists models needn't wait: each appears when it is complete.
 */
export async function ensureBundledWhisperModels(
  resourcesDir: string,
  { own }: Pick<ModelFolders, 'own'>,
  log?: Pick<Log, 'info' | 'warn'>,
): Promise<string> {
  const bundled = bundledWhisperModelsDir(resourcesDir);
  if (!existsSync(bundled)) return own;
  const running = seedings.get(own) ?? seed(bundled, own, log).finally(() => seedings.delete(own));
  seedings.set(own, running);
  await running;
  return own;
}

async function seed(bundled: string, own: string, log?: Pick<Log, 'info' | 'warn'>): Promise<void> {
  try {
    await mkdir(own, { recursive: true });
    const present = new Set(readdirSync(bundled));
    const isUnwanted = (size: WhisperSize) => existsSync(removalMarker(own, size)) || modelPresentIn(own, size);
    for (const size of WHISPER_SIZE_ORDER) {
      const repository = repositoryDir('', whisperRepository(size));
      if (!present.has(repository) || isUnwanted(size)) continue;
      // Only whole copies get the name by which models are found.
      const copy = join(own, `.copying-${size}`);
      const dropCopy = () => rm(copy, { recursive: true, force: true });
      await dropCopy();
      try {
        await cp(join(bundled, repository), copy, { recursive: true, dereference: true });
        if (isUnwanted(size)) continue;
        await replaceFolder(copy, join(own, repository));
        log?.info('voice', `[whisper-models] 随包模型已复制到用户目录：${size} → ${join(own, repository)}`);
      } finally {
        // What didn't fit would keep the disk full.
        await dropCopy();
      }
    }
  } catch (error) {
    log?.warn('voice', `[whisper-models] 复制随包模型失败：${messageOf(error)}`);
  }
}

/** The wanted size first. */
export type WhisperPreferences = readonly [WhisperSize, ...WhisperSize[]];

export interface PickedWhisperModel {
  readonly model: WhisperSize;
  /** The wanted size, when another of the list had to do. */
  readonly downgradedFrom?: WhisperSize;
}

/** A wanted size, then the smaller ones: a larger one might not fit into memory. */
export const fallbackChain = (wanted: WhisperSize): WhisperPreferences => [
  wanted,
  ...WHISPER_SIZE_ORDER.slice(WHISPER_SIZE_ORDER.indexOf(wanted) + 1),
];

/** The first of the list that is there, else the smallest that is; with none, the wanted one, which is then missing. */
export function pickWhisperModel(
  preferences: WhisperPreferences,
  isCached: (size: WhisperSize) => boolean,
): PickedWhisperModel {
  const [wanted] = preferences;
  const preferred = preferences.find(isCached);
  if (preferred) return preferred === wanted ? { model: wanted } : { model: preferred, downgradedFrom: wanted };
  const other = WHISPER_SIZE_ORDER.findLast((size) => !preferences.includes(size) && isCached(size));
  return { model: other ?? wanted };
}
