// SHA-256 as 64 lower-case hex digits.

import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';

/**
 * Capitals are refused, so equal digests are equal strings.
 */
export const isSha256 = (value: unknown): value is string => typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);

/** A text counts as its UTF-8 bytes. */
export const sha256Hex = (bytes: Uint8Array | string): string => createHash('sha256').update(bytes).digest('hex');

export async function sha256OfFile(path: string, signal?: AbortSignal): Promise<string> {
  const hash = createHash('sha256');
  // The file passes through in pieces and is never held whole. A failed read or an abort throws
  // here, so half a file never gets a digest.
  await pipeline(createReadStream(path), hash, { signal });
  return hash.digest('hex');
}
