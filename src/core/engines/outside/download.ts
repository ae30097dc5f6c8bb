// Downloads of programs: over a secure connection only, and never kept when their bytes aren't the published ones. What was
// interrupted goes on where it ended.

import { once } from 'node:events';
import { createWriteStream, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { CodedError } from '../../../base/codedError.ts';
import { sha256OfFile } from '../../../base/digest.ts';
import { removeTreeQuietly } from '../../../base/files/removeTree.ts';
import { systemFetch } from '../../../base/systemFetch.ts';
import { t } from '../../../base/texts/translate.ts';

/** What a killed download leaves beside the versions: its workshop, and as much of the file as had come. */
const LEFTOVER = /^\.(?:download-.*|[0-9a-f]{64}\.part)$/;
const NOT_SATISFIABLE = 416;

export interface DownloadProgress {
  readonly percent: number;
  readonly bytesDownloaded: number;
  readonly totalBytes: number;
}

export async function request(address: string, headers: Readonly<Record<string, string>> = {}): Promise<Response> {
  const { protocol, hostname } = new URL(address);
  if (protocol !== 'https:' && hostname !== '127.0.0.1') throw new Error(`Not a secure address: ${address}`);
  const response = await systemFetch(address, { headers });
  if (response.status === 404) throw new CodedError('VERSION_NOT_FOUND', t('找不到这个运行时版本，请换一个版本'));
  if (!response.ok && response.status !== NOT_SATISFIABLE) throw new Error(`HTTP ${response.status} from ${address}`);
  return response;
}

/** Gives the file, which the caller takes away. Nobody else may download into this folder meanwhile. */
export async function download(
  address: string,
  expectedDigest: string,
  folder: string,
  onProgress: (progress: DownloadProgress) => void,
): Promise<string> {
  const digest = expectedDigest.toLowerCase();
  const name = `.${digest}.part`;
  const file = join(folder, name);
  for (const other of readdirSync(folder)) {
    if (other !== name && LEFTOVER.test(other)) removeTreeQuietly(join(folder, other));
  }
  const held = statSync(file, { throwIfNoEntry: false })?.size ?? 0;
  if (held > 0 && (await sha256OfFile(file)) === digest) return file;
  await bring(address, file, held, onProgress);
  if ((await sha256OfFile(file)) === digest) return file;
  removeTreeQuietly(file);
  throw new CodedError('DOWNLOAD_DAMAGED', t('运行时下载不完整或已被改动，请重试'));
}

async function bring(
  address: string,
  file: string,
  held: number,
  onProgress: (progress: DownloadProgress) => void,
): Promise<void> {
  // Lengths are those of the file.
  const response = await request(address, {
    'accept-encoding': 'identity',
    ...(held > 0 && { range: `bytes=${held}-` }),
  });
  if (response.status === NOT_SATISFIABLE) return; // the file holds more than there is: its digest tells
  const goesOn = response.status === 206 && response.headers.get('content-range')?.startsWith(`bytes ${held}-`);
  let bytesDownloaded = goesOn ? held : 0;
  const length = Number(response.headers.get('content-length')) || 0;
  const totalBytes = length && bytesDownloaded + length;
  let shown = -1;
  const count = new Transform({
    transform(chunk: Buffer, _, done) {
      bytesDownloaded += chunk.length;
      const percent = totalBytes > 0 ? Math.min(100, Math.round((bytesDownloaded / totalBytes) * 100)) : 0;
      if (percent > shown) onProgress({ percent, bytesDownloaded, totalBytes });
      shown = percent;
      done(null, chunk);
    },
  });
  const target = createWriteStream(file, { flags: goesOn ? 'a' : 'w', mode: 0o755 });
  try {
    await pipeline(response.body ?? [], count, target);
  } finally {
    // Something may still be on its way to the disk.
    if (!target.closed) await once(target, 'close');
  }
}
