// Counts what flows through.

import { Transform } from 'node:stream';

/** `onBytes` gets the sum so far; what it throws ends the stream. */
export function metered(onBytes: (bytes: number, chunk: Uint8Array) => void): Transform {
  let bytes = 0;
  return new Transform({
    transform(chunk: Uint8Array, _encoding, done) {
      bytes += chunk.length;
      try {
        onBytes(bytes, chunk);
        done(null, chunk);
      } catch (error) {
        done(error as Error);
      }
    },
  });
}
