// Recognises a file that was named twice, under another path or as a copy: people see it once.

import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { realpath, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { BoundedMap } from '../../../base/boundedMap.ts';
import { mapLimit } from '../../../base/mapLimit.ts';

export interface FileFacts {
  readonly size: number;
  readonly mtimeMs: number;
  /** Also when it only came here, or got another name. */
  readonly changedAt: number;
  readonly realPath: string;
}

const AT_ONCE = 16;
/** Each chunk holds up the main process for a moment. */
const READ_AT_ONCE = 2;
const KNOWN_HASHES = 500;
const CHUNK_BYTES = 1024 * 1024;

/** Nothing for files that don't exist. */
export async function factsOf(paths: readonly string[]): Promise<ReadonlyMap<string, FileFacts>> {
  const facts = await mapLimit([...new Set(paths)], AT_ONCE, async (path) => {
    const file = await stat(path).catch(() => undefined);
    if (!file) return [];
    const realPath = await realpath(path).catch(() => path);
    return [[path, { size: file.size, mtimeMs: file.mtimeMs, changedAt: file.ctimeMs, realPath }] as const];
  });
  return new Map(facts.flat());
}

/** In lower-case hex digits. */
export async function hashFile(path: string): Promise<string> {
  const hash = createHash('sha256');
  for await (const chunk of createReadStream(path, { highWaterMark: CHUNK_BYTES })) hash.update(chunk);
  return hash.digest('hex');
}

export class CopyFinder {
  readonly #hashes = new BoundedMap<string, string>(KNOWN_HASHES);

  /** Each file once, as it was named first. Only files of the same name and size are read. */
  async withoutCopies<Item extends { readonly path: string }>(
    items: readonly Item[],
    facts: ReadonlyMap<string, FileFacts>,
  ): Promise<readonly Item[]> {
    const byRealPath = Map.groupBy(items, ({ path }) => facts.get(path)?.realPath ?? path);
    const files = [...byRealPath.values()].flatMap(([first]) => first ?? []);
    const looksOf = ({ path }: Item) => `${facts.get(path)?.size}/${basename(path)}`;
    const alike = Map.groupBy(files, looksOf);
    const seen = new Set<string>();
    const identities = await mapLimit(files, READ_AT_ONCE, async (file) => {
      const looks = looksOf(file);
      const known = facts.get(file.path);
      if (!known || alike.get(looks)?.length === 1) return file.path;
      return `${looks}/${(await this.#hashOf(file.path, known)) ?? file.path}`;
    });
    return files.filter((_, at) => {
      const identity = identities[at] ?? '';
      return !seen.has(identity) && seen.add(identity);
    });
  }

  /** Nothing when it can't be read: then it is like no other file. */
  async #hashOf(path: string, { size, mtimeMs }: FileFacts): Promise<string | undefined> {
    const key = `${size}/${mtimeMs}/${path}`;
    const hash = this.#hashes.get(key) ?? (await hashFile(path).catch(() => undefined));
    if (hash) this.#hashes.set(key, hash);
    return hash;
  }
}
