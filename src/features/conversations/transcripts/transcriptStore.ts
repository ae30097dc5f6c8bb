// The transcripts of the active account, one file for each group session. An utterance or deletion is in its file when
// the call returns, so that a crash costs nothing. What could not be written is kept, tried again and merged with the
// file; a file that can't be read is never written over.

import { appendFileSync, existsSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { sha256Hex } from '../../../base/digest.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { writeFileAtomicSync } from '../../../base/files/atomicWrite.ts';
import type { Log } from '../../../base/log/log.ts';
import type { AccountScope } from '../../../core/accounts/accountScope.ts';
import { cleanUtterance } from './incoming.ts';
import { readLastPage } from './lastPage.ts';
import {
  type PageSources,
  pageSize,
  type TranscriptPage,
  type TranscriptPageRequest,
  transcriptPageOrAll,
} from './pages.ts';
import { readSpilledOutput, spillOutputs } from './toolOutputs.ts';
import {
  addition,
  type Change,
  countLine,
  deletion,
  headerLine,
  readLegacyFile,
  readTranscriptFile,
} from './transcriptFile.ts';
import { makeUtteranceId, type NewUtterance, type ToolCallRecord, type Utterance } from './utterance.ts';

const TRANSCRIPT_FLUSH_DELAY_MS = 150;
const RETRY_DELAY_MS = 5000;
const TRANSCRIPT_DEAD_LINES_MIN = 64;
const TRANSCRIPT_CACHE_MAX = 32;
const TRANSCRIPT_MIGRATE_PER_FLUSH = 16;
/** In utterances. A deletion, which changes the count, is followed by one too. */
const COUNT_EVERY = 100;
const plainId = /^[\w-]{1,128}$/;

export interface TranscriptStoreNeeds {
  readonly scope: Pick<AccountScope, 'accountPath' | 'onAccountKeyChange'>;
  readonly log: Log;
  readonly now?: () => number;
}

/** What is known of one file, with the changes that it still lacks. */
interface Entry {
  readonly path: string;
  readonly groupSessionId: string;
  utterances: Utterance[];
  pending: Change[];
  /** The next write must replace the file. */
  rewrite: boolean;
  dead: number;
  /** Size and time of the file when it was last read or written. */
  version: string;
  /** An older file that still holds the transcript. */
  legacy: string | undefined;
  unreadable: boolean;
}

export class TranscriptStore {
  readonly #scope: TranscriptStoreNeeds['scope'];
  readonly #now: () => number;
  readonly #warn: (message: string, error?: unknown) => void;
  /** By path, the least recently used first. */
  readonly #entries = new Map<string, Entry>();
  readonly #unsubscribe: () => void;
  #timer: NodeJS.Timeout | undefined;

  constructor({ scope, log, now = Date.now }: TranscriptStoreNeeds) {
    this.#scope = scope;
    this.#now = now;
    this.#warn = (message, error) =>
      log.warn('transcriptStore', message, error === undefined ? undefined : { error: messageOf(error) });
    this.#unsubscribe = scope.onAccountKeyChange(() => this.#forgetSaved());
  }

  stop(): void {
    this.#unsubscribe();
    clearTimeout(this.#timer);
    this.flushTranscriptStore();
  }

  /** The utterances in order. The list grows with later ones. */
  getTranscript(groupSessionId: string): readonly Utterance[] {
    return this.#open(groupSessionId).utterances;
  }

  getRunTranscript(groupSessionId: string, runIds: string | readonly string[]): readonly Utterance[] {
    const wanted = new Set([runIds].flat());
    return this.getTranscript(groupSessionId).filter(({ runId }) => runId && wanted.has(runId));
  }

  /** What a window asks for. */
  getPage(
    groupSessionId: string,
    request: TranscriptPageRequest = {},
    sources: Omit<PageSources, 'spilledOutput'> = {},
  ): readonly Utterance[] | TranscriptPage {
    const path = this.transcriptFilePath(groupSessionId);
    const asksForLastPage = Object.entries(request).every(([field, value]) => field === 'limit' || value === undefined);
    if (asksForLastPage && request.limit !== undefined && !this.#entries.has(path)) {
      const page = readLastPage(path, pageSize(request.limit));
      if (page) return sources.map ? { ...page, utterances: page.utterances.map(sources.map) } : page;
    }
    const spilledOutput = (name: string) => readSpilledOutput(spillDirOf(path), name);
    return transcriptPageOrAll(this.getTranscript(groupSessionId), request, { ...sources, spilledOutput });
  }

  appendUtterance(groupSessionId: string, written: NewUtterance): { utterance: Utterance; index: number } {
    const entry = this.#open(groupSessionId);
    const index = entry.utterances.length;
    const cleaned = cleanUtterance(written);
    const id = cleaned.id || makeUtteranceId(index);
    const utterance: Utterance = {
      ...cleaned,
      id,
      timestamp: cleaned.timestamp ?? this.#now(),
      ...(cleaned.toolCalls && { toolCalls: this.spillToolOutputs(groupSessionId, id, cleaned.toolCalls) }),
    };
    this.#change(entry, [addition(utterance)]);
    return { utterance, index };
  }

  deleteUtterance(groupSessionId: string, id: string): boolean {
    return this.deleteUtterances(groupSessionId, [id]) > 0;
  }

  /** The number removed. */
  deleteUtterances(groupSessionId: string, ids: readonly string[]): number {
    const entry = this.#open(groupSessionId);
    const doomed = new Set(ids);
    const found = new Set(entry.utterances.filter(({ id }) => doomed.has(id)).map(({ id }) => id));
    if (found.size === 0) return 0;
    const before = entry.utterances.length;
    this.#change(entry, [...found].map(deletion));
    return before - entry.utterances.length;
  }

  /** Fills an empty transcript. False when it is not empty or could not be written. */
  seedTranscript(groupSessionId: string, utterances: readonly Utterance[]): boolean {
    const entry = this.#open(groupSessionId);
    if (entry.unreadable || entry.utterances.length > 0 || !Array.isArray(utterances)) return false;
    return this.#change(entry, utterances.map(addition));
  }

  /** Removes every file of the transcript. False when one is left; `onFailed` gets its path. */
  deleteTranscript(groupSessionId: string, onFailed: (path: string) => void = () => {}): boolean {
    const path = this.transcriptFilePath(groupSessionId);
    const legacy = legacyPathOf(path);
    this.#entries.delete(path);
    const belongs = (name: string) =>
      name === basename(legacy) || name.startsWith(`${basename(legacy)}.`) || name.startsWith(basename(path));
    const paths = [
      spillDirOf(path),
      ...namesIn(dirname(path))
        .filter(belongs)
        .map((name) => join(dirname(path), name)),
    ];
    const left = paths.filter((each) => !this.#remove(each));
    for (const each of left) onFailed(each);
    return left.length === 0;
  }

  /** The calls with previews in place of long outputs; whole texts go into files of their own. */
  spillToolOutputs(
    groupSessionId: string,
    utteranceId: string,
    calls: readonly ToolCallRecord[],
  ): readonly ToolCallRecord[] {
    const folder = spillDirOf(this.transcriptFilePath(groupSessionId));
    return spillOutputs(folder, utteranceId, calls, (error) => this.#warn('工具输出另存失败，整段留在记录里', error));
  }

  /** For whoever reads the files themselves, and at quit. */
  flushTranscriptStore(): void {
    for (const entry of this.#entries.values()) this.#save(entry);
  }

  transcriptFilePath(groupSessionId: string): string {
    const name = plainId.test(groupSessionId) ? groupSessionId : `~${sha256Hex(groupSessionId).slice(0, 32)}`;
    return this.#scope.accountPath('transcripts', `${name}.jsonl`);
  }

  /** The entry as its file stands now. */
  #open(groupSessionId: string): Entry {
    const path = this.transcriptFilePath(groupSessionId);
    const known = this.#entries.get(path);
    const entry = known ?? newEntry(path, groupSessionId);
    if (known) this.#refresh(entry);
    else this.#load(entry);
    this.#entries.delete(path);
    this.#entries.set(path, entry);
    if (this.#entries.size > TRANSCRIPT_CACHE_MAX) this.#makeRoom(entry);
    return entry;
  }

  /** Another program may have written, or a file may be readable again. */
  #refresh(entry: Entry): void {
    const version = versionOf(entry.path);
    if (entry.unreadable || (version !== '' && version !== entry.version)) this.#load(entry);
  }

  #load(entry: Entry): void {
    const warn = (message: string) => this.#warn(message);
    const version = versionOf(entry.path);
    const legacy = legacyPathOf(entry.path);
    let stored = readTranscriptFile(entry.path, warn);
    entry.legacy = undefined;
    if (stored === 'missing') {
      stored = readLegacyFile(legacy, warn);
      if (typeof stored === 'object') entry.legacy = legacy;
    }
    entry.unreadable = stored === 'unreadable';
    if (stored === 'unreadable') return;
    const { utterances, dead, damaged } = stored === 'missing' ? nothingStored() : stored;
    Object.assign(entry, { utterances, dead, version, rewrite: damaged });
    const known = new Set(entry.pending.length > 0 ? utterances.map(({ id }) => id) : []);
    entry.pending = entry.pending.filter((change) => !('added' in change && known.has(change.added.id)));
    for (const change of entry.pending) apply(entry, change);
    if (isUnsaved(entry)) this.#saveLater();
  }

  /** True once the changes are in the file. */
  #change(entry: Entry, changes: readonly Change[]): boolean {
    for (const change of changes) {
      apply(entry, change);
      entry.pending.push(change);
    }
    return this.#save(entry);
  }

  #save(entry: Entry): boolean {
    if (!isUnsaved(entry)) return true;
    this.#refresh(entry);
    if (entry.unreadable) {
      this.#warn(`文件仍无法读取，暂不写入：${entry.path}`);
      this.#saveLater(RETRY_DELAY_MS);
      return false;
    }
    try {
      const hasMostlyDeadLines = entry.dead >= TRANSCRIPT_DEAD_LINES_MIN && entry.dead > entry.utterances.length;
      if (entry.rewrite || hasMostlyDeadLines || !existsSync(entry.path)) this.#rewrite(entry);
      else appendFileSync(entry.path, newLines(entry));
      entry.pending = [];
      entry.rewrite = false;
      entry.version = versionOf(entry.path);
      return true;
    } catch (error) {
      this.#warn('保存失败:', error);
      this.#saveLater(RETRY_DELAY_MS);
      return false;
    }
  }

  #rewrite(entry: Entry): void {
    const lines = entry.utterances.map((utterance) => addition(utterance).line);
    const content = [headerLine(entry.groupSessionId), ...lines, countLine(entry.utterances)].join('');
    writeFileAtomicSync(entry.path, content);
    entry.dead = 0;
    const { legacy } = entry;
    entry.legacy = undefined;
    if (!legacy) return;
    try {
      renameSync(legacy, `${legacy}.migrated-${this.#now()}`);
      rmSync(`${legacy}.tmp`, { force: true });
    } catch {
      this.#warn(`旧格式记录已迁移，但改名留档失败：${legacy}`);
    }
  }

  #saveLater(delay = TRANSCRIPT_FLUSH_DELAY_MS): void {
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined;
      this.#saveSome();
    }, delay).unref();
  }

  /** Moving many old transcripts to the new form at once would hold up everything else. */
  #saveSome(): void {
    let migrations = 0;
    for (const entry of this.#entries.values()) {
      const isMigration = entry.legacy !== undefined && entry.pending.length === 0;
      if (isMigration) migrations += 1;
      if (isMigration && migrations > TRANSCRIPT_MIGRATE_PER_FLUSH) this.#saveLater();
      else this.#save(entry);
    }
  }

  #makeRoom(newest: Entry): void {
    for (const entry of this.#entries.values()) {
      if (this.#entries.size <= TRANSCRIPT_CACHE_MAX) return;
      if (entry !== newest && this.#save(entry)) this.#entries.delete(entry.path);
    }
  }

  #forgetSaved(): void {
    for (const entry of this.#entries.values()) if (this.#save(entry)) this.#entries.delete(entry.path);
  }

  #remove(path: string): boolean {
    try {
      rmSync(path, { recursive: true, force: true });
      return true;
    } catch (error) {
      this.#warn(`删除失败：${path}`, error);
      return false;
    }
  }
}

const legacyPathOf = (path: string) => path.replace(/l$/, '');
const spillDirOf = (path: string) => path.replace(/\.jsonl$/, '.outputs');
const isUnsaved = ({ pending, rewrite }: Entry) => rewrite || pending.length > 0;
const nothingStored = () => ({ utterances: [] as Utterance[], dead: 0, damaged: false });

const newEntry = (path: string, groupSessionId: string): Entry => ({
  path,
  groupSessionId,
  utterances: [],
  pending: [],
  rewrite: false,
  dead: 0,
  version: '',
  legacy: undefined,
  unreadable: false,
});

function newLines({ utterances, pending }: Entry): string {
  const lines = pending.map(({ line }) => line).join('');
  const isCountDue =
    utterances.length % COUNT_EVERY < pending.length || pending.some((change) => 'deletedId' in change);
  return isCountDue ? lines + countLine(utterances) : lines;
}

function apply(entry: Entry, change: Change): void {
  if ('added' in change) {
    entry.utterances.push(change.added);
    return;
  }
  const kept = entry.utterances.filter(({ id }) => id !== change.deletedId);
  entry.dead += 1 + entry.utterances.length - kept.length;
  entry.utterances = kept;
}

function versionOf(path: string): string {
  try {
    const { mtimeMs, size } = statSync(path);
    return `${mtimeMs}:${size}`;
  } catch {
    return ''; // missing, or it can't be examined now
  }
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return []; // nothing was ever written
  }
}
