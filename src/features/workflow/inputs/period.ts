// Finds the month or quarter that a text is about: 2024-03 for 2024年3月, 2024-Q2 for 2024年第二季度.

import { splitAttachedTexts } from '../../../base/documents/attachedText.ts';

interface PeriodHit {
  readonly value: string;
  readonly kind: 'month' | 'quarter';
  /** Its place in the text. */
  readonly index: number;
}

type Kind = PeriodHit['kind'];

const QUARTER = '(?:[Qq]([1-4])|第([一二三四1-4])季度?)';
const CN_NUM = ' 一二三四';

/** The first groups are the year, where there is one; of the others one has the number. Earlier rows win. */
const RULES: readonly (readonly [kind: Kind, hasYear: boolean, pattern: RegExp])[] = [
  ['quarter', true, new RegExp(`(?<!\\d)(\\d{4})(?:\\s*年)?\\s*(?:[-/.]\\s*)?${QUARTER}(?!\\d)`, 'g')],
  ['month', true, /(?<!\d)(\d{4})(?:\s*年\s*(\d{1,2})\s*月|[-/.](\d{1,2})(?:[-/.]\d{1,2})?(?!\d))/g],
  ['month', false, /(?<![\d年./-])(\d{1,2})\s*月(?!\d)/g],
  ['quarter', false, /(?<!\w)[Qq]([1-4])(?!\w)|第([一二三四1-4])季度/g],
];

const PERIOD_LABEL =
  /(?:税款所属期|所属期|申报期|会计期间|期间|账期|月份|期别|统计期|报告期|period|month|quarter)\s*[为是:：=]?\s*$/i;
const LABEL_LENGTH = 12;

/** With `dateOnly` only months count. */
export function extractPeriod(
  text: string,
  { now = new Date(), dateOnly = false }: { readonly now?: Date; readonly dateOnly?: boolean } = {},
): string | undefined {
  const clean = stripNoise(text);
  const hits = periodHits(clean, now).filter(({ kind }) => !dateOnly || kind === 'month');
  const isLabelled = ({ index }: PeriodHit) => PERIOD_LABEL.test(clean.slice(Math.max(0, index - LABEL_LENGTH), index));
  return (hits.find(isLabelled) ?? hits[0])?.value;
}

function periodHits(clean: string, now: Date): readonly PeriodHit[] {
  const hits: (PeriodHit & { readonly end: number })[] = [];
  for (const [kind, hasYear, pattern] of RULES) {
    for (const match of clean.matchAll(pattern)) {
      const [written, ...groups] = match;
      const { index } = match;
      const end = index + written.length;
      if (hits.some((hit) => index < hit.end && end > hit.index)) continue;
      const numbers = groups.filter((group) => group !== undefined);
      const ordinal = numbers.at(-1) ?? '';
      const number = Math.max(CN_NUM.indexOf(ordinal), Number(ordinal) || 0);
      if (number < 1 || number > 12) continue;
      const year = hasYear ? numbers[0] : inferYear(kind, number, now);
      const value = kind === 'month' ? `${year}-${String(number).padStart(2, '0')}` : `${year}-Q${number}`;
      hits.push({ value, kind, index, end });
    }
  }
  return hits.map(({ end: _, ...hit }) => hit).toSorted((one, other) => one.index - other.index);
}

/** People work with months that have begun: in January, December is last year's. */
function inferYear(kind: Kind, number: number, now: Date): number {
  const month = now.getMonth() + 1;
  const current = kind === 'month' ? month : Math.ceil(month / 3);
  return number > current ? now.getFullYear() - 1 : now.getFullYear();
}

const PATH = /(?<!\w)[A-Za-z]:[\\/][^\s，,。；;]*|(?<![\w/.~])~?\/[^\s/，,。；;]+\/[^\s，,。；;]*/g;
const FILE_NAME = /^.*\.(?=\d*[A-Za-z])[A-Za-z0-9]{2,5}/;
const DECIMAL = /\d+\.\d{2,}/g;

/** Dates within addresses, paths and file names mean nothing. Everything else stays at its place. */
function stripNoise(text: string): string {
  const blank = (noise: string) => ' '.repeat(noise.length);
  return splitAttachedTexts(text)
    .said.replace(/https?:\/\/\S*/gi, blank)
    .replace(PATH, blank)
    .replace(/[^\s，,。；;]+/g, (run) => run.replace(FILE_NAME, blank).replace(DECIMAL, blank));
}
