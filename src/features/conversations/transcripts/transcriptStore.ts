// The transcripts of the active account, one file for each conversation. An utterance or deletion is in its file when
// the call returns, so that a crash costs nothing. What could not be written is kept, tried again and merged with the
// file; a file that can't be read is never written over. People learn when their words are not on disk yet.

import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { sha256Hex } from '../../../base/digest.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import type { Log } from '../../../base/log/log.ts';
import { t } from '../../../base/texts/translate.ts';
import { broadcast } from '../../../bridge/pushes.ts';
import type { AccountScope } from '../../../core/accounts/accountScope.ts';
import { cleanUtterance } from './incoming.ts';
import { inSetLanguage } from './noteLanguage.ts';
import { OpenTranscript } from './openTranscript.ts';
import {
  isAnsweredBy,
  type PageSources,
  pageSize,
  type TranscriptPage,
  type TranscriptPageRequest,
  transcriptPageOrAll,
} from './pages.ts';
import type { StoredWords } from './storedWords.ts';
import { copySpilledOutputs, readSpilledOutput, removeSpilledOutputs, spillOutputs } from './toolOutputs.ts';
import { readTranscriptEnd, type TranscriptEnd } from './transcriptEnd.ts';
import { addition, type Change, deletion, legacyPathOf } from './transcriptFile.ts';
import { makeUtteranceId, type NewUtterance, type ToolCallRecord, type Utterance } from './utterance.ts';

const TRANSCRIPT_FLUSH_DELAY_MS = 150;
const RETRY_DELAY_MS = 5000;
const TRANSCRIPT_CACHE_MAX = 32;
const TRANSCRIPT_MIGRATE_PER_FLUSH = 16;
/** In its present form or the older one. */
const chatTranscript = /^(conv-[\w-]+)\.jsonl?$/;
const plainId = /^[\w-]{1,128}$/;

export interface TranscriptStoreNeeds {
  readonly scope: Pick<AccountScope, 'accountPath' | 'onAccountKeyChange'>;
  readonly log: Log;
  readonly now?: () => number;
}

export class TranscriptStore {
  readonly #scope: TranscriptStoreNeeds['scope'];
  readonly #now: () => number;
  readonly #warn: (message: string, error?: unknown) => void;
  /** By path, the least recently used first. */
  readonly #open = new Map<string, OpenTranscript>();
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
    return this.#transcript(groupSessionId).whole();
  }

  /** The newest utterances in order, some hundred or all: enough for whatever concerns the last turns, and at hand. */
  getNewest(groupSessionId: string): readonly Utterance[] {
    return this.#transcript(groupSessionId).end.utterances;
  }

  /** The chats of which anything was ever said. */
  chatIds(): readonly string[] {
    const names = namesIn(dirname(this.transcriptFilePath('any')));
    return [...new Set(names.flatMap((name) => chatTranscript.exec(name)?.[1] ?? []))];
  }

  /**
   * Whether the words may stand in the transcript. Looks without reading it, many times as fast; a yes can be wrong, a no
   * is right.
   */
  mayHold(groupSessionId: string, words: StoredWords): boolean {
    const path = this.transcriptFilePath(groupSessionId);
    return this.#open.get(path)?.isUnsaved || words.mayStandIn(path);
  }

  /** Makes `getTranscript` quick. A long transcript is read in steps, so that nothing else has to wait. */
  async readTranscript(groupSessionId: string): Promise<void> {
    await this.#transcript(groupSessionId).readWhole();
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
    const spilledOutput = (name: string) => readSpilledOutput(spillDirOf(path), name);
    const end = this.#endFor(groupSessionId, request) ?? {
      utterances: this.getTranscript(groupSessionId),
      before: undefined,
    };
    return transcriptPageOrAll(end.utterances, request, { map: inSetLanguage, ...sources, spilledOutput }, end.before);
  }

  /** As `getPage`, but when a long transcript has to be read for it, nothing else has to wait. */
  async readPage(...asked: Parameters<TranscriptStore['getPage']>): Promise<readonly Utterance[] | TranscriptPage> {
    const [groupSessionId, request = {}] = asked;
    const isAtHand = asksForLastPage(request) || isAnsweredBy(this.#transcript(groupSessionId).end, request);
    if (!isAtHand) await this.readTranscript(groupSessionId);
    return this.getPage(...asked);
  }

  /** The end of the transcript, if the request asks for nothing else. */
  #endFor(groupSessionId: string, request: TranscriptPageRequest): TranscriptEnd | undefined {
    const path = this.transcriptFilePath(groupSessionId);
    const isUnread = asksForLastPage(request) && !this.#open.has(path);
    const end = (isUnread && readTranscriptEnd(path, pageSize(request.limit))) || this.#transcript(groupSessionId).end;
    return isAnsweredBy(end, request) ? end : undefined;
  }

  appendUtterance(groupSessionId: string, written: NewUtterance): { utterance: Utterance; index: number } {
    const transcript = this.#transcript(groupSessionId);
    const index = transcript.length;
    const cleaned = cleanUtterance(written);
    const id = cleaned.id || makeUtteranceId(index);
    const utterance: Utterance = {
      ...cleaned,
      id,
      timestamp: cleaned.timestamp ?? this.#now(),
      ...(cleaned.toolCalls && { toolCalls: this.spillToolOutputs(groupSessionId, id, cleaned.toolCalls) }),
    };
    this.#change(groupSessionId, transcript, [addition(utterance)]);
    return { utterance, index };
  }

  /** For lines that others take the place of. Gives the number removed. */
  deleteUtterances(groupSessionId: string, ids: readonly string[]): number {
    const transcript = this.#transcript(groupSessionId);
    const doomed = new Set(ids);
    const foundIn = (utterances: readonly Utterance[]) =>
      new Set(utterances.filter(({ id }) => doomed.has(id)).map(({ id }) => id));
    const newest = foundIn(transcript.end.utterances);
    const found = newest.size < doomed.size ? foundIn(transcript.whole()) : newest;
    if (found.size === 0) return 0;
    this.#change(
      groupSessionId,
      transcript,
      [...found].map((id) => deletion(id)),
    );
    return found.size;
  }

  /** For what the user takes back: all of it goes at once, and the disk keeps nothing. False when none of it is there. */
  eraseUtterances(groupSessionId: string, ids: readonly string[]): boolean {
    const transcript = this.#transcript(groupSessionId);
    const doomed = new Set(ids);
    const erased = transcript.whole().filter(({ id }) => doomed.has(id));
    if (erased.length === 0) return false;
    this.#change(
      groupSessionId,
      transcript,
      erased.map(({ id }) => deletion(id, true)),
    );
    const path = this.transcriptFilePath(groupSessionId);
    const others = transcript.whole().flatMap(({ toolCalls = [] }) => toolCalls);
    try {
      const calls = erased.flatMap(({ toolCalls = [] }) => toolCalls);
      removeSpilledOutputs(spillDirOf(path), calls, others);
    } catch (error) {
      this.#warn('已删除消息的工具输出没有删掉', error);
    }
    const copies = filesOf(path).filter((file) => isCopy.test(file));
    for (const copy of copies) if (tellsOf(copy, erased)) this.#remove(copy);
    return true;
  }

  /** Fills an empty transcript. False when it is not empty or could not be written. */
  seedTranscript(groupSessionId: string, utterances: readonly Utterance[]): boolean {
    const transcript = this.#transcript(groupSessionId);
    if (!transcript.isEmpty || !Array.isArray(utterances)) return false;
    return this.#change(groupSessionId, transcript, utterances.map(addition));
  }

  /** Begins another transcript with these lines of one, and with the whole outputs that they name. As `seedTranscript`. */
  copyTranscript(groupSessionId: string, newId: string, utterances: readonly Utterance[]): boolean {
    const [from, to] = [groupSessionId, newId].map((id) => spillDirOf(this.transcriptFilePath(id))) as [string, string];
    try {
      copySpilledOutputs(
        from,
        to,
        utterances.flatMap(({ toolCalls = [] }) => toolCalls),
      );
    } catch (error) {
      this.#warn('工具输出没能复制，新对话里只有摘要', error);
    }
    return this.seedTranscript(newId, utterances);
  }

  /** Removes every file of the transcript. False when one is left; `onFailed` gets its path. */
  deleteTranscript(groupSessionId: string, onFailed: (path: string) => void = () => {}): boolean {
    const path = this.transcriptFilePath(groupSessionId);
    this.#open.delete(path);
    const left = [spillDirOf(path), ...filesOf(path)].filter((each) => !this.#remove(each));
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

  /** For whoever reads the files themselves, and at quit. False when one could not be written. */
  flushTranscriptStore(): boolean {
    const failures = [...this.#open.values()].map((transcript) => this.#save(transcript));
    return failures.every((failure) => !failure);
  }

  transcriptFilePath(groupSessionId: string): string {
    const name = plainId.test(groupSessionId) ? groupSessionId : `~${sha256Hex(groupSessionId).slice(0, 32)}`;
    return this.#scope.accountPath('transcripts', `${name}.jsonl`);
  }

  /** As its file stands now. */
  #transcript(groupSessionId: string): OpenTranscript {
    const path = this.transcriptFilePath(groupSessionId);
    const known = this.#open.get(path);
    known?.refresh();
    const transcript = known ?? new OpenTranscript(path, groupSessionId, this.#warn);
    if (transcript.isUnsaved) this.#saveLater();
    this.#open.delete(path);
    this.#open.set(path, transcript);
    if (this.#open.size > TRANSCRIPT_CACHE_MAX) this.#makeRoom(transcript);
    return transcript;
  }

  /** True once the changes are in the file. */
  #change(groupSessionId: string, transcript: OpenTranscript, changes: readonly Change[]): boolean {
    transcript.change(changes);
    const failure = this.#save(transcript);
    if (failure) warnOfUnsaved(groupSessionId, failure);
    return !failure;
  }

  /** Gives why it failed. */
  #save(transcript: OpenTranscript): unknown {
    const failure = transcript.save();
    if (failure) this.#saveLater(RETRY_DELAY_MS);
    return failure;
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
    for (const transcript of this.#open.values()) {
      if (transcript.onlyMigrates) migrations += 1;
      if (transcript.onlyMigrates && migrations > TRANSCRIPT_MIGRATE_PER_FLUSH) this.#saveLater();
      else this.#save(transcript);
    }
  }

  #makeRoom(newest: OpenTranscript): void {
    for (const [path, transcript] of this.#open) {
      if (this.#open.size <= TRANSCRIPT_CACHE_MAX) return;
      if (transcript !== newest && !this.#save(transcript)) this.#open.delete(path);
    }
  }

  #forgetSaved(): void {
    for (const [path, transcript] of this.#open) if (!this.#save(transcript)) this.#open.delete(path);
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

function warnOfUnsaved(conversationId: string, failure: unknown): void {
  broadcast('CONVERSATION_WARNING', {
    conversationId,
    speakerName: t('系统'),
    code: 'TRANSCRIPT_UNSAVED',
    message: t('对话还没有存到磁盘，现在退出会丢失最新内容：{reason}', { reason: userFacingError(failure) }),
  });
}

const asksForLastPage = ({ limit, ...others }: TranscriptPageRequest): boolean =>
  limit !== undefined && Object.values(others).every((value) => value === undefined);

const spillDirOf = (path: string) => path.replace(/\.jsonl$/, '.outputs');

/** The transcript and what lies beside it under its name. */
function filesOf(path: string): readonly string[] {
  const [name, legacy] = [basename(path), basename(legacyPathOf(path))];
  const belongs = (each: string) => each === legacy || each.startsWith(`${legacy}.`) || each.startsWith(name);
  return namesIn(dirname(path))
    .filter(belongs)
    .map((each) => join(dirname(path), each));
}

/** Of a damaged transcript, or one in the older form. */
const isCopy = /\.(?:corrupt|migrated)-[^/\\]*$/;

function tellsOf(copy: string, utterances: readonly Utterance[]): boolean {
  try {
    const text = readFileSync(copy, 'utf8');
    return utterances.some(
      ({ id, content }) => text.includes(id) || (content !== '' && text.includes(JSON.stringify(content).slice(1, -1))),
    );
  } catch {
    return true; // rather none than one that nobody can judge
  }
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return []; // nothing was ever written
  }
}
