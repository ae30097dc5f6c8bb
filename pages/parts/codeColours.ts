// Colours code as its language is written; unknown languages and very long texts stay plain.

import highlighter from 'highlight.js/lib/common';

const LONGEST = 20_000;

/** HTML, or nothing when the code stays as it is. */
export function coloured(code: string, language: string): string {
  if (code.length > LONGEST || !highlighter.getLanguage(language)) return '';
  return highlighter.highlight(code, { language, ignoreIllegals: true }).value;
}
