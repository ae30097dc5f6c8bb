// Asks for room before something large comes: a disk that is filled to its end fails whatever else is saved.

import { statfs } from 'node:fs/promises';

/** Stays free for everything else. */
const MARGIN_BYTES = 64 * 2 ** 20;

/** Fails as a full disk does. The folder must exist; `bytes` are those still to come. */
export async function assertRoomFor(bytes: number, folder: string): Promise<void> {
  if (bytes === 0) return;
  const { bavail, bsize } = await statfs(folder);
  if (bavail * bsize >= bytes + MARGIN_BYTES) return;
  throw Object.assign(new Error(`ENOSPC: no room for ${bytes} bytes in ${folder}`), { code: 'ENOSPC' });
}
