// Takes in a downloaded archive: in memory while it is small enough, else in a file.

import { createWriteStream } from 'node:fs';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ScanLog } from '../scanner/blocklist.ts';

/** The whole archive, or the path of the file that holds it. */
export type ArchiveSource = Buffer | string;

export const ARCHIVE_MEMORY_MAX_BYTES = 512 * 1024 * 1024;

/** Whoever calls it removes the spill file afterwards, also when this fails. */
export async function collectArchive(
  body: AsyncIterable<Uint8Array>,
  declaredLength: number | undefined,
  spillFile: string,
  log?: ScanLog,
  max = ARCHIVE_MEMORY_MAX_BYTES,
): Promise<ArchiveSource> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  const rest = body[Symbol.asyncIterator]();
  const spill = async (why: 'content-length' | 'bytes') => {
    log?.('归档包体超过内存上限，改写临时文件', { why, max, bytes: declaredLength ?? size });
    const whole = async function* () {
      while (chunks.length > 0) yield chunks.shift();
      yield* { [Symbol.asyncIterator]: () => rest };
    };
    await pipeline(Readable.from(whole(), { objectMode: false }), createWriteStream(spillFile, { mode: 0o600 }));
    return spillFile;
  };
  if (declaredLength !== undefined && declaredLength > max) return spill('content-length');
  for (let next = await rest.next(); !next.done; next = await rest.next()) {
    chunks.push(next.value);
    size += next.value.length;
    if (size > max) return spill('bytes');
  }
  return Buffer.concat(chunks);
}
