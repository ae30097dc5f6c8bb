// The models' files. Each is complete and checked before it gets its name, which holds its digest: what the vendor changes
// later is another file. A download that broke off goes on where it ended, also after a restart.

import { mkdirSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { sha256OfFile } from '../../src/base/digest.ts';
import { messageOf } from '../../src/base/errors/messageOf.ts';
import { downloadWhole } from '../../src/base/files/download.ts';
import { withRetry } from '../../src/base/retry.ts';
import { i18nKey } from '../../src/base/texts/translate.ts';
import { LOCAL_MODEL_FOLDER, type LocalModelList, type LocalModelProgress } from '../contract.ts';
import { Problem } from './problem.ts';
import type { Model, Release } from './releases.ts';

const PROGRESS_EVERY_MS = 250;
/** Before each attempt. */
const RETRY_DELAYS_MS = [0, 2000, 5000, 15_000];

const folderIn = (home: string) => join(home, ...LOCAL_MODEL_FOLDER, 'models');
const fileName = ({ id, sha256 }: Model) => `${id}-${sha256.slice(0, 12)}.gguf`;
const sizeOf = (path: string) => statSync(path, { throwIfNoEntry: false })?.size;

export const listModels = (home: string, release: Release | undefined): LocalModelList => ({
  ok: true,
  models: (release?.models ?? []).map((model) => {
    const path = join(folderIn(home), fileName(model));
    const { context_size, id, name, size } = model;
    return { id, name, path, size, downloaded: sizeOf(path) === size, context_size };
  }),
});

/** False when it was there already. */
export async function downloadModel(
  home: string,
  model: Model,
  onProgress: (progress: LocalModelProgress) => void,
): Promise<boolean> {
  const folder = folderIn(home);
  const path = join(folder, fileName(model));
  const isThere = () => sizeOf(path) === model.size;
  if (isThere()) return false;
  mkdirSync(folder, { recursive: true });
  const partial = `${path}.part`;
  let toldAt = Number.NEGATIVE_INFINITY;
  const tell = (done: number) => {
    if (done < model.size && performance.now() - toldAt < PROGRESS_EVERY_MS) return;
    toldAt = performance.now();
    onProgress({ id: model.id, done, total: model.size });
  };
  // Another process may have finished the same file meanwhile.
  const isWhole = async () => isThere() || (await sha256OfFile(partial)) === model.sha256;
  const promised = { size: model.size, isWhole };
  const attempt = () => downloadWhole(model.address, partial, promised, { onProgress: tell });
  const isSound = await withRetry(attempt, { delaysMs: RETRY_DELAYS_MS, shouldRetry: mayPass }).catch((error) => {
    if (isDiskFull(error)) throw new Problem(i18nKey('磁盘空间不够，请清理后再下载'));
    throw new Problem(i18nKey('模型没有下载完，请检查网络后重试：会从断开的地方继续'));
  });
  if (!isSound) throw new Problem(i18nKey('下载的模型与发布的不一致，已经删除，请重新下载'));
  if (!isThere()) renameSync(partial, path);
  return true;
}

const mayPass = (error: unknown) => !isDiskFull(error) && !/^HTTP 4/.test(messageOf(error));
const isDiskFull = (error: unknown) => (error as NodeJS.ErrnoException).code === 'ENOSPC';

/** Files that belong to none of these versions go. */
export function removeOthers(home: string, releases: readonly (Release | undefined)[]): void {
  const folder = folderIn(home);
  if (sizeOf(folder) === undefined) return;
  const kept = releases.flatMap((release) => release?.models ?? []).map(fileName);
  for (const name of readdirSync(folder)) {
    if (!kept.some((file) => name.startsWith(file))) rmSync(join(folder, name), { force: true });
  }
}
