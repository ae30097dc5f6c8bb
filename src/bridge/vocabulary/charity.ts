// The charity studio: the languages of its content, in the order in which it writes them.

export const CHARITY_LANGS = ['zh', 'en', 'ar'] as const;
