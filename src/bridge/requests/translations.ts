// Translations of what stands in a conversation, into the language of the window.

interface InConversation {
  readonly conversationId: string;
  /** Of the window. */
  readonly locale: string;
}
interface Items {
  readonly items: readonly TranslationItem[];
}

export interface TranslationRequests {
  /** What is known already. No model is asked. */
  CONTENT_TRANSLATE_STATE: { asks: InConversation & Items; gets: TranslationState };
  /** Null takes the decision back. */
  CONTENT_TRANSLATE_CONSENT: {
    asks: InConversation & { readonly consent: TranslationConsent | null };
    gets: { readonly ok: boolean };
  };
  /** Without `manual` only where the user wants new content translated. */
  CONTENT_TRANSLATE_RUN: { asks: InConversation & Items & { readonly manual?: boolean }; gets: TranslationResult };
}

/** "follow": new content is translated by itself; "keep": it stays as it is. */
export type TranslationConsent = 'follow' | 'keep';

export interface TranslationItem {
  readonly id: string;
  readonly text: string;
  /** A short text that may share a question with others. */
  readonly batch?: boolean | undefined;
  /** With whom its translation goes, such as a task. */
  readonly owner?: string | undefined;
  /** The user wrote it: never filled from other conversations. */
  readonly user?: boolean | undefined;
}

/** By the ids of the items. */
type Translations = Readonly<Record<string, string>>;

export interface TranslationState {
  /** Absent where the window's language has no translations. */
  readonly lang?: string | undefined;
  readonly consent?: TranslationConsent | undefined;
  readonly cached: Translations;
  /** Ids of the items in another language that have no translation yet. */
  readonly foreign: readonly string[];
}

export interface TranslationResult {
  readonly ok: boolean;
  /**
   * "consent": the user didn't ask for it; "language": there are no translations into the window's; "model": no model
   * answered; "residency": the data must not leave the company; "error": anything else.
   */
  readonly reason?: 'consent' | 'language' | 'model' | 'residency' | 'error';
  readonly translations: Translations;
  /** Ids of the items that have no translation. */
  readonly failed: readonly string[];
}
