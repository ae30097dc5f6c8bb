// Downloads one version of Node. It takes its place only when its bytes have the published digest, so that a broken or
// changed download never runs.

import { createHash } from 'node:crypto';
import { createReadStream, createWriteStream, mkdirSync, mkdtempSync } from 'node:fs';
import { basename, join } from 'node:path';
import { Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { createGunzip } from 'node:zlib';
import { CodedError } from '../../../base/codedError.ts';
import { extractTarSafely, LARGE_ARCHIVE_LIMITS } from '../../../base/files/archive.ts';
import { renameWithRetry } from '../../../base/files/atomicWrite.ts';
import { removeTreeQuietly } from '../../../base/files/removeTree.ts';
import { systemFetch } from '../../../base/systemFetch.ts';
import { t } from '../../../base/texts/translate.ts';

export const EXECUTABLE = process.platform === 'win32' ? 'node.exe' : 'node';

const OFFICIAL_ADDRESS = 'https://nodejs.org/dist';

export interface NodeDownloadProgress {
  readonly percent: number;
  readonly bytesDownloaded: number;
  readonly totalBytes: number;
}

interface NodeDownload {
  /** Gets a folder named by the version. */
  readonly folder: string;
  readonly address?: string | undefined;
  readonly onProgress: (progress: NodeDownloadProgress) => void;
}

/** Versions name folders, so nothing else may pass for one. */
export const isNodeVersion = (version: string): boolean => /^v\d+\.\d+\.\d+$/.test(version);

/** Gives the version as its folder is named. */
export async function downloadNode(version: string, download: NodeDownload): Promise<string> {
  const { folder, address = OFFICIAL_ADDRESS, onProgress } = download;
  const name = version.startsWith('v') ? version : `v${version}`;
  if (!isNodeVersion(name)) throw new CodedError('BAD_VERSION', t('运行时版本号“{version}”无效', { version }));

  const file = publishedFile(name);
  const expected = await publishedDigest(`${address}/${name}`, file);
  mkdirSync(folder, { recursive: true });
  const workshop = mkdtempSync(join(folder, '.download-'));
  try {
    const archive = join(workshop, basename(file));
    const digest = await save(`${address}/${name}/${file}`, archive, onProgress);
    if (digest !== expected) throw new CodedError('DOWNLOAD_DAMAGED', t('运行时下载不完整或已被改动，请重试'));
    const unpacked = join(workshop, 'unpacked');
    await unpack(archive, unpacked);
    removeTreeQuietly(join(folder, name));
    // Virus scanners look at new programs first.
    await renameWithRetry(unpacked, join(folder, name));
    return name;
  } finally {
    removeTreeQuietly(workshop);
  }
}

function publishedFile(version: string): string {
  const { platform, arch } = process;
  return platform === 'win32' ? `win-${arch}/node.exe` : `node-${version}-${platform}-${arch}.tar.gz`;
}

async function publishedDigest(address: string, file: string): Promise<string> {
  const list = await (await request(`${address}/SHASUMS256.txt`)).text();
  const line = list.split('\n').find((entry) => entry.trim().endsWith(` ${file}`));
  const digest = line?.trim().split(/\s+/)[0];
  if (digest) return digest;
  throw new CodedError('VERSION_NOT_FOUND', t('这个运行时版本没有适合本机的下载，请换一个版本'));
}

async function request(address: string): Promise<Response> {
  const { protocol, hostname } = new URL(address);
  if (protocol !== 'https:' && hostname !== '127.0.0.1') throw new Error(`Not a secure address: ${address}`);
  const response = await systemFetch(address);
  if (response.status === 404) throw new CodedError('VERSION_NOT_FOUND', t('找不到这个运行时版本，请换一个版本'));
  if (!response.ok) throw new Error(`HTTP ${response.status} from ${address}`);
  return response;
}

/** Gives the SHA-256 of what arrived. */
async function save(address: string, path: string, onProgress: NodeDownload['onProgress']): Promise<string> {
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
  return hash.digest('hex');
}

async function unpack(archive: string, folder: string): Promise<void> {
  mkdirSync(folder);
  if (!archive.endsWith('.tar.gz')) {
    await renameWithRetry(archive, join(folder, EXECUTABLE));
    return;
  }
  await extractTarSafely([createReadStream(archive), createGunzip()], {
    cwd: folder,
    strip: 2,
    limits: LARGE_ARCHIVE_LIMITS,
    filter: (path) => path.endsWith('/bin/node'),
  });
}
