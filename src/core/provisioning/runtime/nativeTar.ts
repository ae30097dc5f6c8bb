// The system's own tar program, on systems whose tar can be relied on. It is asked once whether it runs at all.

import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { createReadStream, existsSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { win32 } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { createZstdDecompress } from 'node:zlib';
import { createChunkDecoder } from '../../../base/documents/textDecoding.ts';
import { metered } from '../../../base/files/metered.ts';
import { t } from '../../../base/texts/translate.ts';
import { codeOf } from './failures.ts';

const PROBE_MS = 10_000;
const MAX_ERROR_CHARS = 4096;
/** Of a stream whose reader is gone. */
const READER_GONE: readonly string[] = ['EPIPE', 'ERR_STREAM_PREMATURE_CLOSE'];
/** Two empty blocks: the end of a tar that holds nothing. */
const EMPTY_TAR = Buffer.alloc(1024);

const argumentsFor = (folder: string) => [
  ...['-xpf', '-', '--no-same-owner', '--no-acls', '--no-xattrs'],
  ...['-C', folder],
];

/** By path; a system program doesn't change while the application runs. */
const probed = new Map<string, Promise<boolean>>();

/** Nothing where it can't be used. */
export async function nativeTarPath(platform: string): Promise<string | undefined> {
  if (platform !== `${process.platform}-${process.arch}`) return undefined;
  const path = {
    darwin: '/usr/bin/tar',
    win32: win32.join(process.env.SystemRoot || 'C:\\Windows', 'System32', 'tar.exe'),
  }[process.platform as string];
  if (!path || !existsSync(path)) return undefined;
  const probe = probed.get(path) ?? runs(path);
  probed.set(path, probe);
  return (await probe) ? path : undefined;
}

async function runs(tar: string): Promise<boolean> {
  const child = spawn(tar, argumentsFor(tmpdir()), {
    stdio: ['pipe', 'ignore', 'ignore'],
    timeout: PROBE_MS,
    windowsHide: true,
  });
  child.stdin.on('error', () => {}); // its end tells
  child.stdin.end(EMPTY_TAR);
  const [code] = await once(child, 'close').catch(() => [undefined]);
  return code === 0;
}

/** `transport`: the archive is compressed in the way that tar programs don't know. */
export async function extractWithNativeTar(
  tar: string,
  archive: string,
  destination: string,
  signal: AbortSignal,
  transport: unknown,
  progress: (bytesRead: number) => void,
): Promise<void> {
  signal.throwIfAborted();
  const child = spawn(tar, argumentsFor(destination), { stdio: ['pipe', 'ignore', 'pipe'], windowsHide: true });
  const stop = () => void child.kill();
  signal.addEventListener('abort', stop);
  const ended = endOf(child);
  ended.catch(() => {}); // awaited below
  const decoders = transport ? [createZstdDecompress()] : [];
  try {
    await pipeline([createReadStream(archive), metered(progress), ...decoders, child.stdin], { signal });
  } catch (error) {
    // Only the program knows why it stopped reading: behind the end of a tar may be more that nobody needs.
    if (!READER_GONE.includes(codeOf(error))) {
      child.kill();
      throw error;
    }
  } finally {
    await ended.catch(() => {});
    signal.removeEventListener('abort', stop);
  }
  await ended;
}

async function endOf(child: ChildProcess): Promise<void> {
  const decode = createChunkDecoder(true);
  let errors = '';
  child.stderr?.on('data', (chunk: Uint8Array) => {
    errors = (errors + decode(chunk)).slice(-MAX_ERROR_CHARS);
  });
  const [code] = await once(child, 'close');
  if (code !== 0) throw new Error(t('运行时解压失败 ({code}): {stderr}', { code, stderr: errors.trim() }));
}
