// Asks for room before something large comes: a disk that is filled to its end fails whatever else is saved.

import { statfs } from 'node:fs/promises';

/** Stays free for everything else. */
const MARGIN_BYTES = 64 * 2 ** 20;

/** Some network drives don't say how large they are: nothing then. */
export async function freeBytesIn(folder: string): Promise<number | undefined> {
  const { bavail, blocks, bsize } = await statfs(folder);
  return blocks === 0 ? undefined : bavail * bsize;
}

/** Fails as a full disk does. The folder must exist; `bytes` are those still to come. */
export async function assertRoomFor(bytes: number, folder: string): Promise<void> {
  if (bytes === 0) return;
  const free = await freeBytesIn(folder);
  if (free === undefined || free >= bytes + MARGIN_BYTES) return;
  throw Object.assign(new Error(`ENOSPC: no room for ${bytes} bytes in ${folder}`), { code: 'ENOSPC' });
}
