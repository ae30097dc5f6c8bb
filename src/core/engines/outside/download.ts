// Downloads of programs: over a secure connection only, and never kept when their bytes aren't the published ones.

import { createHash } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { CodedError } from '../../../base/codedError.ts';
import { systemFetch } from '../../../base/systemFetch.ts';
import { t } from '../../../base/texts/translate.ts';

export interface DownloadProgress {
  readonly percent: number;
  readonly bytesDownloaded: number;
  readonly totalBytes: number;
}

export async function request(address: string): Promise<Response> {
  const { protocol, hostname } = new URL(address);
  if (protocol !== 'https:' && hostname !== '127.0.0.1') throw new Error(`Not a secure address: ${address}`);
  const response = await systemFetch(address);
  if (response.status === 404) throw new CodedError('VERSION_NOT_FOUND', t('找不到这个运行时版本，请换一个版本'));
  if (!response.ok) throw new Error(`HTTP ${response.status} from ${address}`);
  return response;
}

/** What arrives with another SHA-256 is no use: this fails then, and the caller removes the file. */
export async function download(
  address: string,
  expectedDigest: string,
  path: string,
  onProgress: (progress: DownloadProgress) => void,
): Promise<void> {
  const response = await request(address);
  const totalBytes = Number(response.headers.get('content-length')) || 0;
  const hash = createHash('sha256');
  let bytesDownloaded = 0;
  let shown = -1;
  const count = new Transform({
    transform(chunk: Buffer, _, done) {
      hash.update(chunk);
      bytesDownloaded += chunk.length;
      const percent = totalBytes > 0 ? Math.min(100, Math.round((bytesDownloaded / totalBytes) * 100)) : 0;
      if (percent > shown) onProgress({ percent, bytesDownloaded, totalBytes });
      shown = percent;
      done(null, chunk);
    },
  });
  await pipeline(response.body ?? [], count, createWriteStream(path, { mode: 0o755 }));
  if (hash.digest('hex') !== expectedDigest.toLowerCase()) {
    throw new CodedError('DOWNLOAD_DAMAGED', t('运行时下载不完整或已被改动，请重试'));
  }
}
