// The pages from which questions are answered. A page is indexed once, so whoever holds pages keeps them and never changes
// their text.

import { termsOf } from './question.ts';

export interface Page {
  readonly docId: string;
  readonly docTitle: string;
  /** Its number within the document. */
  readonly page: number;
  readonly text: string;
}

export interface PageIndex {
  /** How often each term occurs. */
  readonly tf: ReadonlyMap<string, number>;
  readonly len: number;
  /** A table of contents names everything and says nothing. */
  readonly toc: boolean;
}

const HAN = '\\u3000-\\u303F\\u3400-\\u4DBF\\u4E00-\\u9FFF\\uFF00-\\uFFEF';
/** Bold print in a PDF often comes out with each character twice. */
const DOUBLED_RE = new RegExp(`(?:([${HAN}])\\1){3,}`, 'g');
const BLANKS_WITHIN_RE = new RegExp(`(?<=[${HAN}])[ \\t\\r\\n]+(?=[${HAN}])`, 'g');

/** Takes out what the layout of a page leaves in its text. */
export const cleanPageText = (text: string): string =>
  text
    .replace(DOUBLED_RE, (run) => run.replace(/(.)\1/g, '$1'))
    .replace(BLANKS_WITHIN_RE, '')
    .replace(/[ \t]{2,}/g, ' ')
    .replace(/\n{3,}/g, '\n\n')
    .trim();

const indexes = new WeakMap<Page, PageIndex>();

export function indexPage(page: Page): PageIndex {
  const known = indexes.get(page);
  if (known) return known;
  const terms = termsOf(page.text);
  const tf = new Map<string, number>();
  for (const term of terms) tf.set(term, (tf.get(term) ?? 0) + 1);
  const index = { tf, len: terms.length, toc: looksLikeToc(page.text) };
  indexes.set(page, index);
  return index;
}

const DOTS_TO_PAGE_RE = /(?<![.…·])[.…·]{3,}[ \t]{0,3}\d/g;
const ENDS_IN_PAGE_RE = /[^\d\s][ \t]+\d{1,4}[ \t]*$/gm;
const FEWEST_ENTRIES = 3;

function looksLikeToc(text: string): boolean {
  const has = (entry: RegExp) => (text.match(entry)?.length ?? 0) >= FEWEST_ENTRIES;
  return has(DOTS_TO_PAGE_RE) || (/^\s*(?:目\s*[录次]|(?:table of )?contents\b)/i.test(text) && has(ENDS_IN_PAGE_RE));
}
