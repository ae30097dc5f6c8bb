// Replies in another language than the window's, and their translations. They are made when somebody asks for one, or by
// themselves once somebody wants that for the whole chat.

import { ref, type ShallowRef, shallowReactive, watch } from 'vue';
import { t } from '../../src/base/texts/translate.ts';
import type { TranslationItem, TranslationResult } from '../../src/bridge/requests/translations.ts';
import { quorvane, type Utterance } from '../bridge.ts';
import { language } from '../language.ts';
import { sentenceOf, tell } from '../notices.ts';
import { isReply, partsOf, type ReplyPart } from './replyParts.ts';

/** "kept": the original is shown although there is a translation. */
export type TranslationKind = 'foreign' | 'underWay' | 'translated' | 'kept';

/** Stretches of text that the main process takes with one request. */
const MOST_AT_ONCE = 300;

interface Known {
  /** Of the stretches of text that have one, by the ids of the items. */
  readonly translations: Readonly<Record<string, string>>;
  /** The ids of those in another language that have none. */
  readonly missing: readonly string[];
  readonly isUnderWay: boolean;
  readonly isKept: boolean;
}

export class ChatTranslations {
  readonly #chatId: string;
  /** The replies in another language, by their ids. */
  readonly #known = shallowReactive(new Map<string, Known>());
  readonly #looked = new Set<string>();
  /** New replies are translated by themselves. */
  readonly isFollowing = ref(false);
  /** To be called when the conversation closes. */
  readonly stop: () => void;

  constructor(chatId: string, utterances: ShallowRef<readonly Utterance[]>) {
    this.#chatId = chatId;
    const stopLooking = watch(utterances, (lines) => void this.#look(lines));
    const stopListening = watch(language, () => {
      this.#known.clear();
      this.#looked.clear();
      void this.#look(utterances.value);
    });
    this.stop = () => {
      stopLooking();
      stopListening();
    };
  }

  /** Nothing for a reply that everybody can read as it is. */
  kindOf({ id }: Utterance): TranslationKind | undefined {
    const known = this.#known.get(id);
    if (!known) return undefined;
    if (known.isUnderWay) return 'underWay';
    if (Object.keys(known.translations).length === 0) return 'foreign';
    return known.isKept ? 'kept' : 'translated';
  }

  /** Also where only a part of the reply has been translated. */
  canTranslate({ id }: Utterance): boolean {
    const known = this.#known.get(id);
    return known !== undefined && !known.isUnderWay && known.missing.length > 0;
  }

  partsOf(utterance: Utterance): readonly ReplyPart[] {
    const parts = partsOf(utterance);
    const { translations = {}, isKept = true } = this.#known.get(utterance.id) ?? {};
    if (isKept) return parts;
    return parts.map((part, place) => ({ ...part, text: translations[itemId(utterance, place)] ?? part.text }));
  }

  show(utterance: Utterance, original: boolean): void {
    this.#note(utterance, { isKept: original });
  }

  async translate(utterance: Utterance): Promise<void> {
    const problem = await this.#run([utterance], true);
    if (problem) tell(problem);
  }

  async follow(isWanted: boolean, utterances: readonly Utterance[]): Promise<void> {
    await quorvane.contentTranslate.setConsent(this.#chatId, language.value, isWanted ? 'follow' : null);
    this.isFollowing.value = isWanted;
    await this.#translateAll(utterances);
  }

  /** The last ones first, as long as somebody wants it. */
  async #translateAll(utterances: readonly Utterance[]): Promise<void> {
    const foreign = utterances.filter((utterance) => this.canTranslate(utterance));
    for (const group of groupsOf(foreign)) if (this.isFollowing.value) await this.#run(group, false);
  }

  /** Asks no model unless the user wants the whole chat translated. */
  async #look(utterances: readonly Utterance[]): Promise<void> {
    const fresh = utterances.filter((line) => isReply(line) && !this.#looked.has(line.id) && itemsOf(line).length > 0);
    for (const { id } of fresh) this.#looked.add(id);
    const locale = language.value;
    try {
      for (const group of groupsOf(fresh)) {
        const items = group.flatMap(itemsOf);
        const { cached, consent, foreign } = await quorvane.contentTranslate.state(this.#chatId, locale, items);
        if (locale !== language.value) return;
        this.isFollowing.value = consent === 'follow';
        for (const utterance of group) {
          const ids = itemsOf(utterance).map(({ id }) => id);
          const missing = ids.filter((id) => foreign.includes(id));
          if (missing.length > 0 || ids.some((id) => id in cached)) this.#take(utterance, cached, missing);
        }
      }
      await this.#translateAll(fresh);
    } catch {
      // The chat can be read without.
    }
  }

  /** Gives the sentence that says why there is no translation. */
  async #run(utterances: readonly Utterance[], isManual: boolean): Promise<string> {
    const wanted = utterances.filter((utterance) => this.canTranslate(utterance));
    if (wanted.length === 0) return '';
    for (const utterance of wanted) this.#note(utterance, { isUnderWay: true });
    const locale = language.value;
    try {
      const missing = new Set(wanted.flatMap(({ id }) => this.#known.get(id)?.missing ?? []));
      const items = wanted.flatMap(itemsOf).filter(({ id }) => missing.has(id));
      const result = await quorvane.contentTranslate.run(this.#chatId, locale, items, isManual);
      if (locale === language.value) for (const utterance of wanted) this.#take(utterance, result.translations);
      return Object.keys(result.translations).length > 0 ? '' : whyNot(result);
    } catch (error) {
      return sentenceOf(error);
    } finally {
      for (const utterance of wanted) this.#note(utterance, { isUnderWay: false });
    }
  }

  #take(
    utterance: Utterance,
    all: Readonly<Record<string, string>>,
    wanted: readonly string[] = this.#known.get(utterance.id)?.missing ?? [],
  ): void {
    const own = itemsOf(utterance).flatMap(({ id }) => (all[id] ? [[id, all[id]]] : []));
    const translations = { ...this.#known.get(utterance.id)?.translations, ...Object.fromEntries(own) };
    const missing = wanted.filter((id) => !(id in translations));
    this.#known.set(utterance.id, { isUnderWay: false, isKept: false, translations, missing });
  }

  /** Only of what is known: the language may have changed meanwhile. */
  #note({ id }: Utterance, changes: Partial<Known>): void {
    const known = this.#known.get(id);
    if (known) this.#known.set(id, { ...known, ...changes });
  }
}

const itemId = ({ id }: Utterance, place: number) => `${id}/${place}`;

const itemsOf = (utterance: Utterance): readonly TranslationItem[] =>
  partsOf(utterance).flatMap(({ text }, place) => (text ? [{ id: itemId(utterance, place), text }] : []));

/** The last replies first, as many at a time as may be sent. */
function groupsOf(utterances: readonly Utterance[]): readonly (readonly Utterance[])[] {
  const groups: Utterance[][] = [];
  let room = 0;
  for (const utterance of utterances.toReversed()) {
    const { length } = itemsOf(utterance);
    if (length > room) {
      groups.push([]);
      room = MOST_AT_ONCE;
    }
    groups.at(-1)?.push(utterance);
    room -= length;
  }
  return groups;
}

function whyNot({ reason }: TranslationResult): string {
  if (reason === 'residency') return t('公司规定这些内容不能发给外部模型，所以没有翻译');
  if (reason === 'model' || reason === 'error') return t('模型没有回应，这次没有翻译，请稍后再试');
  return t('模型没有给出能用的译文，请再试一次或换一个模型');
}
