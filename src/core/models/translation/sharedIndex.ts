// Knows which conversations hold a translation of the same text, so that it is made once for all of them. The translations
// themselves stay where they are: what was deleted with its conversation is gone here, too.

import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseJsonFile } from '../../../base/files/jsonFile.ts';
import { list, record, text } from '../../../base/loose.ts';
import { CachedDocument, contentOf, entriesOf, keepNewest, timeOf } from './cachedDocument.ts';
import { contentKeyOfEntry, translationEntry } from './memory.ts';

/** The dot tells it from a conversation's file. */
export const SHARED_INDEX_FILE = '.shared-index.json';
/**
 * Bounds both ways of filling a list: add drops the last name beyond five, and the rebuild takes
 * no more names once five are there.
 */
export const MAX_REFS_PER_KEY = 5;
const MAX_SHARED_INDEX_KEYS = 5000;

/** `f`: names of the files, the latest first. */
interface Reference {
  readonly f: readonly string[];
  /**
   * Renewed by add; remove passes the old value on, so losing a file doesn't make a text look
   * freshly used.
   */
  readonly at: number;
}
type References = Map<string, Reference>;

export type SharedTranslationIndex = ReturnType<typeof createSharedTranslationIndex>;

/**
 * Works on a map in memory: add, remove and removeFile change only that, and nothing reaches the
 * disk until flush.
 */
export function createSharedTranslationIndex(
  dir: string,
  now: () => number = Date.now,
  limit: number = MAX_SHARED_INDEX_KEYS,
) {
  const path = join(dir, SHARED_INDEX_FILE);
  const document = new CachedDocument(path);
  let references: References | undefined;
  let isChanged = false;

  function open(): References {
    if (references) return references;
    const { entries } = document.read();
    references = entries ? entriesOf(entries, reference) : buildIndexFromStores(dir, now);
    // A rebuilt index counts as changed, so the next flush saves it even when nothing was added. A
    // folder that doesn't exist gives no reason to write.
    isChanged = !entries && existsSync(dir);
    return references;
  }
  function keep(key: string, files: readonly string[], at: number): void {
    if (files.length > 0) open().set(key, { f: files, at });
    else open().delete(key);
    // Has to follow open(): the first call there assigns this flag itself and could turn an
    // earlier true back into false.
    isChanged = true;
  }
  function remove(key: string, fileName: string): void {
    const known = open().get(key);
    // A file that isn't listed changes nothing and causes no write. When the last name goes, keep
    // deletes the whole key.
    if (known?.f.includes(fileName)) keep(key, without(known.f, fileName), known.at);
  }

  return {
    dir,
    files: (key: string): readonly string[] => open().get(key)?.f ?? [],
    add(key: string, fileName: string): void {
      // Taking the name out first moves it to the front without a duplicate: a, b, c, d, e becomes
      // c, a, b, d, e when c is added, and f, a, b, c, d when f is.
      const others = without(open().get(key)?.f ?? [], fileName);
      keep(key, [fileName, ...others].slice(0, MAX_REFS_PER_KEY), now());
    },
    remove,
    removeFile(fileName: string): void {
      for (const key of [...open().keys()]) remove(key, fileName);
    },
    flush(): void {
      if (!isChanged) return;
      isChanged = false;
      // The limit is applied only here, so between two flushes the map can grow past it.
      keepNewest(open(), limit);
      document.save(() => ({ entries: Object.fromEntries(open()) }));
    },
  };
}

const without = (files: readonly string[], fileName: string) => files.filter((one) => one !== fileName);

function reference({ f, at }: Readonly<Record<string, unknown>>): Reference | undefined {
  const files = list(f).filter((name) => text(name) !== '') as readonly string[];
  return files.length > 0 ? { f: files, at: timeOf({ at }) } : undefined;
}

/** From the conversations' files; those that can't be read are left out. */
export function buildIndexFromStores(dir: string, now: () => number): References {
  const references: References = new Map();
  for (const name of fileNames(dir)) {
    for (const [key, { at }] of entriesOf(entriesIn(join(dir, name)), translationEntry)) {
      const content = contentKeyOfEntry(key);
      if (!content) continue;
      const known = references.get(content) ?? { f: [], at: 0 };
      const isNew = !known.f.includes(name) && known.f.length < MAX_REFS_PER_KEY;
      // The time moves on even when the list is full: with five names and a time of 700, a sixth
      // file's entry of 900 leaves the names alone and sets 900. An entry whose time is 0 counts
      // as made now.
      references.set(content, { f: isNew ? [...known.f, name] : known.f, at: Math.max(known.at, at || now()) });
    }
  }
  return references;
}

function fileNames(dir: string): readonly string[] {
  try {
    // The dot keeps the index from reading itself; damaged copies drop out because their names go
    // on after the extension.
    return readdirSync(dir).filter((name) => name.endsWith('.json') && !name.startsWith('.'));
  } catch {
    return []; // nothing has been translated yet
  }
}

function entriesIn(path: string): unknown {
  try {
    return contentOf(parseJsonFile(readFileSync(path, 'utf8'))).entries;
  } catch {
    return record(undefined);
  }
}
