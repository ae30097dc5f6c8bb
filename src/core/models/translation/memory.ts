// The translations that one conversation has, and whether the user wants new ones. Once
// the conversation is deleted, a translation that was still being made leaves nothing behind.

import { sha256Hex } from '../../../base/digest.ts';
import { record, text } from '../../../base/loose.ts';
import type { TranslationConsent } from '../../../bridge/requests/translations.ts';
import { CachedDocument, entriesOf, keepNewest, timeOf } from './cachedDocument.ts';
import type { TranslationLanguage } from './language.ts';

/**
 * Counts translations and refused texts separately: each of the two may reach this number.
 */
export const MAX_ENTRIES_PER_CONVERSATION = 3000;

/** `t`: the translation; `o`: to whom it belongs, such as a task. */
interface Entry {
  /**
   * Never empty: `set` leaves out empty translations, and `translationEntry` drops them when
   * reading.
   */
  readonly t: string;
  /**
   * Decides what goes first when there are too many.
   */
  readonly at: number;
  readonly o?: string;
}

export type ConversationTranslationStore = ReturnType<typeof createConversationTranslationStore>;

/** The same for the same text, wherever it stands. */
export const contentKey = (language: TranslationLanguage, source: string): string =>
  `${language}:${sha256Hex(source).slice(0, 32)}`;

/**
 * The content key comes first, so that it can be cut off again for finding the same text
 * elsewhere. One text in two messages has two entries, such as `en:<32 digits>/1` and `en:<32
 * digits>/2`, which can be dropped separately.
 */
export const entryKey = (id: string, language: TranslationLanguage, source: string): string =>
  `${contentKey(language, source)}/${id}`;

/**
 * Anchored at the start, so a slash within the id does no harm. A key of another form gives
 * nothing.
 */
export const contentKeyOfEntry = (key: string): string | undefined => /^([a-z]{2}:[\da-f]{32})\//.exec(key)?.[1];

/**
 * `chat-1` stays `chat-1.json`. Once a character was replaced or the id was cut at 100, part of
 * its digest is added: `a/b` and `a:b` both become `a_b`, and without it they would share a file.
 */
export function conversationFileName(conversationId: string): string {
  const id = conversationId.trim();
  const safe = id.replace(/[^\w-]/g, '_').slice(0, 100) || 'conversation';
  return safe === id ? `${safe}.json` : `${safe}-${sha256Hex(id).slice(0, 10)}.json`;
}

export const translationEntry = ({ t, at, o }: Readonly<Record<string, unknown>>): Entry | undefined =>
  text(t) ? { t: text(t), at: timeOf({ at }), ...(text(o) && { o: text(o) }) } : undefined;

export function createConversationTranslationStore(
  file: string,
  now: () => number = Date.now,
  limit: number = MAX_ENTRIES_PER_CONVERSATION,
) {
  const document = new CachedDocument(file);
  // Aborted once and never renewed: a dropped store stays dropped.
  const dropped = new AbortController();
  let loaded: ReturnType<typeof load> | undefined;
  /** From content key to entry key. */
  let byContent: ReadonlyMap<string, string> | undefined;

  function load() {
    const { consent, entries, refused } = document.read();
    return {
      consent: new Map(Object.entries(record(consent))),
      entries: entriesOf(entries, translationEntry),
      /** Texts that no model could translate, by content key. */
      refused: entriesOf(refused, (one) => ({ at: timeOf(one) })),
    };
  }
  // The file is read at the first use, not when the store is made. Afterwards everybody gets the
  // same maps, and changes are made in them directly.
  const open = () => {
    loaded ??= load();
    return loaded;
  };
  function save(): void {
    byContent = undefined;
    // A translation that arrives after `drop` would otherwise bring the deleted file back.
    if (dropped.signal.aborted) return;
    const { consent, entries, refused } = open();
    // The maps are turned into objects when the document is written, so changes made in them until
    // then are included.
    document.save(() => ({
      consent: Object.fromEntries(consent),
      entries: Object.fromEntries(entries),
      ...(refused.size > 0 && { refused: Object.fromEntries(refused) }),
    }));
  }

  return {
    /** Aborts when the conversation is deleted or another account comes: nothing more is asked or written then. */
    dropped: dropped.signal,
    get alive(): boolean {
      return !dropped.signal.aborted;
    },
    get: (key: string): string | undefined => open().entries.get(key)?.t,
    // Finds a translation of the same text under whatever id. The index is built at the first
    // search after a change; of several entries with the same content, the one latest in the map
    // wins.
    findByContent(key: string): string | undefined {
      byContent ??= new Map(
        [...open().entries.keys()].flatMap((entry) => {
          const content = contentKeyOfEntry(entry);
          return content ? [[content, entry]] : [];
        }),
      );
      return open().entries.get(byContent.get(key) ?? '')?.t;
    },
    // Expects entry keys. Without an owner, an entry stored again loses the one it had.
    set(translations: ReadonlyMap<string, string>, owner = ''): void {
      const { entries, refused } = open();
      const stored = [...translations].filter(([, translation]) => translation !== '');
      // Nothing to store means no write, and refusals stay as they are.
      if (stored.length === 0) return;
      // One time for the whole lot. When part of it has to go, those that were in the map earlier
      // go first.
      const at = now();
      for (const [key, t] of stored) {
        entries.set(key, { t, at, ...(owner && { o: owner }) });
        // A text that has been translated after all no longer counts as refused.
        refused.delete(contentKeyOfEntry(key) ?? '');
      }
      keepNewest(entries, limit);
      save();
    },
    isRefused: (key: string): boolean => open().refused.has(key),
    // Expects content keys, unlike `set`: a refusal holds for the text, whatever message it stands
    // in.
    refuse(keys: readonly string[]): void {
      if (keys.length === 0) return;
      const { refused } = open();
      for (const key of keys) refused.set(key, { at: now() });
      keepNewest(refused, limit);
      save();
    },
    consent(language: TranslationLanguage): TranslationConsent | undefined {
      const consent = open().consent.get(language);
      // Anything else that stands in the file counts as not decided.
      return consent === 'follow' || consent === 'keep' ? consent : undefined;
    },
    // Undefined takes the decision back.
    setConsent(language: TranslationLanguage, consent: TranslationConsent | undefined): void {
      if (consent) open().consent.set(language, consent);
      else open().consent.delete(language);
      save();
    },
    dropOwner(owner: string): void {
      const { entries } = open();
      const owned = [...entries].filter(([, { o }]) => o === owner);
      for (const [key] of owned) entries.delete(key);
      if (owned.length > 0) save();
    },
    // The signal comes first, so that `save` is already shut when its listeners run. The empty
    // maps keep `open` from reading the file again, which may still exist.
    drop(): void {
      dropped.abort();
      document.discard();
      loaded = { consent: new Map(), entries: new Map(), refused: new Map() };
      byContent = undefined;
    },
  };
}
