// SHA-256 as 64 lower-case hex digits.

import { createHash } from 'node:crypto';

/** A text counts as its UTF-8 bytes. */
export const sha256Hex = (bytes: Uint8Array | string): string => createHash('sha256').update(bytes).digest('hex');
