// Tells whether a text is written in Chinese characters; Chinese and full-width punctuation counts.

export const HAN_TEXT_RE = /[\p{Script=Han}\u2E80-\u2EFF\u3000-\u303F\uFE30-\uFE4F\uFF00-\uFFEF]/u;

export const containsHanText = (value: unknown): boolean => typeof value === 'string' && HAN_TEXT_RE.test(value);
