// One transcript in memory, as its file stands, with the changes that the file still lacks. Another program's changes are
// taken over; a file that can't be read is never written over.

import { appendFileSync, existsSync, renameSync, rmSync, statSync } from 'node:fs';
import { CodedError } from '../../../base/codedError.ts';
import { writeFileAtomicSync } from '../../../base/files/atomicWrite.ts';
import { t } from '../../../base/texts/translate.ts';
import {
  addition,
  type Change,
  countLine,
  headerLine,
  legacyPathOf,
  readLegacyFile,
  readTranscriptFile,
  type StoredTranscript,
} from './transcriptFile.ts';
import type { Utterance } from './utterance.ts';

const TRANSCRIPT_DEAD_LINES_MIN = 64;
/** In utterances. A deletion, which changes the count, is followed by one too. */
const COUNT_EVERY = 100;

export class OpenTranscript {
  utterances: Utterance[] = [];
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
  /** Size and time of the file when it was last read or written. */
  #version = '';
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
    return !this.#unreadable && this.utterances.length === 0;
  }

  /** Another program may have written, or the file may be readable again. */
  refresh(): void {
    const version = versionOf(this.#path);
    if (this.#unreadable || (version !== '' && version !== this.#version)) this.#load();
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
      return new CodedError('TRANSCRIPT_UNREADABLE', t('原来的对话记录暂时读不出来'));
    }
    try {
      const hasMostlyDeadLines = this.#dead >= TRANSCRIPT_DEAD_LINES_MIN && this.#dead > this.utterances.length;
      if (this.#rewrite || hasMostlyDeadLines || !existsSync(this.#path)) this.#writeWhole();
      else appendFileSync(this.#path, this.#newLines());
      this.#pending = [];
      this.#rewrite = false;
      this.#version = versionOf(this.#path);
      return undefined;
    } catch (error) {
      this.#warn('保存失败:', error);
      return error;
    }
  }

  #load(): void {
    const version = versionOf(this.#path);
    const legacy = legacyPathOf(this.#path);
    let stored = readTranscriptFile(this.#path, this.#warn);
    this.#legacy = undefined;
    if (stored === 'missing') {
      stored = readLegacyFile(legacy, this.#warn);
      if (typeof stored === 'object') this.#legacy = legacy;
    }
    this.#unreadable = stored === 'unreadable';
    if (stored === 'unreadable') return;
    const { utterances, dead, damaged, foreign } = stored === 'missing' ? nothingStored() : stored;
    this.utterances = utterances;
    this.#dead = dead;
    this.#foreign = foreign;
    this.#rewrite = damaged;
    this.#version = version;
    if (this.#pending.length === 0) return;
    // A write that failed half-way may have reached the file in part.
    const known = new Set(utterances.map(({ id }) => id));
    this.#pending = this.#pending.filter((change) => !('added' in change && known.has(change.added.id)));
    for (const change of this.#pending) this.#apply(change);
  }

  #apply(change: Change): void {
    if ('added' in change) {
      this.utterances.push(change.added);
      return;
    }
    const kept = this.utterances.filter(({ id }) => id !== change.deletedId);
    this.#dead += 1 + this.utterances.length - kept.length;
    this.utterances = kept;
  }

  #newLines(): string {
    const lines = this.#pending.map(({ line }) => line).join('');
    const hasPassedCount = this.utterances.length % COUNT_EVERY < this.#pending.length;
    const isCountDue = hasPassedCount || this.#pending.some((change) => 'deletedId' in change);
    return isCountDue ? lines + countLine(this.utterances) : lines;
  }

  #writeWhole(): void {
    const lines = this.utterances.map((utterance) => addition(utterance).line);
    const foreign = this.#foreign.map((line) => `${line}\n`);
    const content = [headerLine(this.#groupSessionId), ...lines, ...foreign, countLine(this.utterances)].join('');
    writeFileAtomicSync(this.#path, content);
    this.#dead = 0;
    const legacy = this.#legacy;
    this.#legacy = undefined;
    if (!legacy) return;
    try {
      renameSync(legacy, `${legacy}.migrated-${Date.now()}`);
      rmSync(`${legacy}.tmp`, { force: true });
    } catch {
      this.#warn(`旧格式记录已迁移，但改名留档失败：${legacy}`);
    }
  }
}

const nothingStored = (): StoredTranscript => ({ utterances: [], dead: 0, damaged: false, foreign: [] });

function versionOf(path: string): string {
  try {
    const { mtimeMs, size } = statSync(path);
    return `${mtimeMs}:${size}`;
  } catch {
    return ''; // missing, or it can't be examined now
  }
}
