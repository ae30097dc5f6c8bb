// The key that a password gives, for files that travel: slow to make, so that guessing takes long.

import { type ScryptOptions, scrypt } from 'node:crypto';
import { promisify } from 'node:util';

const KEY_BYTES = 32;
/** More than any cost that a reader accepts. */
const MAX_MEMORY = 512 * 1024 * 1024;

export interface KeyCost {
  readonly N: number;
  readonly r: number;
  readonly p: number;
}

const derive = promisify<string, Buffer, number, ScryptOptions, Buffer>(scrypt);

/** For AES-256. */
export const passwordKey = (password: string, salt: Buffer, { N, r, p }: KeyCost): Promise<Buffer> =>
  derive(password, salt, KEY_BYTES, { N, r, p, maxmem: MAX_MEMORY });
