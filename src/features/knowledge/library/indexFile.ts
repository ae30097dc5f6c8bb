// A JSON file of the knowledge folder that may hold tens of thousands of records, each on a line of its own. It is read in
// slices, so that nothing else waits. Changes show at once and are written together a moment later. A damaged file is set
// aside; while the file can't be read nothing can be asked of it: nobody takes a locked library for an empty one.

import { readFile } from 'node:fs/promises';
import { basename } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { CodedError } from '../../../base/codedError.ts';
import { discardPendingWrite, writeFileCoalesced } from '../../../base/files/coalescedWrite.ts';
import { StateFile } from '../../../base/files/stateFile.ts';
import { TextBuffer } from '../../../base/files/textBuffer.ts';
import { isRecord, type Loose, record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';

export interface Layout<T> {
  /** By the name of a list or map: reads one of its records, which never change; nothing for one that is of no use. */
  readonly records: Readonly<Record<string, (item: Loose) => object | undefined>>;
  /** Lists are lists of what `records` gave, maps are maps of that. Without a file nothing is there. */
  readonly whole: (stored: Loose) => T;
  readonly mode?: number;
}

const SLICE_MS = 5;
const RECORDS_PER_LOOK = 32;
const LINE_FEED = 10;

export class IndexFile<T extends object> {
  readonly #path: string;
  readonly #layout: Layout<T>;
  readonly #stored: StateFile<T>;
  readonly #buffer = new TextBuffer();
  #value: T | undefined;
  #written: Promise<void> = Promise.resolve();
  #error: Error | undefined;

  constructor(path: string, layout: Layout<T>) {
    this.#path = path;
    this.#layout = layout;
    this.#stored = new StateFile(path, (stored) => layout.whole(typed(layout, record(stored))));
  }

  /** Without it the first `read` holds everything up until it is done. */
  async open(): Promise<void> {
    if (this.#value) return;
    // Whatever is wrong with the file, `read` deals with it.
    const content = await readFile(this.#path).catch(() => Buffer.alloc(0));
    const stored = await readInSlices(content, this.#layout).catch(() => undefined);
    if (stored) this.#value ??= this.#layout.whole(stored);
  }

  read(): T {
    if (this.#value) return this.#value;
    if (!this.#stored.isReadable()) {
      const message = t('知识库的文件 {name} 暂时读不出来，请稍后再试', { name: basename(this.#path) });
      throw new CodedError('KNOWLEDGE_UNREADABLE', message);
    }
    this.#value = this.#stored.read();
    return this.#value;
  }

  change(make: (now: T) => T): T {
    const now = this.read();
    const changed = make(now);
    if (changed === now) return now;
    this.#value = changed;
    this.#write(changed);
    return changed;
  }

  /** Fails when the last change doesn't reach the disk, also if it is tried again. */
  async saved(): Promise<void> {
    if (this.#error && this.#value) this.#write(this.#value);
    await this.#written;
    if (this.#error) throw this.#error;
  }

  #write(changed: T): void {
    const { mode = 0o600 } = this.#layout;
    const produce = () => this.#buffer.join(linesOf(this.#value ?? changed));
    this.#written = writeFileCoalesced(this.#path, produce, { mode }).then((error) => {
      this.#error = error;
    });
  }

  /** Before the file is deleted. */
  discard(): void {
    discardPendingWrite(this.#path);
  }
}

function typed<T>({ records }: Layout<T>, stored: Loose): Loose {
  const read = Object.entries(records).map(([name, recordOf]) => {
    const items = stored[name];
    if (Array.isArray(items)) return [name, items.filter(isRecord).flatMap((item) => recordOf(item) ?? [])];
    const entries = Object.entries(record(items)).map(([key, item]) => [key, recordOf(record(item))] as const);
    return [name, new Map(entries.filter(([, item]) => item !== undefined))];
  });
  return { ...stored, ...Object.fromEntries(read) };
}

/** The words of each record, once they are known. */
const texts = new WeakMap<object, Uint8Array>();

function textOf(item: object): Uint8Array {
  const known = texts.get(item) ?? Buffer.from(JSON.stringify(item));
  texts.set(item, known);
  return known;
}

/** A list or map begins and ends on lines of its own; so does each of its records. `readInSlices` reads just this. */
function linesOf(content: object): (string | Uint8Array)[] {
  const pieces: (string | Uint8Array)[] = [];
  let mark = '{';
  for (const [name, value] of Object.entries(content)) {
    pieces.push(`${mark}${JSON.stringify(name)}:`);
    mark = '\n,';
    if (!Array.isArray(value) && !(value instanceof Map)) {
      pieces.push(JSON.stringify(value));
      continue;
    }
    const isList = Array.isArray(value);
    pieces.push(isList ? '[' : '{');
    let comma = '\n';
    for (const [key, item] of value.entries()) {
      pieces.push(isList ? comma : `${comma}${JSON.stringify(key)}:`, textOf(item));
      comma = '\n,';
    }
    pieces.push(isList ? '\n]' : '\n}');
  }
  pieces.push('\n}\n');
  return pieces;
}

const BEGINNING = /^[{,]"(\w+)":([[{])$/;
const SMALL_VALUE = /^[{,]"(\w+)":(.+)$/;
const RECORD = /^,?(?:"([\w-]+)":)?(?=\{)/;

/** Nothing when the file was written by somebody else. */
async function readInSlices<T>(content: Buffer, { records }: Layout<T>): Promise<Loose | undefined> {
  const stored: Record<string, unknown> = {};
  let name = '';
  let count = 0;
  let sliceEnd = performance.now() + SLICE_MS;
  for (let start = 0, end = 0; start < content.length; start = end + 1) {
    end = content.indexOf(LINE_FEED, start);
    if (end < 0) return undefined;
    const line = content.toString('utf8', start, end);
    if (line === '}' && name === '') return end + 1 === content.length ? stored : undefined;
    const items = stored[name];
    if (name === '') {
      const [, begun = '', bracket] = BEGINNING.exec(line) ?? [];
      if (begun in records) {
        name = begun;
        stored[name] = bracket === '[' ? [] : new Map();
        continue;
      }
      const [, small, value] = SMALL_VALUE.exec(line) ?? [];
      if (small === undefined || value === undefined) return undefined;
      stored[small] = JSON.parse(value);
    } else if (line === (Array.isArray(items) ? ']' : '}')) name = '';
    else {
      const [before, key = ''] = RECORD.exec(line) ?? [];
      if (before === undefined) return undefined;
      const item = records[name]?.(JSON.parse(line.slice(before.length)));
      if (item) texts.set(item, content.subarray(start + before.length, end));
      if (item && Array.isArray(items)) items.push(item);
      else if (item && items instanceof Map) items.set(key, item);
    }
    count += 1;
    if (count % RECORDS_PER_LOOK === 0 && performance.now() > sliceEnd) {
      await setImmediate();
      sliceEnd = performance.now() + SLICE_MS;
    }
  }
  return undefined;
}
