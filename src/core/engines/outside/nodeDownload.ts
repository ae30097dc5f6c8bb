// Downloads one version of Node, from wherever its versions are published.

import { createReadStream } from 'node:fs';
import { join } from 'node:path';
import { createGunzip } from 'node:zlib';
import { CodedError } from '../../../base/codedError.ts';
import { extractTarSafely, LARGE_ARCHIVE_LIMITS } from '../../../base/files/archive.ts';
import { renameWithRetry } from '../../../base/files/atomicWrite.ts';
import { t } from '../../../base/texts/translate.ts';
import { type DownloadProgress, downloadVersion, readPublished } from './download.ts';

export const EXECUTABLE = process.platform === 'win32' ? 'node.exe' : 'node';

const ARCHIVE = '.tar.gz';
const OFFICIAL_ADDRESS = 'https://nodejs.org/dist';

interface NodeDownload {
  /** Gets a folder named by the version. */
  readonly folder: string;
  readonly address?: string | undefined;
  readonly onProgress: (progress: DownloadProgress) => void;
}

/** Versions name folders, so nothing else may pass for one. */
export const isNodeVersion = (version: string): boolean => /^v\d+\.\d+\.\d+$/.test(version);

/** Gives the version as its folder is named. */
export async function downloadNode(
  version: string,
  { folder, address = OFFICIAL_ADDRESS, onProgress }: NodeDownload,
): Promise<string> {
  // Both '22.1.0' and 'v22.1.0' give 'v22.1.0', so one version can't end up under two names.
  const name = version.startsWith('v') ? version : `v${version}`;
  // Must come before the name is used, as it becomes part of the addresses and of a folder's name.
  if (!isNodeVersion(name)) throw new CodedError('BAD_VERSION', t('运行时版本号“{version}”无效', { version }));

  const file = publishedFile(name);
  // Fetched before the download, so a version without a file for this computer fails before
  // anything large is transferred.
  const sha256 = await publishedDigest(`${address}/${name}`, file);
  const published = { version: name, address: `${address}/${name}/${file}`, sha256 };
  // Either way the workshop ends up with the executable directly in it, under the name in
  // EXECUTABLE: Windows gets the bare program, other systems an archive.
  await downloadVersion(published, folder, onProgress, (archive, workshop) =>
    file.endsWith(ARCHIVE) ? unpack(archive, workshop) : renameWithRetry(archive, join(workshop, EXECUTABLE)),
  );
  return name;
}

function publishedFile(version: string): string {
  const { platform, arch } = process;
  // On Linux with x64, v22.1.0 gives 'node-v22.1.0-linux-x64.tar.gz'. The result has to match the
  // entry in the list of checksums letter by letter, the folder 'win-x64/' included.
  return platform === 'win32' ? `win-${arch}/node.exe` : `node-${version}-${platform}-${arch}${ARCHIVE}`;
}

async function publishedDigest(address: string, file: string): Promise<string> {
  const list = await readPublished(`${address}/SHASUMS256.txt`);
  // The space before the name makes the whole name count, so a longer one with the same ending
  // doesn't match.
  const line = list.split('\n').find((entry) => entry.trim().endsWith(` ${file}`));
  const digest = line?.trim().split(/\s+/)[0];
  if (digest) return digest;
  throw new CodedError('VERSION_NOT_FOUND', t('这个运行时版本没有适合本机的下载，请换一个版本'));
}

async function unpack(archive: string, folder: string): Promise<void> {
  await extractTarSafely([createReadStream(archive), createGunzip()], {
    cwd: folder,
    strip: 2,
    limits: LARGE_ARCHIVE_LIMITS,
    // Of the whole archive just the program is kept. Its path, 'node-v22.1.0-linux-x64/bin/node',
    // loses two folders through `strip` and becomes 'node'.
    filter: (path) => path.endsWith('/bin/node'),
  });
}
