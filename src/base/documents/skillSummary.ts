// What a skill without a description is for, in the words of its own text: a labelled line, the section that introduces it or
// its first paragraph, but no instructions, titles or lines such as "Author: …".

import { headOf } from '../texts/clip.ts';

const SUMMARY_MAX = 500;
/** Who introduces something does it near the start. */
const INTRODUCTION_LENGTH = 20_000;

/**
 * Neighbouring lines of text without a blank line, title, table, rule, code or comment between
 * them.
 */
interface Block {
  /** The title above it. */
  readonly heading: string;
  /** How many titles stand above it. */
  readonly headings: number;
  /**
   * Decided by the first line alone.
   */
  readonly isList: boolean;
  readonly lines: string[];
}

/**
 * The words are pieces of regular expressions and must match the whole text, in upper or lower
 * case: "Overview" fits, "Overview of steps" doesn't.
 */
const oneOf = (...words: readonly string[]) => new RegExp(`^(?:${words.join('|')})$`, 'i');

const DESCRIPTION_LABEL = oneOf(
  ...['description', 'desc', 'summary', 'short description', 'purpose', 'overview', 'about', 'tl;? ?dr'],
  ...['what it does', 'what this skill does'],
  ...['简介', '描述', '说明', '概述', '概要', '用途', '功能', '功能简介', '功能说明', '技能简介', '技能说明'],
);
const INTRO_HEADING = oneOf(
  ...['description', 'summary', 'overview', 'about', 'introduction', 'intro', 'purpose', 'what is.*', 'what it does'],
  ...['what this skill does', "what['’]s this"],
  ...[
    '简介',
    '描述',
    '说明',
    '概述',
    '概要',
    '介绍',
    '功能',
    '功能简介',
    '功能说明',
    '技能简介',
    '技能说明',
    '技能概述',
    '用途',
  ],
);
/** Before a colon: what follows says something about the skill's file, not what it does. */
const METADATA_KEY = oneOf(
  ...['name', 'display ?name', 'title', 'version', 'authors?', 'by', 'maintainer', 'owner', 'license', 'tags?'],
  ...['keywords', 'category', 'categories', 'tier', 'level', 'status', 'dependencies', 'requires', 'requirements'],
  ...['prerequisites', 'platforms?', 'runtime', 'os', 'languages?', 'emoji', 'icon', 'homepage', 'website', 'url'],
  ...['base ?url', 'endpoint', 'api', 'repo', 'repository', 'source paper', 'paper', 'slug', 'id', 'role', 'rolle'],
  ...['model', 'type', 'created', 'updated', 'last updated', 'date', 'price', 'pricing', 'cost', 'contact', 'email'],
  ...['support', 'compatibility', 'when to use', 'use when', 'triggers?', 'trigger words', 'install', 'installation'],
  ...[
    'usage',
    'examples?',
    'notes?',
    'warning',
    'important',
    'critical',
    'tip',
    'step ?\\d+',
    'content-[a-z]+',
    'path',
  ],
  ...['file', 'location', 'github', 'twitter', 'x', 'discord', 'website url', 'docs', 'documentation', 'distribution'],
  ...['publisher', 'organization', 'executes', 'tested', 'verified', 'sources?', 'references?', 'credits'],
  ...['inspired by', 'based on'],
  ...[
    '作者',
    '版本',
    '标签',
    '分类',
    '许可',
    '许可证',
    '依赖',
    '前置条件',
    '触发词',
    '何时使用',
    '使用时机',
    '适用场景',
  ],
  ...['注意', '示例', '来源', '参考'],
);
/**
 * Text that opens like this gives orders to the reader and says nothing about the skill's purpose.
 */
const DIRECTIVE =
  /^(?:you (?:must|should|need|are required|have to)|never|always|do not|don['’]t|important|note|warning|critical|must)\b/i;
/**
 * The last pattern is the mark of a YAML block, such as "|2", which would pass as text because of
 * its digit.
 */
const PLACEHOLDER = oneOf('todo\\b.*', 'tbd', 'n/?a', 'none', 'null', 'undefined', '[|>][+-]?\\d?[+-]?');
const CJK_CHAR = /[\u3400-\u9fff\u3000-\u303f\uff00-\uffef]/;
/**
 * The blank behind a Latin mark keeps "1.5" whole. Use it with matchAll, which works on a copy:
 * with test or exec, the global flag would carry a position from one text to the next.
 */
const SENTENCE_END = /[.!?](?=\s)|[。！？]/g;
const codeFence = /^(?:```|~~~)/;
/**
 * The blank is required, so a line that begins with "**bold**" is no list item.
 */
const listMarker = /^(?:[-*+]|\d+\.)\s+/;
const ruleLine = /^[-=:\s]+$/;

/** Whether it says something. */
export const validSkillDescription = (value: unknown): value is string =>
  typeof value === 'string' && /[\p{L}\p{N}]/u.test(value) && !PLACEHOLDER.test(value.trim());

/** Cut after a sentence where one ends late enough, else between words. */
export function capDescription(text: string, max = SUMMARY_MAX): string {
  const whole = text.trim();
  if (whole.length <= max) return whole;
  // One character more than allowed is looked at, because a full stop in the last allowed place
  // counts only if a blank follows.
  const ends = [...whole.slice(0, max + 1).matchAll(/[.!?](?=\s)|[。！？；]/g)].map(({ index }) => index);
  const sentence = (ends.findLast((at) => at < max) ?? -1) + 1;
  // With the usual limit of 500, a sentence must fill at least 200 characters, and a cut at a
  // blank must leave 300. Otherwise the cut falls at 499, which leaves room for the ellipsis.
  if (sentence >= 0.4 * max) return whole.slice(0, sentence).trim();
  const space = whole.lastIndexOf(' ', max - 1);
  const cut = headOf(whole, space >= 0.6 * max ? space : max - 1);
  return `${cut.replace(/[\s,;:，、：；—-]+$/, '')}…`;
}

/** Nothing when no paragraph introduces the skill. */
export function bodyDescription(body: string): string {
  const blocks = blocksOf(headOf(body, INTRODUCTION_LENGTH));
  const paragraphs = blocks.filter(({ isList }) => !isList);
  const introducing = paragraphs.filter(({ heading }) => INTRO_HEADING.test(heading));
  const first = paragraphs.filter(({ headings }) => headings <= 1);
  // A labelled line anywhere, even in a list, comes first, then paragraphs under an introducing
  // title, then those before the second title. Unusable ones are empty by now, so find passes over
  // them.
  const found =
    blocks.map(labelled).find(validSkillDescription) ??
    [...introducing, ...first].map(introduction).find(validSkillDescription);
  return capDescription(found ?? '');
}

/** The first line that is no markup. */
export function legacyBodyLine(body: string): string {
  let isCode = false;
  for (const line of body.split('\n').map((each) => each.trim())) {
    // The marks of a fence switch the state and are never taken as text themselves.
    if (codeFence.test(line)) isCode = !isCode;
    else if (!isCode && !/^(?:#|\||!\[|<!--|$)/.test(line) && !ruleLine.test(line)) {
      const text = withoutLinks(line.replace(listMarker, '')).replace(/[*`]/g, '');
      if (validSkillDescription(text)) return capDescription(text);
    }
  }
  return '';
}

function blocksOf(text: string): Block[] {
  const blocks: Block[] = [];
  let open: Block | undefined;
  let heading = '';
  let headings = 0;
  /** What ends the code or the comment that we are in. */
  let until: RegExp | undefined;
  // Quoted lines are read like others, without their mark.
  for (const line of text.split('\n').map((each) => each.trim().replace(/^>\s*/, ''))) {
    // Inside code or a comment nothing counts, not even "# x", which would otherwise be taken for
    // a title. The closing line is skipped as well.
    if (until) {
      if (until.test(line)) until = undefined;
      continue;
    }
    const title = headingOf(line);
    if (title !== undefined) {
      heading = plainText(title);
      headings += 1;
    }
    if (codeFence.test(line)) until = codeFence;
    if (line.startsWith('<!--') && !line.includes('-->')) until = /-->/;
    // Such a line ends the open block, so the next line of text starts a new one under the latest
    // title.
    if (title !== undefined || /^(?:```|~~~|<!--|\||$)/.test(line) || ruleLine.test(line)) {
      open = undefined;
      continue;
    }
    if (!open) {
      open = { heading, headings, isList: listMarker.test(line), lines: [] };
      blocks.push(open);
    }
    open.lines.push(plainText(line.replace(listMarker, '')));
  }
  return blocks;
}

/** What stands behind "Description:", up to the next line with a label. */
function labelled({ lines }: Block): string {
  const at = lines.findIndex((line) => DESCRIPTION_LABEL.test(labelOf(line)));
  if (at < 0) return '';
  const more = lines.slice(at + 1);
  const end = more.findIndex((line) => METADATA_KEY.test(labelOf(line)));
  // Lines have lost their asterisks by now, so "**Description**: Writes letters." arrives as
  // "Description: Writes letters." and gives "Writes letters."
  const first = (lines[at] ?? '').replace(/^[^:：]*[:：]\s*/, '');
  return joinLines([first, ...(end < 0 ? more : more.slice(0, end))]);
}

/**
 * Lines such as "Author: B" are dropped first, so the checks for orders and titles see only what
 * would be shown.
 */
function introduction(block: Block): string {
  const lines = block.lines.filter((line) => !METADATA_KEY.test(labelOf(line)));
  const text = joinLines(lines);
  return DIRECTIVE.test(text) || looksLikeTitle({ ...block, lines }) ? '' : dropLeadIn(text);
}

const labelOf = (line: string): string => /^([^:：]{1,40})[:：]/.exec(line)?.[1]?.trim() ?? '';

const withoutLinks = (text: string) => text.replace(/\[([^\][]*)\]\([^)[]*\)/g, '$1');

/** Without the marks of Markdown. */
export function plainText(text: string): string {
  // Images go before links; otherwise "![a](b)" would leave "!a". Underscores count as emphasis
  // only at the edges of words, so snake_case stays as it is.
  const plain = withoutLinks(text.replace(/!\[[^\][]*\]\([^)[]*\)|\[cite_start\]|\[cite:[^\][]*\]/g, ''))
    .replace(/[*`]/g, '')
    .replace(/(^|[\s(])_([^_]+)_(?=[\s.,;:!?)]|$)/g, '$1$2')
    .replace(/\s+/g, ' ')
    .trim();
  return plain.replace(/^["“](.*)["”]$/, '$1').trim();
}

/** Chinese needs no blank between two lines. */
export const joinLines = (lines: readonly string[]): string =>
  lines
    .filter((line) => line !== '')
    .reduce((text, line) => {
      // A blank is left out only when both sides are Chinese, punctuation included; between
      // Chinese and Latin text it stays.
      const isDense = CJK_CHAR.test(text.at(-1) ?? '') && CJK_CHAR.test(line[0] ?? '');
      return text === '' || isDense ? text + line : `${text} ${line}`;
    }, '');

/**
 * Undefined means no title, while "##" alone is a title with empty text. Closing marks go: "## A
 * ##" gives "A".
 */
const headingOf = (line: string): string | undefined =>
  /^#{1,6}(.*)$/
    .exec(line)?.[1]
    ?.trim()
    .replace(/(?<![\s#])[\s#]+$/, '');

/** "It can do three things:" is worth little without the things. */
export function dropLeadIn(text: string): string {
  if (!/[:：]$/.test(text)) return text;
  // Without a complete sentence this is -1, the slice is empty and its word count 0.
  const end = [...text.matchAll(SENTENCE_END)].at(-1)?.index ?? -1;
  const sentences = text.slice(0, end + 1);
  if (wordCount(sentences) >= 5) return sentences;
  // Eight words or more are worth keeping without the things they announce; the colon becomes an
  // ellipsis.
  return wordCount(text) >= 8 ? `${text.slice(0, -1).trimEnd()}…` : '';
}

export function looksLikeTitle({ isList, lines }: Pick<Block, 'isList' | 'lines'>): boolean {
  const text = lines[0] ?? '';
  if (isList || lines.length > 1 || /[.!?。！？]$/.test(text)) return false;
  const words = text.split(/\s+/);
  // Only words that begin with four Latin letters are judged, so "of" and "the" don't matter and
  // purely Chinese text is no title. "Meeting Notes Helper" has three of three capitalised and is
  // one; "Turns notes into minutes" has one of four.
  const long = words.filter((word) => /^[A-Za-z]{4}/.test(word));
  const capitals = long.filter((word) => /^[A-Z]/.test(word));
  return words.length <= 7 && long.length > 0 && capitals.length >= 0.8 * long.length;
}

/**
 * Chinese has no blanks to count by, so two ideographs make one word: six of them count as three.
 */
function wordCount(text: string): number {
  const words = text.match(/[\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}]+/gu) ?? [];
  const ideographs = text.match(/[\u3400-\u9fff]/g) ?? [];
  return words.length + Math.floor(ideographs.length / 2);
}
