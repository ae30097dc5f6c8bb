// How far an export or an import has come, for people: told only when the percentage changes.

import { Transform } from 'node:stream';

/** From 0 to 100. */
export type OnProgress = (percent: number) => void;

export function countingStream(totalBytes: number, onProgress: OnProgress): Transform {
  let bytes = 0;
  let told = -1;
  return new Transform({
    transform(chunk: Buffer, _encoding, done) {
      bytes += chunk.length;
      const percent = Math.min(Math.floor((bytes / Math.max(totalBytes, 1)) * 100), 100);
      if (percent !== told) onProgress(percent);
      told = percent;
      done(null, chunk);
    },
  });
}
