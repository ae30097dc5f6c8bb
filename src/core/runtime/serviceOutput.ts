// What the service writes: all of it goes into a log file, and the last of its errors tell why it ended.

import type { ChildProcess } from 'node:child_process';
import { createWriteStream, statSync } from 'node:fs';
import { createChunkDecoder } from '../../base/documents/textDecoding.ts';

/** A longer file is begun anew at the next start. */
const MAX_FILE_BYTES = 5 * 1024 * 1024;
const MAX_TAIL_CHARS = 1024;
const LAST_WORDS_MS = 500;

export interface ServiceOutput {
  /** Waits a moment for what an ended service still had to say. */
  lastErrors(): Promise<string>;
}

export function keepOutput(child: ChildProcess, path: string): ServiceOutput {
  const size = statSync(path, { throwIfNoEntry: false })?.size ?? 0;
  const file = createWriteStream(path, { flags: size > MAX_FILE_BYTES ? 'w' : 'a', mode: 0o600 });
  // A full disk must not stop the service.
  file.on('error', () => {});
  let tail = '';
  const decode = createChunkDecoder(true);
  child.stdout?.on('data', (chunk) => file.write(chunk));
  child.stderr?.on('data', (chunk) => {
    file.write(chunk);
    tail = (tail + decode(chunk)).slice(-2 * MAX_TAIL_CHARS);
  });
  const closed = new Promise<void>((resolve) => child.once('close', () => resolve()));
  closed.then(() => file.end());

  return {
    async lastErrors() {
      // Whatever the service started may hold its output open.
      const timeout = new Promise((resolve) => setTimeout(resolve, LAST_WORDS_MS).unref());
      await Promise.race([closed, timeout]);
      return shorten(tail.trim());
    },
  };
}

function shorten(errors: string): string {
  if (errors === '') return '(stderr 无输出)';
  return errors.length > MAX_TAIL_CHARS ? `…${errors.slice(-MAX_TAIL_CHARS)}` : errors;
}
