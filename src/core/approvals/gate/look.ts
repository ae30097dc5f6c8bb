// Looks at the disk for the gate, without waiting long: a network drive that doesn't answer must not stop the windows.

import type { Stats } from 'node:fs';
import { lstat, open as openFile, readFile, readlink, realpath } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';

const PATIENCE_MS = 1000;
const MAX_LINKS = 40;
const MAX_FILE_BYTES = 256 * 1024;
const BEGINNING = 1024;

interface Place {
  /** Without links; also of what doesn't exist yet. */
  readonly path: string;
  readonly exists: boolean;
}

/** What the disk still owes. Nobody asks it twice: each question keeps a thread. */
const open = new Map<string, Promise<Stats | undefined>>();

function entryAt(path: string): Promise<Stats | undefined> {
  const asked = open.get(path);
  if (asked) return asked;
  // Whatever nobody may look at can't be used either.
  const entry = lstat(path)
    .catch(() => undefined)
    .finally(() => open.delete(path));
  open.set(path, entry);
  return entry;
}

/** For one call: it sees each place once. */
export class Look {
  readonly #places = new Map<string, Place>();
  readonly #timeUp: Promise<never>;
  readonly #timer: NodeJS.Timeout;
  #links = 0;

  constructor(patienceMs = PATIENCE_MS) {
    const { promise, reject } = Promise.withResolvers<never>();
    promise.catch(() => {});
    this.#timeUp = promise;
    this.#timer = setTimeout(() => reject(new Error('The disk did not answer in time.')), patienceMs);
  }

  [Symbol.dispose](): void {
    clearTimeout(this.#timer);
  }

  /** Where an absolute path leads. Throws when the disk doesn't answer. */
  async realPath(path: string): Promise<string> {
    return (await this.#placeOf(path)).path;
  }

  async isThere(path: string): Promise<boolean> {
    return (await this.#placeOf(path)).exists;
  }

  /** The bytes of a small, regular file; nothing for everything else. */
  async content(path: string): Promise<Buffer | undefined> {
    const { path: file, exists } = await this.#placeOf(path);
    const found = exists ? await this.#inTime(entryAt(file)) : undefined;
    if (!found?.isFile() || found.size > MAX_FILE_BYTES) return undefined;
    return this.#inTime(readFile(file).catch(() => undefined));
  }

  /** In bytes; nothing for what is no regular file. */
  async sizeOf(path: string): Promise<number | undefined> {
    const { path: file, exists } = await this.#placeOf(path);
    const found = exists ? await this.#inTime(entryAt(file)) : undefined;
    return found?.isFile() ? found.size : undefined;
  }

  /** Changes with a file, without reading it. */
  async stamp(path: string): Promise<string> {
    const found = await this.#inTime(entryAt((await this.#placeOf(path)).path));
    return found ? `${found.size} ${found.mtimeMs}` : '';
  }

  /** Whether the system starts it when it is named. */
  async isExecutable(path: string): Promise<boolean> {
    const found = await this.#inTime(entryAt((await this.#placeOf(path)).path));
    if (process.platform === 'win32') return /\.(?:bat|cmd|ps1|exe|com)$/i.test(path);
    return found !== undefined && (found.mode & 0o111) !== 0;
  }

  /** As far as the beginning of a file tells. */
  async isText(path: string): Promise<boolean> {
    const { path: file } = await this.#placeOf(path);
    if (!(await this.#inTime(entryAt(file)))?.isFile()) return false;
    const begin = async () => {
      await using handle = await openFile(file);
      const { buffer, bytesRead } = await handle.read(Buffer.alloc(BEGINNING), 0, BEGINNING, 0);
      return buffer.subarray(0, bytesRead);
    };
    return !(await this.#inTime(begin().catch(() => Buffer.alloc(1)))).includes(0);
  }

  async #placeOf(path: string): Promise<Place> {
    const known = this.#places.get(path);
    if (known) return known;
    const above = dirname(path);
    const place = above === path ? { path, exists: true } : await this.#entryOf(await this.#placeOf(above), path);
    this.#places.set(path, place);
    return place;
  }

  async #entryOf(folder: Place, given: string): Promise<Place> {
    const path = join(folder.path, basename(given));
    const entry = folder.exists ? await this.#inTime(entryAt(path)) : undefined;
    if (entry?.isSymbolicLink() && ++this.#links <= MAX_LINKS) {
      const target = await this.#inTime(readlink(path).catch(() => path));
      return this.#placeOf(resolve(folder.path, target));
    }
    // Windows knows long names by short ones, too: "QUORVA~1".
    const whole = entry && /~\d/.test(path) ? await this.#inTime(realpath(path).catch(() => path)) : path;
    return { path: whole, exists: entry !== undefined };
  }

  #inTime<Answer>(answer: Promise<Answer>): Promise<Answer> {
    return Promise.race([answer, this.#timeUp]);
  }
}
