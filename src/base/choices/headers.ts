// The lines of a reply that begin one of several options, numbered without a gap.

import { plainText } from '../documents/skillSummary.ts';
import { headOf } from '../texts/clip.ts';
import { NOUN, numbered, ORDINAL, ORDINAL_END, ordinalValue } from './ordinals.ts';

export interface Header {
  /** The place of its line. */
  readonly line: number;
  /** As people call the option: 方案一, Option B. */
  readonly name: string;
  readonly title: string;
}

interface Found extends Header {
  readonly noun: string;
  readonly value: number;
}

export const MAX_CANDIDATES = 8;
const MAX_TITLE = 60;

/** Marks of quotes, headings, lists, bold text and brackets. */
const LINE_LEAD = '^[\\s>]*(?:#{1,6}\\s*)?(?:[-*+•]\\s+)?(?:(?:\\*\\*|__)\\s*)?(?:[【[［]\\s*)?';
const HEADER_RE = new RegExp(`${LINE_LEAD}(${NOUN})\\s*${ORDINAL}${ORDINAL_END}`, 'i');
const INTRO_RE = new RegExp(`[2-8两二三四五六七八]\\s*[个种套条版]\\s*(${NOUN})`, 'i');
const LIST_ITEM_RE = /^(\s*)(?:[-*+•]\s+)?(?:\*\*\s*)?([1-8A-H])\s*[.、)）]\s*(\S.*)$/;

/** Of lines such as "### 方案一：稳健型", else of the list that a line such as "下面给出 3 个思路" announces. */
export function familyOf(lines: readonly string[]): readonly Header[] {
  const headers = lines.flatMap((text, line): Found[] => {
    const [lead = '', noun = '', ordinal = ''] = HEADER_RE.exec(text) ?? [];
    if (lead === '') return [];
    const title = cleanTitle(text.slice(lead.length));
    return [{ line, noun: noun.toLowerCase(), value: ordinalValue(ordinal), name: numbered(noun, ordinal), title }];
  });
  const family = pickFamily(headers);
  return family.length > 0 ? family : headersFromIntroList(lines);
}

/** The longest run of one noun that counts 1, 2, 3 …; nothing when that is no choice. */
function pickFamily(headers: readonly Found[]): readonly Found[] {
  const runs = new Map<string, Found[]>();
  for (const header of headers) {
    const run = runs.get(header.noun) ?? [];
    if (header.value === run.length + 1) run.push(header);
    runs.set(header.noun, run);
  }
  const [longest = []] = [...runs.values()].toSorted((one, other) => other.length - one.length);
  return longest.length >= 2 && longest.length <= MAX_CANDIDATES ? longest : [];
}

function headersFromIntroList(lines: readonly string[]): readonly Header[] {
  for (const [at, text] of lines.entries()) {
    const noun = INTRO_RE.exec(text)?.[1];
    const items = noun === undefined ? [] : listBelow(lines, at, noun);
    if (items.length >= 2) return items;
  }
  return [];
}

function listBelow(lines: readonly string[], intro: number, noun: string): readonly Header[] {
  const items: Header[] = [];
  let indentation: string | undefined;
  for (let line = intro + 1; line < lines.length && items.length < MAX_CANDIDATES; line++) {
    const [, indent, ordinal = '', text = ''] = LIST_ITEM_RE.exec(lines[line] ?? '') ?? [];
    if (indent === undefined) continue;
    indentation ??= indent;
    if (indent !== indentation) continue;
    const value = items.length + 1;
    if (ordinalValue(ordinal) !== value) break;
    items.push({ line, name: numbered(noun, value), title: cleanTitle(text) });
  }
  return items;
}

const RECOMMENDING_NOTE = /[（(][^（()）]*(?:★|⭐|首选|主推|推荐|最佳|recommended)[^（()）]*[)）]/gi;

/** What follows the number, without the marks around it. */
export function cleanTitle(text: string): string {
  const title = plainText(text.slice(0, 10 * MAX_TITLE))
    .replace(RECOMMENDING_NOTE, '')
    .replace(/★|⭐|\uFE0F/g, '')
    // Of a header in brackets the number was inside.
    .replace(/^([^【［[]*)[】］\]]/, '$1 ')
    .replace(/^[\s:：.、,，)）|｜·—–-]+/, '')
    .replace(/(?<![\s:：·|｜—–-])[\s:：·|｜—–-]+$/, '');
  return title.length > MAX_TITLE ? `${headOf(title, MAX_TITLE - 1)}…` : title;
}
