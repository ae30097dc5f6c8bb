// Cuts text of any language into words; Chinese, which has no blanks, as well.

import { GLUE_BREAK, STOP } from './stopWords.ts';

/** Chinese characters, a run of them. */
export const CJK_RUN_RE = /[\u3400-\u9FFF\uF900-\uFAFF]+/g;
const CJK_RE = /^[\u3400-\u9FFF\uF900-\uFAFF]$/;
const PLAIN_WORD_RE = /[\u3400-\u9FFF\uF900-\uFAFF]+|[a-z0-9\u0600-\u06FF]+(?:[.'-][a-z0-9]+)*/g;
const SAYS_SOMETHING_RE = /[\p{L}\p{N}]/u;

/** A Node without language data has none. */
const segmenter = 'Segmenter' in Intl ? new Intl.Segmenter('zh', { granularity: 'word' }) : undefined;

/** The words and what stands between them; joined they are the text. */
export const segments = (text: string): readonly string[] =>
  segmenter ? Array.from(segmenter.segment(text), ({ segment }) => segment) : text.split(/(\s+|\p{P}+)/u);

/**
 * All words in lower case, repeats included. Single Chinese characters in a row are one word: that is how names and rare
 * words come out of the segmenter.
 */
export const tokenize = (text: string): readonly string[] =>
  segmenter ? gluedWords(text.toLowerCase(), segmenter) : plainWords(text);

/** Without language data, a run of Chinese characters stays whole. */
export const plainWords = (text: string): readonly string[] => text.toLowerCase().match(PLAIN_WORD_RE) ?? [];

function gluedWords(text: string, by: Intl.Segmenter): readonly string[] {
  const found: string[] = [];
  let glue = '';
  const closeGlue = () => {
    if (glue !== '') found.push(glue);
    glue = '';
  };
  for (const { segment, isWordLike } of by.segment(text)) {
    const word = isWordLike ? segment.trim() : '';
    if (CJK_RE.test(word) && !STOP.has(word) && !GLUE_BREAK.has(word)) {
      glue += word;
      continue;
    }
    closeGlue();
    if (word !== '') found.push(word);
  }
  closeGlue();
  return found;
}

/** The words that tell what a text is about: no stop words, no single letters or digits. */
export const contentTokens = (text: string): readonly string[] =>
  tokenize(text).filter(
    (word) => !STOP.has(word) && SAYS_SOMETHING_RE.test(word) && (word.length > 1 || CJK_RE.test(word)),
  );
