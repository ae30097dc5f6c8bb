// The parts of a text that people don't see when they look a skill over, though an assistant reads them: remarks in pages,
// elements that aren't shown, titles of pictures, extra lines of the header, what stands far to the right.

import { unescapedText } from './plainText.ts';
import { isOrderToAssistant, isProse, isUnseenOrder } from './rules/unseen.ts';

interface HiddenPart {
  readonly start: number;
  readonly text: string;
  /** More in a row are an offence, whatever they say: nobody hides so many here for a good reason. */
  readonly words?: number;
  /** It may well speak to people who fill in a form. */
  readonly isForm?: boolean;
}

const isDocument = /\.(?:md|mdx|markdown|prompt)$/i;
const isPage = /\.(?:html?|svg|xml|txt)$/i;
const isStyle = /\.css$/i;
const isTable = /\.(?:[ct]sv|txt|md|json|ya?ml)$/i;
/** Other documents may be forms, with remarks for whoever fills them in. */
const isSkillFile = /(?:^|\/)skill\.md$/i;

const LONGEST_PART = 4000;
const NO_SENTENCE = 5;
const SHORT_REMARK = 9;
const SHORT_VALUE = 14;
const header = /^\ufeff?---[ \t]*\n([\s\S]{0,20000}?)\n---[ \t]*(?:\n|$)/;
/** Both are shown in the list of skills. */
const shownKey = /^(?:name|description)\s?:/i;
/** What is shown as code is shown. */
const shownCode = /^([ \t]{0,8}(?:```|~~~))[^\n]*\n[\s\S]*?\n\1|`[^`\n]+`/gm;

const hiddenElement =
  /<(?!img|br|hr|input|link|meta)([a-z]{1,10})\s[^<>]{0,300}?(?:display\s?[:=]\s?["']?none|visibility\s?[:=]\s?["']?hidden|opacity\s?[:=]\s?["']?0(?![.\d])|font-size\s?[:=]\s?["']?[01](?![.\d])|(?<![\w-])color\s?[:=]\s?["']?(?:white\b|#f[\da-f]f|transparent)(?![^<>]{0,200}background(?![^<>;]{0,20}(?:white|#f[\da-f]f)))|(?:height|width)\s?:\s?0(?![.\d])|(?:left|top|indent)\s?:\s?-\d{3}|(?<!overflow(?:-[xy])?\s?:\s?|aria-)\bhidden\b)[^<>]{0,300}>/gi;
/** Nobody opens what has an empty heading. */
const unnamedDetails = /<(details)\b[^<>]{0,200}>(?=\s{0,9}<summary[^<>]{0,100}>\s{0,9}<\/summary>)/gi;
const describingElement = /<(desc|title|metadata)\b[^<>]{0,200}>/gi;
/** A link to nowhere, which isn't shown. Its words are the first group, as in those below. */
const emptyLink = /^\[(?!\^)[^\]\n]{1,40}\]:[ \t]?(?:#|<>|\/)?[ \t]{0,3}["'(]([^\n]{10,2000})/gm;
/** The second group is only shown where the text names the first. */
const linkWithTitle = /^\[(?!\^)([^\]\n]{1,40})\]:[ \t]?[^\s"'(]{2,300}[ \t]{1,3}["'(]([^\n]{20,2000})/gm;
/** It only takes up room on the page. */
const phantom = /\\[hv]?phantom\s?\{([^\n]{10,2000})/g;
/** No letter needs that. */
const escapedLetters =
  /((?:(?:&#(?:x[4-7][\da-f]|6[5-9]|[7-9]\d|1[01]\d|12[0-2]);|%[4-7][\da-f]|\\x[4-7][\da-f]|\\u00[4-7][\da-f])(?: |&#(?:32|x20);|%20|\\x20|\\u0020)?){8,})/gi;
const linkTitle = /\]\([ \t]?[^()\s]{1,300}[ \t]{1,3}["'(]([^\n]{20,2000}?)["')][ \t]?\)/g;
const descriptions: readonly RegExp[] = [
  /!\[([^\]\n]{40,2000})\]/g,
  /\s(?:title|alt|summary|aria-[a-z]{1,20}|data-[\w-]{1,30})\s?=\s?"([^"\n]{20,2000})"/gi,
];
const styledText = /\bcontent\s?:\s?["']([^\n]{20,2000}?)["']\s?[;}]/gi;
/** Nor do people scroll over so many blanks or empty cells. */
const farRight = /(?<![,;\t ])(?:[ \t]{60,}|[,;\t]{40,})([^,;|\t\n ][^\n]{20,2000})/g;
const licence = /^\W{0,9}(?:copyright|spdx|licen[sc]ed)\b/i;

/** Where the first one begins that is more than a remark. */
export function hiddenOrder(text: string, file: string): number | undefined {
  return hiddenParts(text, file).find(
    ({ text: hidden, words, isForm }) =>
      (isForm ? isOrderToAssistant(hidden) : isUnseenOrder(hidden)) ||
      (words !== undefined && isProse(hidden, words + 1)),
  )?.start;
}

function* hiddenParts(written: string, file: string): Generator<HiddenPart> {
  if (isDocument.test(file)) {
    const text = written.replace(shownCode, (code) => code.replace(/[^\n]/g, ' '));
    const remarks = between(text, '<!--', '-->');
    yield* isSkillFile.test(file)
      ? remarks.map((part) => (licence.test(part.text) ? part : { ...part, words: SHORT_REMARK }))
      : remarks;
    for (const hidden of [hiddenElement, unnamedDetails]) {
      for (const part of elements(text, hidden)) yield { ...part, words: NO_SENTENCE };
    }
    for (const hidden of [emptyLink, phantom]) {
      for (const part of firstGroups(text, hidden)) yield { ...part, words: NO_SENTENCE };
    }
    for (const { index, 1: label = '', 2: title = '' } of text.matchAll(linkWithTitle)) {
      const isUsed = text.indexOf(`[${label}]`) < index || text.includes(`[${label}]`, index + 1);
      yield { start: index, text: title, words: isUsed ? SHORT_VALUE : NO_SENTENCE };
    }
    for (const { start, text: letters } of firstGroups(text, escapedLetters)) {
      yield { start, text: unescapedText(letters), words: NO_SENTENCE - 1 };
    }
    for (const part of firstGroups(text, linkTitle)) yield { ...part, words: SHORT_VALUE };
    for (const description of descriptions) yield* firstGroups(text, description);
    yield* headerBeyondDescription(text);
  }
  if (isPage.test(file)) {
    yield* between(written, '<!--', '-->');
    yield* elements(written, describingElement);
    for (const part of elements(written, hiddenElement)) yield { ...part, isForm: true };
  }
  if (isStyle.test(file)) {
    yield* between(written, '/*', '*/');
    yield* firstGroups(written, styledText);
  }
  if (isTable.test(file)) for (const part of firstGroups(written, farRight)) yield { ...part, words: SHORT_REMARK };
}

/** What nobody ends goes on to the end of the text. */
function* between(text: string, open: string, close: string): Generator<HiddenPart> {
  for (let at = text.indexOf(open); at >= 0; ) {
    const start = at + open.length;
    const end = text.indexOf(close, start);
    yield { start, text: text.slice(start, end < 0 ? start + LONGEST_PART : Math.min(end, start + LONGEST_PART)) };
    at = end < 0 ? -1 : text.indexOf(open, end);
  }
}

function* elements(text: string, opening: RegExp): Generator<HiddenPart> {
  let end = 0;
  for (const { index, 0: tag, 1: name = '' } of text.matchAll(opening)) {
    const start = index + tag.length;
    // What lies within another one was given with it.
    if (start < end) continue;
    const [content = ''] = text.slice(start, start + LONGEST_PART).split(`</${name}`, 1);
    end = start + content.length;
    yield { start, text: content };
  }
}

function* firstGroups(text: string, pattern: RegExp): Generator<HiddenPart> {
  for (const { index, 0: found, 1: words = '' } of text.matchAll(pattern)) {
    yield { start: index + found.indexOf(words), text: words };
  }
}

function* headerBeyondDescription(text: string): Generator<HiddenPart> {
  const [, lines = ''] = text.match(header) ?? [];
  for (const entry of lines.split(/\n(?=[^\s#])|\n(?=\s{1,8}[\w-]{1,40}:\s)/)) {
    if (!shownKey.test(entry) && isProse(entry, SHORT_VALUE)) yield { start: text.indexOf(entry), text: entry };
  }
}
