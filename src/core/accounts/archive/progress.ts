// How far an export or an import has come, for people: told only when the percentage changes.

import type { Transform } from 'node:stream';
import { metered } from '../../../base/files/metered.ts';

/** From 0 to 100. */
export type OnProgress = (percent: number) => void;

export function countingStream(totalBytes: number, onProgress: OnProgress): Transform {
  let told = -1;
  return metered((bytes) => {
    const percent = Math.min(Math.floor((bytes / Math.max(totalBytes, 1)) * 100), 100);
    if (percent !== told) onProgress(percent);
    told = percent;
  });
}
