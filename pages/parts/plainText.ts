// Markdown in one line of plain text, for previews and for being read aloud. Signs that only look like Markdown stay: "C#"
// and "$5 * 3" mean what they say.

import { mcpCard } from '../../src/bridge/vocabulary/replyMarks.ts';

const SIGNS: readonly (readonly [RegExp, string])[] = [
  [mcpCard, ' '],
  [/^ {0,3}(?:```|~~~).*$/gm, ' '],
  [/^[ |:-]*-{3}[ |:-]*$/gm, ' '],
  [/^ {0,3}(?:#{1,6}|>|[-*+]|\d+\.) +/gm, ''],
  [/^ *\||\| *$| +\| +/gm, ' '],
  [/(\*\*|~~)(?=\S)(.*?\S)\1/g, '$2'],
  [/(?<![\p{L}\p{N}*])\*(?=[^\s*])([^*]*[^\s*])\*(?!\*)/gu, '$1'],
  [/`+([^`]+)`+/g, '$1'],
  [/!?\[([^\]\n]*)\]\([^)\s]*\)/g, '$1'],
  [/\s+/g, ' '],
];

export const plainText = (markdown: string): string =>
  SIGNS.reduce((text, [sign, plain]) => text.replace(sign, plain), markdown).trim();
