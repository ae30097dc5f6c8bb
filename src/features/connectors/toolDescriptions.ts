// What connectors say about their tools, in the language of the window. Each text is translated once; as long as there is
// no model it stays as it is.

import { sha256Hex } from '../../base/digest.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { getLocale } from '../../base/texts/translate.ts';
import { langOfLocale, needsTranslation, type TranslationLanguage } from '../../core/models/translation/language.ts';
import {
  buildPrompt,
  chunkTexts,
  createFileDescCache,
  validateTranslations,
} from '../../core/models/translation/toolDescriptions.ts';

export type DescriptionModel = (question: ReturnType<typeof buildPrompt>) => Promise<string>;

export interface ToolDescriptionNeeds {
  /** Where translations are kept. */
  readonly file: string;
  /** Nothing while none can be asked. */
  readonly model: () => DescriptionModel | undefined;
  readonly log: Log;
}

export class ToolDescriptions {
  readonly #needs: ToolDescriptionNeeds;
  readonly #known: ReturnType<typeof createFileDescCache>;

  constructor(needs: ToolDescriptionNeeds) {
    this.#needs = needs;
    this.#known = createFileDescCache(needs.file);
  }

  /** By the text as the connector has it; what has no translation is left out. */
  async translate(texts: readonly string[], locale: string = getLocale()): Promise<Readonly<Record<string, string>>> {
    const language = langOfLocale(locale);
    if (!language) return {};
    const foreign = [...new Set(texts)].filter((text) => needsTranslation(text, language));
    const unknown = foreign.filter((text) => this.#known.get(keyOf(text, language)) === undefined);
    for (const batch of chunkTexts(unknown)) await this.#ask(batch, language);
    const translated = foreign.map((text) => [text, this.#known.get(keyOf(text, language))] as const);
    return Object.fromEntries(translated.filter((entry): entry is [string, string] => entry[1] !== undefined));
  }

  async #ask(batch: readonly string[], language: TranslationLanguage): Promise<void> {
    try {
      const reply = await this.#needs.model()?.(buildPrompt(batch, language));
      const answers = validateTranslations(reply ?? '', batch, language) ?? [];
      const accepted = batch.map((text, place) => [keyOf(text, language), answers[place] ?? ''] as const);
      this.#known.set(new Map(accepted));
    } catch (error) {
      this.#needs.log.warn('connectors', 'Descriptions of tools stay untranslated', { error: messageOf(error) });
    }
  }
}

const keyOf = (text: string, language: TranslationLanguage): string => `${language}:${sha256Hex(text)}`;
