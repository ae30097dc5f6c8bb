// Reads files out of a repository without writing them to disk: one git answers for all of them, in the order of the
// questions.

import { spawnGit } from '../../../base/git/run.ts';

export interface BlobReader {
  /** Nothing when the repository has no such object. */
  read(sha: string): Promise<Buffer | undefined>;
  close(): void;
}

interface Waiter {
  readonly resolve: (bytes: Buffer | undefined) => void;
  readonly reject: (error: Error) => void;
}

const LINE_FEED = 10;

export function openBlobReader(repository: string): BlobReader {
  const child = spawnGit(['cat-file', '--batch'], { cwd: repository, stdio: ['pipe', 'pipe', 'ignore'] });
  const waiting: Waiter[] = [];
  let failure: Error | undefined;
  const fail = (error: Error) => {
    failure ??= error;
    for (const { reject } of waiting.splice(0)) reject(failure);
  };
  child.on('error', fail);
  child.on('close', () => fail(new Error('git cat-file exited')));
  child.stdin?.on('error', fail);
  const take = answers((bytes) => waiting.shift()?.resolve(bytes));
  child.stdout?.on('data', take);
  return {
    read(sha) {
      if (failure) return Promise.reject(failure);
      const { promise, resolve, reject } = Promise.withResolvers<Buffer | undefined>();
      waiting.push({ resolve, reject });
      child.stdin?.write(`${sha}\n`);
      return promise;
    },
    close: () => child.stdin?.end(),
  };
}

/** Each answer is a line that ends in a size, then so many bytes and a line feed; a line without a size has nothing more. */
function answers(give: (bytes: Buffer | undefined) => void): (chunk: Buffer) => void {
  let chunks: Buffer[] = [];
  let held = 0;
  /** Of the answer under way, with its line feed. */
  let wanted: number | undefined;
  return (chunk) => {
    chunks.push(chunk);
    held += chunk.length;
    // Large files come in many pieces: they are joined once.
    if (wanted !== undefined && held < wanted) return;
    let rest = Buffer.concat(chunks);
    for (;;) {
      if (wanted === undefined) {
        const end = rest.indexOf(LINE_FEED);
        if (end < 0) break;
        const size = / (\d+)$/.exec(rest.toString('latin1', 0, end))?.[1];
        rest = rest.subarray(end + 1);
        if (size === undefined) give(undefined);
        else wanted = Number(size) + 1;
      } else {
        if (rest.length < wanted) break;
        give(Buffer.from(rest.subarray(0, wanted - 1)));
        rest = rest.subarray(wanted);
        wanted = undefined;
      }
    }
    chunks = [rest];
    held = rest.length;
  };
}
