// Downloads of programs: over a secure connection only, and never kept when their bytes aren't the published ones. A version
// is there whole or not at all.

import { mkdirSync, mkdtempSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { sha256OfFile } from '../../../base/digest.ts';
import { downloadWhole, getUpdateResponse, textOf } from '../../../base/files/download.ts';
import { removeTreeQuietly } from '../../../base/files/removeTree.ts';
import { replaceFolder } from '../../../base/files/replaceFolder.ts';
import { systemFetch } from '../../../base/systemFetch.ts';
import { t } from '../../../base/texts/translate.ts';

/** What a killed download leaves beside the versions: its workshop, as much of the file as had come, a replaced version. */
const LEFTOVER = /^\.(?:download-.*|[0-9a-f]{64}\.part)$|\.old-\d{13}$/;
const LONGEST_LIST = 2 ** 20;

export interface DownloadProgress {
  readonly percent: number;
  readonly bytesDownloaded: number;
  readonly totalBytes: number;
}

/** Each address on the way has to be secure. */
const fetchPublished: typeof fetch = async (address, init) => {
  const { protocol, hostname } = new URL(String(address));
  if (protocol !== 'https:' && hostname !== '127.0.0.1') throw new Error(`Not a secure address: ${address}`);
  const response = await systemFetch(address, init);
  if (response.status === 404) throw new CodedError('VERSION_NOT_FOUND', t('找不到这个运行时版本，请换一个版本'));
  return response;
};

/** A list of versions or of digests. */
export async function readPublished(address: string): Promise<string> {
  const { body } = await getUpdateResponse(address, { fetch: fetchPublished });
  return textOf(body, LONGEST_LIST, () => new Error(`Too long for a list: ${address}`));
}

export interface PublishedVersion {
  /** Names its folder. */
  readonly version: string;
  readonly address: string;
  readonly sha256: string;
}

/**
 * Gives the version's folder, below `folder`. `fill` gets the download, which it may take away, and an empty folder. Nobody
 * else may download into `folder` meanwhile.
 */
export async function downloadVersion(
  { version, address, sha256 }: PublishedVersion,
  folder: string,
  onProgress: (progress: DownloadProgress) => void,
  fill: (file: string, workshop: string) => Promise<void>,
): Promise<string> {
  mkdirSync(folder, { recursive: true });
  const file = await download(address, sha256.toLowerCase(), folder, onProgress);
  const workshop = mkdtempSync(join(folder, '.download-'));
  const place = join(folder, version);
  try {
    await fill(file, workshop);
    await replaceFolder(workshop, place);
    removeTreeQuietly(file);
    return place;
  } finally {
    removeTreeQuietly(workshop);
  }
}

async function download(
  address: string,
  digest: string,
  folder: string,
  onProgress: (progress: DownloadProgress) => void,
): Promise<string> {
  const name = `.${digest}.part`;
  const file = join(folder, name);
  for (const other of readdirSync(folder)) {
    if (other !== name && LEFTOVER.test(other)) removeTreeQuietly(join(folder, other));
  }
  let shown = -1;
  const tell = (bytesDownloaded: number, totalBytes = 0) => {
    const percent = totalBytes > 0 ? Math.round((bytesDownloaded / totalBytes) * 100) : 0;
    if (percent !== shown) onProgress({ percent, bytesDownloaded, totalBytes });
    shown = percent;
  };
  const isWhole = async () => (await sha256OfFile(file)) === digest;
  if (await downloadWhole(address, file, { isWhole }, { fetch: fetchPublished, onProgress: tell })) return file;
  throw new CodedError('DOWNLOAD_DAMAGED', t('运行时下载不完整或已被改动，请重试'));
}
