// Translates what employees and the system wrote in a conversation into the language of the window. Each text is asked for
// once: what there is already, here or in another conversation, is taken from there, and a text that no model could
// translate isn't paid for again unless somebody asks for it by hand.

import { existsSync, globSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { discardPendingWrite, flushCoalescedWritesSync } from '../../../base/files/coalescedWrite.ts';
import type { Log } from '../../../base/log/log.ts';
import type { TranslationItem, TranslationResult, TranslationState } from '../../../bridge/requests/translations.ts';
import type { AccountScope } from '../../accounts/accountScope.ts';
import { planTranslateUnits } from './chunks.ts';
import { langOfLocale, needsTranslation, type TranslationLanguage } from './language.ts';
import {
  type ConversationTranslationStore,
  contentKey,
  conversationFileName,
  createConversationTranslationStore,
  entryKey,
} from './memory.ts';
import { createSharedTranslationIndex, SHARED_INDEX_FILE, type SharedTranslationIndex } from './sharedIndex.ts';
import { type TranslationPrompt, translateBatch, translateText } from './translate.ts';
import type { FindSecrets } from './verbatim.ts';

export type TranslationCall = (prompt: TranslationPrompt, signal: AbortSignal) => Promise<string>;

export interface ContentTranslateOptions {
  /** The active account's folder for translations. */
  readonly dir: () => string;
  readonly secretSpans: FindSecrets;
  /** How many questions may be under way. */
  readonly concurrency: number;
  readonly log: Log;
  /** Asked before each run, so that it follows the settings. */
  readonly llm: () => TranslationCall;
}

const MAX_OPEN_HANDLES = 50;
/** Deleting reaches what they hold open. */
const services = new Set<ContentTranslateService>();

export class ContentTranslateService {
  readonly #options: ContentTranslateOptions;
  readonly #stores = new Map<string, ConversationTranslationStore>();
  /** Who still writes to a store, each with an entry of its own: it stays open for them. */
  readonly #uses = new Set<{ readonly store: ConversationTranslationStore }>();
  /** Texts that are being translated, by conversation and content. */
  readonly #asked = new Map<string, Promise<string | undefined>>();
  #index: SharedTranslationIndex | undefined;
  #underWay = 0;
  readonly #waiting: (() => void)[] = [];

  constructor(options: ContentTranslateOptions) {
    this.#options = options;
    services.add(this);
  }

  /** What is known already. Never asks a model. */
  state(conversationId: string, locale: string, items: readonly TranslationItem[]): TranslationState {
    const lang = langOfLocale(locale);
    if (!lang || !conversationId) return { lang, cached: {}, foreign: [] };
    const store = this.store(conversationId);
    using _use = this.#use(store);
    const cached = new Map<string, string>();
    for (const item of items) {
      const translation = this.#find(store, conversationId, lang, item);
      if (translation) cached.set(item.id, translation);
    }
    this.sharedIndex().flush();
    const foreign = items.filter(({ id, text }) => !cached.has(id) && needsTranslation(text, lang)).map(({ id }) => id);
    return { lang, consent: store.consent(lang), cached: Object.fromEntries(cached), foreign };
  }

  /** What this conversation has, or, where the user wants everything translated, another one. */
  #find(
    store: ConversationTranslationStore,
    conversationId: string,
    lang: TranslationLanguage,
    item: TranslationItem,
  ): string | undefined {
    const known = store.get(entryKey(item.id, lang, item.text));
    const mayShare = store.consent(lang) === 'follow' && !item.user && item.text.trim() !== '';
    if (known || !mayShare) return known;
    const shared = this.lookupShared(contentKey(lang, item.text));
    if (shared) this.keep(store, conversationId, lang, item, shared);
    return shared;
  }

  /** False where there is nothing to decide. */
  setConsent(conversationId: string, locale: string, consent: unknown): boolean {
    const lang = langOfLocale(locale);
    if (!lang || !conversationId) return false;
    this.store(conversationId).setConsent(lang, consent === 'follow' || consent === 'keep' ? consent : undefined);
    return true;
  }

  /** Without `manual` only in conversations that the user wants translated. */
  async translate(
    conversationId: string,
    locale: string,
    items: readonly TranslationItem[],
    manual: boolean,
  ): Promise<TranslationResult> {
    const lang = langOfLocale(locale);
    const refused = (reason: TranslationResult['reason']) => ({ ...resultOf(items, new Map()), ok: false, reason });
    if (!lang || !conversationId) return refused('language');
    const store = this.store(conversationId);
    if (!manual && store.consent(lang) !== 'follow') return refused('consent');
    using _use = this.#use(store);
    const known = new Map<string, string>();
    const wanted = items.filter((item) => {
      const { id, text } = item;
      const translation = this.#find(store, conversationId, lang, item);
      if (translation) known.set(id, translation);
      const isHopeless = !manual && store.isRefused(contentKey(lang, text));
      return !translation && !isHopeless && needsTranslation(text, lang);
    });
    const run = { conversationId, lang, store, call: this.#options.llm(), modelFailed: false };
    await Promise.all(this.#askFor(wanted, run).map(async ([id, answer]) => known.set(id, (await answer) ?? '')));
    const result = resultOf(items, known);
    const isFailure = run.modelFailed && Object.keys(result.translations).length === 0;
    return isFailure ? { ...result, ok: false, reason: 'model' } : result;
  }

  /** A promise for each item; items with the same text share it. */
  #askFor(items: readonly TranslationItem[], run: Run): readonly (readonly [string, Promise<string | undefined>])[] {
    const keyOf = ({ text }: TranslationItem) => `${run.conversationId} ${contentKey(run.lang, text)}`;
    const fresh = new Map(items.filter((item) => !this.#asked.has(keyOf(item))).map((item) => [keyOf(item), item]));
    for (const unit of planTranslateUnits([...fresh.values()])) {
      const answers = this.#inTurn(() => this.#askUnit(unit, run));
      for (const [place, item] of unit.entries()) {
        const answer = answers.then((all) => all[place]);
        this.#asked.set(keyOf(item), answer);
        const forget = () => this.#asked.delete(keyOf(item));
        answer.then(forget, forget);
      }
    }
    return items.map((item) => {
      const answer = this.#asked.get(keyOf(item)) ?? Promise.resolve(undefined);
      const kept = answer.then((translation) => {
        if (translation) this.keep(run.store, run.conversationId, run.lang, item, translation);
        return translation;
      });
      return [item.id, kept];
    });
  }

  async #askUnit(unit: readonly TranslationItem[], run: Run): Promise<readonly (string | undefined)[]> {
    const { lang, store, call } = run;
    const { log, secretSpans } = this.#options;
    const refusedTexts: string[] = [];
    const options = {
      secretSpans,
      onRefused: (text: string) => refusedTexts.push(contentKey(lang, text)),
      onModelError: (error: unknown) => {
        run.modelFailed = true;
        if (store.alive) log.warn('content-translate', '翻译时模型没有回答', { error: messageOf(error).slice(0, 200) });
      },
    };
    const llm = async (prompt: TranslationPrompt) => {
      store.dropped.throwIfAborted();
      return call(prompt, store.dropped);
    };
    const [only] = unit;
    const texts = unit.map(({ text }) => text);
    const answers =
      only && unit.length === 1
        ? [await translateText(only.text, lang, llm, options)]
        : await translateBatch(texts, lang, llm, options);
    store.refuse(refusedTexts);
    return store.alive ? answers : [];
  }

  /** As soon as there is room for one more question. */
  async #inTurn<Answer>(ask: () => Promise<Answer>): Promise<Answer> {
    while (this.#underWay >= this.#options.concurrency) {
      await new Promise<void>((resolve) => void this.#waiting.push(resolve));
    }
    this.#underWay++;
    try {
      return await ask();
    } finally {
      this.#underWay--;
      this.#waiting.shift()?.();
    }
  }

  fileOf(conversationId: string): string {
    return join(this.#options.dir(), conversationFileName(conversationId));
  }

  store(conversationId: string): ConversationTranslationStore {
    return this.#open(this.fileOf(conversationId));
  }

  #open(file: string): ConversationTranslationStore {
    const open = this.#stores.get(file);
    if (open) return open;
    const used = new Set(Array.from(this.#uses, ({ store }) => store));
    const [earliest] = [...this.#stores].find(([, store]) => !used.has(store)) ?? [];
    if (earliest && this.#stores.size >= MAX_OPEN_HANDLES) this.#stores.delete(earliest);
    const store = createConversationTranslationStore(file);
    this.#stores.set(file, store);
    return store;
  }

  #use(store: ConversationTranslationStore): Disposable {
    const use = { store };
    this.#uses.add(use);
    return { [Symbol.dispose]: () => void this.#uses.delete(use) };
  }

  sharedIndex(): SharedTranslationIndex {
    this.#index ??= createSharedTranslationIndex(this.#options.dir());
    return this.#index;
  }

  /** Writes nothing into the asking conversation: what was deleted with another one isn't brought back. */
  lookupShared(key: string): string | undefined {
    const index = this.sharedIndex();
    for (const name of index.files(key)) {
      const file = join(index.dir, name);
      // It stays open: a long chat may share hundreds of texts with this one.
      const store = this.#stores.has(file) || existsSync(file) ? this.#open(file) : undefined;
      const translation = store?.findByContent(key);
      if (translation) return translation;
      index.remove(key, name);
    }
    return undefined;
  }

  keep(
    store: ConversationTranslationStore,
    conversationId: string,
    lang: TranslationLanguage,
    { id, text, owner }: TranslationItem,
    translation: string,
  ): void {
    if (!store.alive) return;
    store.set(new Map([[entryKey(id, lang, text), translation]]), owner);
    this.sharedIndex().add(contentKey(lang, text), conversationFileName(conversationId));
    this.sharedIndex().flush();
  }

  /** The file is about to be deleted. Whether the index knows of it now. */
  forget(file: string): boolean {
    this.#stores.get(file)?.drop();
    this.#stores.delete(file);
    const index = this.sharedIndex();
    if (index.dir !== dirname(file)) return false;
    index.removeFile(basename(file));
    index.flush();
    return true;
  }

  /** False when the file isn't open. */
  dropOwner(file: string, owner: string): boolean {
    const store = this.#stores.get(file);
    store?.dropOwner(owner);
    return store !== undefined;
  }

  /** Another account has come: nothing more is asked or written for the one before. */
  reset(): void {
    flushCoalescedWritesSync();
    for (const store of this.#stores.values()) store.drop();
    this.#stores.clear();
    this.#asked.clear();
    this.#index = undefined;
  }
}

interface Run {
  readonly conversationId: string;
  readonly lang: TranslationLanguage;
  readonly store: ConversationTranslationStore;
  readonly call: TranslationCall;
  modelFailed: boolean;
}

function resultOf(items: readonly TranslationItem[], known: ReadonlyMap<string, string>): TranslationResult {
  const translations = Object.fromEntries([...known].filter(([, translation]) => translation !== ''));
  return {
    ok: true,
    translations,
    failed: items.filter(({ id }) => !Object.hasOwn(translations, id)).map(({ id }) => id),
  };
}

export const contentTranslationsDir = (scope: Pick<AccountScope, 'accountPath'>): string =>
  scope.accountPath('content-translations');

/** With all that it holds for others. */
export function deleteConversationTranslations(conversationId: string, dir: string): void {
  if (conversationId.trim() === '') return;
  const name = conversationFileName(conversationId);
  const file = join(dir, name);
  const covered = [...services].filter((service) => service.forget(file));
  discardPendingWrite(file);
  // Copies that were damaged hold the same texts.
  for (const copy of globSync(`${name}{,.corrupt-*}`, { cwd: dir })) rmSync(join(dir, copy), { force: true });
  if (covered.length > 0 || !existsSync(join(dir, SHARED_INDEX_FILE))) return;
  const index = createSharedTranslationIndex(dir);
  index.removeFile(name);
  index.flush();
}

export function deleteOwnedTranslations(conversationId: string, owner: string, dir: string): void {
  if (conversationId.trim() === '' || owner === '') return;
  const file = join(dir, conversationFileName(conversationId));
  const isDone = [...services].map((service) => service.dropOwner(file, owner)).includes(true);
  if (!isDone && existsSync(file)) createConversationTranslationStore(file).dropOwner(owner);
}

/** The task list; its items belong to their tasks. */
export const SUPER_TASK_LIST_TRANSLATE_SCOPE = 'super-task-list';
/** Of one task's own content. */
export const contentTranslateScope = (taskId: string): string => `super-task-${taskId}`;
