// Colours code as its language is written; unknown languages and very long texts stay plain. The languages are only read when
// there is code to show: until then it stays plain, too.

import type { HLJSApi } from 'highlight.js';
import { shallowRef } from 'vue';

const LONGEST = 20_000;
const highlighter = shallowRef<HLJSApi>();
let isAskedFor = false;

export const hasColours = (): boolean => highlighter.value !== undefined;

async function readLanguages(): Promise<void> {
  isAskedFor = true;
  highlighter.value = (await import('highlight.js/lib/common')).default;
}

/** HTML, or nothing when the code stays as it is. */
export function coloured(code: string, language: string): string {
  if (language === '' || code.length > LONGEST) return '';
  if (!isAskedFor) void readLanguages();
  if (!highlighter.value?.getLanguage(language)) return '';
  return highlighter.value.highlight(code, { language, ignoreIllegals: true }).value;
}
