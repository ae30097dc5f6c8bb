// One transcript in memory, as its file stands, with the changes that the file still lacks. Of a long one only the newest
// utterances are read until somebody needs them all. Another program's changes are taken over; a file that can't be read
// is never written over.

import { appendFileSync, renameSync, rmSync, statSync } from 'node:fs';
import { setImmediate as letOthersRun } from 'node:timers/promises';
import { CodedError } from '../../../base/codedError.ts';
import { writeFileAtomicSync } from '../../../base/files/atomicWrite.ts';
import { t } from '../../../base/texts/translate.ts';
import { countOf, nothingBefore, readTranscriptEnd, type TranscriptEnd } from './transcriptEnd.ts';
import {
  addition,
  type Change,
  countLine,
  headerLine,
  legacyPathOf,
  readLegacyFile,
  readTranscriptFile,
  type StoredTranscript,
  transcriptReading,
} from './transcriptFile.ts';
import type { Utterance } from './utterance.ts';

const TRANSCRIPT_DEAD_LINES_MIN = 64;
/** In utterances. A deletion, which changes the count, is followed by one too. */
const COUNT_EVERY = 100;
/** In bytes. Reading a shorter one takes a few hundredths of a second. */
const LONG_FILE = 4 * 1024 * 1024;
const LONGEST_STEP_MS = 10;
/** More than any turn looks back. */
const NEWEST = 200;
/** The version of a file that isn't there. */
const MISSING = '';

export class OpenTranscript {
  /** All, or the newest. */
  #utterances: Utterance[] = [];
  #before = nothingBefore;
  readonly #path: string;
  readonly #groupSessionId: string;
  readonly #warn: (message: string, error?: unknown) => void;
  #pending: Change[] = [];
  /** The next write must replace the file. */
  #rewrite = false;
  /** Lines of the file that no longer count. */
  #dead = 0;
  /** Lines that only a newer edition understands. */
  #foreign: readonly string[] = [];
  /** Of the file when it was last read or written; nothing when it has to be read again. */
  #version: string | undefined = MISSING;
  /** An older file that still holds the transcript. */
  #legacy: string | undefined;
  #unreadable = false;

  constructor(path: string, groupSessionId: string, warn: (message: string, error?: unknown) => void) {
    this.#path = path;
    this.#groupSessionId = groupSessionId;
    this.#warn = warn;
    this.#load();
  }

  get isUnsaved(): boolean {
    return this.#rewrite || this.#pending.length > 0;
  }

  /** Nothing is new; the transcript only waits for its new form. */
  get onlyMigrates(): boolean {
    return this.#legacy !== undefined && this.#pending.length === 0;
  }

  get isEmpty(): boolean {
    return !this.#unreadable && this.length === 0;
  }

  get length(): number {
    return this.#before.utterances + this.#utterances.length;
  }

  /** What is at hand. */
  get end(): TranscriptEnd {
    return { utterances: this.#utterances, before: this.#before };
  }

  /** The list grows with later ones. */
  whole(): readonly Utterance[] {
    if (this.#before.utterances > 0 && versionOf(this.#path) !== MISSING) this.#loadWhole();
    return this.#utterances;
  }

  /** Gets all utterances to hand without holding up anything else. */
  async readWhole(): Promise<void> {
    while (this.#before.utterances > 0 && !this.#unreadable) {
      const version = versionOf(this.#path);
      if (version === MISSING) return;
      const reading = transcriptReading(this.#path, this.#warn);
      let [step, since] = [reading.next(), performance.now()];
      for (; !step.done; step = reading.next()) {
        if (performance.now() - since < LONGEST_STEP_MS) continue;
        await letOthersRun();
        since = performance.now();
      }
      if (version === versionOf(this.#path)) this.#take(step.value, version);
    }
  }

  /** Another program may have written, or the file may be readable again. */
  refresh(): void {
    const version = versionOf(this.#path);
    const isAsKnown = version === MISSING || (version !== undefined && version === this.#version);
    if (this.#unreadable || !isAsKnown) this.#load();
  }

  change(changes: readonly Change[]): void {
    for (const change of changes) this.#apply(change);
    this.#pending.push(...changes);
  }

  /** Gives why the changes have to wait for another try; nothing once they are in the file. */
  save(): unknown {
    if (!this.isUnsaved) return undefined;
    this.refresh();
    if (this.#unreadable) {
      this.#warn(`文件仍无法读取，暂不写入：${this.#path}`);
      return unreadableError();
    }
    try {
      const hasMostlyDeadLines = this.#dead >= TRANSCRIPT_DEAD_LINES_MIN && this.#dead > this.length;
      const isErasing = this.#pending.some((change) => 'isErased' in change && change.isErased);
      const isReplaced = this.#rewrite || hasMostlyDeadLines || isErasing || versionOf(this.#path) === MISSING;
      const size = isReplaced ? this.#writeWhole() : this.#append();
      this.#pending = [];
      this.#rewrite = false;
      const version = versionOf(this.#path);
      // Another program may have written at the same time.
      this.#version = sizeIn(version) === size ? version : undefined;
      return undefined;
    } catch (error) {
      this.#warn('保存失败:', error);
      return error;
    }
  }

  #load(): void {
    const version = versionOf(this.#path);
    const isLong = sizeIn(version) > LONG_FILE && this.#pending.length === 0;
    const end = isLong ? readTranscriptEnd(this.#path, NEWEST) : undefined;
    if (end) this.#take({ ...nothingStored(), utterances: end.utterances }, version, end.before);
    else this.#loadWhole();
  }

  #loadWhole(): void {
    const version = versionOf(this.#path);
    this.#take(readTranscriptFile(this.#path, this.#warn), version);
  }

  #take(read: StoredTranscript | 'missing' | 'unreadable', version: string | undefined, before = nothingBefore): void {
    const legacy = legacyPathOf(this.#path);
    const stored = read === 'missing' ? readLegacyFile(legacy, this.#warn) : read;
    this.#legacy = read === 'missing' && typeof stored === 'object' ? legacy : undefined;
    this.#unreadable = stored === 'unreadable';
    if (stored === 'unreadable') return;
    const { utterances, dead, damaged, foreign } = stored === 'missing' ? nothingStored() : stored;
    this.#utterances = utterances;
    this.#before = before;
    this.#dead = dead;
    this.#foreign = foreign;
    this.#rewrite = damaged;
    this.#version = version;
    if (this.#pending.length === 0) return;
    // A write that failed half-way may have reached the file in part.
    const known = new Set(utterances.map(({ id }) => id));
    this.#pending = this.#pending.filter((change) => {
      if ('added' in change) return !known.has(change.added.id);
      known.delete(change.deletedId); // the same id may come again
      return true;
    });
    for (const change of this.#pending) this.#apply(change);
  }

  #apply(change: Change): void {
    if ('added' in change) {
      this.#utterances.push(change.added);
      return;
    }
    const kept = this.#utterances.filter(({ id }) => id !== change.deletedId);
    this.#dead += 1 + this.#utterances.length - kept.length;
    this.#utterances = kept;
  }

  /** Gives the size that the file should have now. */
  #append(): number {
    const lines = this.#newLines();
    appendFileSync(this.#path, lines);
    return sizeIn(this.#version) + Buffer.byteLength(lines);
  }

  #newLines(): string {
    const lines = this.#pending.map(({ line }) => line).join('');
    const hasPassedCount = this.length % COUNT_EVERY < this.#pending.length;
    const isCountDue = hasPassedCount || this.#pending.some((change) => 'deletedId' in change);
    return isCountDue ? lines + countLine(countOf(this.#utterances, this.#before)) : lines;
  }

  /** Gives the size that the file should have now. */
  #writeWhole(): number {
    const utterances = this.whole();
    if (this.#unreadable) throw unreadableError();
    const lines = utterances.map((utterance) => addition(utterance).line);
    const foreign = this.#foreign.map((line) => `${line}\n`);
    const content = [headerLine(this.#groupSessionId), ...lines, ...foreign, countLine(countOf(this.#utterances))].join(
      '',
    );
    writeFileAtomicSync(this.#path, content);
    this.#before = nothingBefore;
    this.#dead = 0;
    const legacy = this.#legacy;
    this.#legacy = undefined;
    if (legacy) this.#putAside(legacy);
    return Buffer.byteLength(content);
  }

  #putAside(legacy: string): void {
    try {
      renameSync(legacy, `${legacy}.migrated-${Date.now()}`);
      rmSync(`${legacy}.tmp`, { force: true });
    } catch {
      this.#warn(`旧格式记录已迁移，但改名留档失败：${legacy}`);
    }
  }
}

const unreadableError = () => new CodedError('TRANSCRIPT_UNREADABLE', t('原来的对话记录暂时读不出来'));

const nothingStored = (): StoredTranscript => ({ utterances: [], dead: 0, damaged: false, foreign: [] });

const sizeIn = (version: string | undefined) => Number(version?.split(':')[1] ?? 0);

/** Time and size. Nothing for a file that can't be examined now: it isn't missing, and must not be written over. */
function versionOf(path: string): string | undefined {
  try {
    const { mtimeMs, size } = statSync(path);
    return `${mtimeMs}:${size}`;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT' ? MISSING : undefined;
  }
}
