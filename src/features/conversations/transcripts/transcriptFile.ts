// One transcript on disk: a line of JSON for each utterance and each deletion, so that a change costs one line. Whatever
// a crash or another program left in the file, every line that can be read is kept.

import { closeSync, constants, copyFileSync, openSync, readFileSync, readSync } from 'node:fs';
import { quarantineCorruptFile } from '../../../base/files/jsonFile.ts';
import { isRecord, jsonIn, type Loose, number, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Count } from './transcriptEnd.ts';
import { makeUtteranceId, type Utterance } from './utterance.ts';

/** Small enough for its memory to be used again and again: fresh memory costs more than reading. */
const READ_CHUNK = 256 * 1024;
const LINE_FEED = 10;

/** A change with the line that records it. */
export type Change =
  | { readonly line: string; readonly added: Utterance }
  | {
      readonly line: string;
      readonly deletedId: string;
      /** The file keeps nothing of it. */
      readonly isErased: boolean;
    };

export interface StoredTranscript {
  readonly utterances: Utterance[];
  /** Lines that no longer count: deletions and what they deleted. */
  readonly dead: number;
  /** The file holds damage; the next write must replace it. */
  readonly damaged: boolean;
  /** Lines with which a newer edition changes what stands before them. */
  readonly foreign: readonly string[];
}

type Warn = (message: string) => void;

/** Where the same transcript lay in the older form. */
export const legacyPathOf = (path: string): string => path.replace(/l$/, '');

// Readers skip lines with `$v`.

export const headerLine = (groupSessionId: string): string => `${JSON.stringify({ $v: 1, groupSessionId })}\n`;

/** What the lines so far hold: with it the newest utterances can be used without reading them. */
export const countLine = ({ utterances, userTurns }: Count): string =>
  `${JSON.stringify({ $v: 1, utterances, userTurns })}\n`;

export const addition = (added: Utterance): Change => ({ added, line: `${JSON.stringify(added)}\n` });

export const deletion = (id: string, isErased = false): Change => ({
  deletedId: id,
  isErased,
  line: `${JSON.stringify({ $op: 'del', id })}\n`,
});

/** Pauses after each chunk. `ended` is false for a last line without its line feed: an append was cut off. */
function* forEachLine(path: string, visit: (line: string, ended: boolean) => void): Generator<void> {
  const file = openSync(path, 'r');
  try {
    let buffer = Buffer.allocUnsafe(READ_CHUNK);
    /** Bytes at the start of the buffer whose line goes on in the next chunk. */
    let kept = 0;
    for (;;) {
      if (kept === buffer.length) buffer = Buffer.concat([buffer], buffer.length * 2);
      const read = readSync(file, buffer, kept, buffer.length - kept, null);
      if (read === 0) break;
      const bytes = buffer.subarray(0, kept + read);
      let from = 0;
      for (let end = bytes.indexOf(LINE_FEED, kept); end >= 0; end = bytes.indexOf(LINE_FEED, from)) {
        visit(bytes.toString('utf8', from, end), true);
        from = end + 1;
      }
      kept = bytes.copy(buffer, 0, from);
      yield;
    }
    if (kept > 0) visit(buffer.toString('utf8', 0, kept), false);
  } finally {
    closeSync(file);
  }
}

/** Nothing can be read now when this gives "unreadable": the file must not be written over. */
export function readTranscriptFile(path: string, warn: Warn): StoredTranscript | 'missing' | 'unreadable' {
  const reading = transcriptReading(path, warn);
  for (;;) {
    const { done, value } = reading.next();
    if (done) return value;
  }
}

/** The same, with pauses in which others can work. */
export function* transcriptReading(
  path: string,
  warn: Warn,
): Generator<void, StoredTranscript | 'missing' | 'unreadable'> {
  try {
    return yield* readLines(path, warn);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return 'missing';
    warn(`读取失败，本次不会覆盖该文件：${path}`);
    return 'unreadable';
  }
}

function* readLines(path: string, warn: Warn): Generator<void, StoredTranscript | 'unreadable'> {
  const all: Utterance[] = [];
  /** How many utterances stood before an id's deletion: it counts only for them. */
  const deletedBefore = new Map<string, number>();
  let dead = 0;
  let badLines = 0;
  let damaged = false;
  const foreign: string[] = [];
  yield* forEachLine(path, (line, ended) => {
    damaged ||= !ended;
    if (line.trim() === '') return;
    const entry = parseObject(line);
    if (!entry) badLines += ended ? 1 : 0;
    else if (entry.$op === 'del') {
      deletedBefore.set(text(entry.id), all.length);
      dead += 1;
    } else if ('$op' in entry) foreign.push(line);
    else if (!('$v' in entry)) {
      // Its place is known, but maybe not all that it says.
      if (!isUtterance(entry)) badLines += 1;
      all.push(utteranceOf(entry, all.length));
    }
  });
  if (badLines > 0 && !keepCopy(path, badLines, warn)) return 'unreadable';
  const utterances = all.filter(({ id }, position) => position >= (deletedBefore.get(id) ?? 0));
  return { utterances, dead: dead + all.length - utterances.length, damaged: damaged || badLines > 0, foreign };
}

function keepCopy(path: string, count: number, warn: Warn): boolean {
  const stamped = `${path}.corrupt-${Date.now()}`;
  for (let attempt = 0; ; attempt++) {
    const backup = attempt === 0 ? stamped : `${stamped}-${attempt}`;
    try {
      copyFileSync(path, backup, constants.COPYFILE_EXCL);
      warn(`有 ${count} 行解析失败，原文件已复制到 ${backup}，其余行照常读取：${path}`);
      return true;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EEXIST') continue;
      warn(`有 ${count} 行解析失败且无法留档，本次不会覆盖该文件：${path}`);
      return false;
    }
  }
}

/** The older form: one JSON object that holds the whole transcript. A damaged one is set aside. */
export function readLegacyFile(path: string, warn: Warn): StoredTranscript | 'missing' | 'unreadable' {
  let content: string;
  try {
    content = readFileSync(path, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return 'missing';
    warn(`读取失败，本次不会覆盖该文件：${path}`);
    return 'unreadable';
  }
  const { utterances } = parseObject(content) ?? {};
  if (Array.isArray(utterances)) {
    return {
      utterances: utterances.map((entry, at) => utteranceOf(record(entry), at)),
      dead: 0,
      damaged: true,
      foreign: [],
    };
  }
  return quarantineCorruptFile(path, t('缺少 utterances 列表'), warn) ? 'missing' : 'unreadable';
}

export function parseObject(json: string): Loose | undefined {
  const value = jsonIn(json);
  return isRecord(value) ? value : undefined;
}

const textFields = ['id', 'speakerId', 'speakerName', 'content', 'kind'];

/** What another program wrote may lack the fields on which everybody relies. */
export const isUtterance = (entry: Loose): entry is Loose & Utterance =>
  textFields.every((name) => typeof entry[name] === 'string') && typeof entry.timestamp === 'number' && entry.id !== '';

function utteranceOf(entry: Loose, position: number): Utterance {
  if (isUtterance(entry)) return entry;
  return {
    ...entry,
    id: text(entry.id) || makeUtteranceId(position),
    speakerId: text(entry.speakerId, 'system'),
    speakerName: text(entry.speakerName),
    content: text(entry.content),
    kind: text(entry.kind, 'system') as Utterance['kind'],
    timestamp: number(entry.timestamp),
  };
}
