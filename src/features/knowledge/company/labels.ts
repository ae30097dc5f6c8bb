// Facts that stand behind their label: "开户行：…", "Tel: …", a cell of a table beside another, a heading above its text.

import { literally } from '../../../base/literally.ts';
import { fieldDef, labelSynonyms, normLabel } from './fields.ts';
import { lineAround, type RuleFact } from './ruleFact.ts';
import { cleanValue, leadingLength, plausibleValue } from './values.ts';

const CONFIDENCE = 0.9;
/** A text for a long field is longer; what is shorter belongs to a heading. */
const SHORTEST_TEXT = 8;

/** What a label says of the value behind it. */
interface Reading {
  readonly field: string;
  /** Invoices give two values behind one label; this one is at the end. */
  readonly last?: { readonly field: string; readonly form: RegExp };
}

const WITH_PHONE: Reading = {
  field: 'address',
  last: { field: 'phone', form: /(?:[(（]?0\d{2,3}[)）]?[- ]?)?\d{7,12}$/ },
};
const WITH_ACCOUNT: Reading = { field: 'bank_name', last: { field: 'bank_account', form: /\d[\d -]{7,}$/ } };

const LABELS: readonly (readonly [name: string, reading: Reading])[] = [
  ...['地址、电话', '地址电话', '地址及电话', '地址和电话', '地址、联系电话'].map(
    (name) => [name, WITH_PHONE] as const,
  ),
  ...['开户行及账号', '开户行及帐号', '开户银行及账号', '开户行、账号', '开户行账号', '开户行和账号'].map(
    (name) => [name, WITH_ACCOUNT] as const,
  ),
  ...labelSynonyms().map(([name, field]) => [name, { field }] as const),
];
const READINGS: ReadonlyMap<string, Reading> = new Map(
  LABELS.map(([name, reading]) => [normLabel(name), reading] as const).reverse(),
);

/** Papers spread short labels ("名　　称") and put points into English ones ("Tel. No."). */
const spread = (name: string): string =>
  /[\u4E00-\u9FFF]/.test(name)
    ? Array.from(name, literally).join('[ \\u3000]{0,8}')
    : name.split(' ').map(literally).join('[. ]{1,3}');

/** Grouped by their first character, or each word of a text would be compared with all of them. */
const ALL_NAMES = Array.from(
  Map.groupBy(
    LABELS.map(([name]) => name)
      .sort((one, other) => other.length - one.length)
      .map(spread),
    (name) => name.charAt(0),
  ),
  ([first, names]) => `${first}(?:${names.map((name) => name.slice(1)).join('|')})`,
).join('|');
/** A label, what may close it, and what ends it: a mark, a gap as wide as between columns, or the line. */
const LABEL_RE = new RegExp(
  String.raw`(?<=^|[\s|｜,，、;；؛،(（【[.．•·*/)）】])(${ALL_NAMES})\.?(?:[^\S\n]*[)）】\]*]{1,2})?(?:[^\S\n]*[:：\t|｜]|[^\S\n]*(?:  |\u3000)|[^\S\n]*$)`,
  'gim',
);
const MARKED_END_RE = /[:：\t|｜]$/;
/** What stands before a label in a column of its own. */
const COLUMN_START_RE = /(?:^|\n| {2}|\u3000)$/;
/** What stands before a heading: at most its number and marks. */
const HEADING_START_RE = /(?:^|\n)[^\S\n]*[#*\d.、．()（）【一二三四五六七八九十 ]{0,12}$/;

interface Label {
  readonly reading: Reading;
  readonly start: number;
  /** Where the value begins. */
  readonly end: number;
}

export function labeledPairs(text: string): readonly RuleFact[] {
  const labels = labelsOf(text);
  return labels.flatMap(({ reading, end }, at) => {
    const kind = fieldDef(reading.field)?.kind;
    if (kind === 'image') return [];
    const next = labels[at + 1]?.start;
    const upToNext = text.slice(end, next);
    const [line = ''] = upToNext.split('\n', 1);
    if (kind === 'long' && line.trim().length < SHORTEST_TEXT) {
      const below = upToNext.slice(line.length, next === undefined ? undefined : upToNext.lastIndexOf('\n'));
      const paragraph = firstParagraph(below);
      if (paragraph !== '') return factsIn(text, reading, end + line.length, paragraph);
    }
    return factsIn(text, reading, end, kind === 'long' ? line : cellOf(line));
  });
}

const labelsOf = (text: string): readonly Label[] =>
  Array.from(text.matchAll(LABEL_RE)).flatMap(({ 0: label, 1: name = '', index }) => {
    const reading = READINGS.get(normLabel(name));
    if (!reading) return [];
    const before = text.slice(Math.max(0, index - 16), index);
    const isHeading = fieldDef(reading.field)?.kind === 'long' && HEADING_START_RE.test(before);
    const isLabel = MARKED_END_RE.test(label) || COLUMN_START_RE.test(before) || isHeading;
    return isLabel ? [{ reading, start: index, end: index + label.length }] : [];
  });

/** Up to the next cell of a table, or the next column. */
function cellOf(line: string): string {
  const start = leadingLength(line);
  const end = line.slice(start).search(/[\t|｜]| {3}/);
  return end < 0 ? line : line.slice(0, start + end);
}

/** With the blank lines before it; nothing when it is too short to be one. */
function firstParagraph(text: string): string {
  const start = text.search(/\S/);
  const length = text.slice(start).search(/\n[^\S\n]*\n/);
  const paragraph = length < 0 ? text : text.slice(0, start + length);
  return paragraph.trim().length < SHORTEST_TEXT ? '' : paragraph;
}

function factsIn(text: string, reading: Reading, start: number, raw: string): readonly RuleFact[] {
  return valuesIn(raw, reading).flatMap(({ field, at, written }) => {
    const value = cleanValue(field, written);
    const offset = start + at + leadingLength(written);
    // Two labels side by side are the head of a table.
    return plausibleValue(field, value) && !READINGS.has(normLabel(value))
      ? [{ field, value, offset, evidence: lineAround(text, offset), confidence: CONFIDENCE }]
      : [];
  });
}

function valuesIn(raw: string, { field, last }: Reading) {
  if (!last) return [{ field, at: 0, written: raw }];
  // No address or bank is longer.
  const both = raw.slice(0, 300).trimEnd();
  const at = both.search(last.form);
  if (at < 0) return [{ field, at: 0, written: both }];
  return [
    { field, at: 0, written: both.slice(0, at) },
    { field: last.field, at, written: both.slice(at) },
  ];
}
