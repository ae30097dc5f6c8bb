// Finds what tells who somebody is, such as phone numbers and bank cards, and puts something else there.

import { literally } from '../../src/base/literally.ts';
import { type Loose, list, record, text } from '../../src/base/loose.ts';

const patterns = {
  /** Bounded: in a picture written as text, each letter would be followed to the end. */
  EMAIL: String.raw`[\w.+-]{1,64}@[\w-]{1,63}(?:\.[\w-]{1,63})+`,
  /** A Chinese identity card. */
  ID: String.raw`(?<!\d)[1-9]\d{16}[\dXx](?![\dXx])`,
  IBAN: String.raw`\b[A-Z]{2}\d{2}(?: ?[A-Z0-9]{4}){3,7}(?: ?[A-Z0-9]{1,3})?\b`,
  CARD: String.raw`(?<!\d)\d(?:[ -]?\d){12,18}(?!\d)`,
  PHONE: String.raw`(?<![\d+])(?:(?:\+?86[ -]?)?1[3-9]\d(?:[ -]?\d{4}){2}|\+\d(?:[ -]?\d){7,13})(?!\d)`,
} as const;
export type Kind = keyof typeof patterns | 'TERM';

/** The company's own words, as the agent's settings hold them. */
export const termsIn = (config: Loose): readonly string[] =>
  list(record(config.data_masking).extra_terms)
    .map((term) => text(term).trim())
    .filter(Boolean);

export const isMaskingOn = (config: Loose): boolean => record(config.data_masking).enabled === true;

/** `cover` says what stands there instead. */
export function maskText(written: string, terms: readonly string[], cover: (value: string, kind: Kind) => string) {
  const longestFirst = terms.toSorted((one, other) => other.length - one.length).map(literally);
  const named = Object.entries({ ...(terms.length > 0 && { TERM: longestFirst.join('|') }), ...patterns });
  const all = new RegExp(named.map(([kind, pattern]) => `(?<${kind}>${pattern})`).join('|'), 'g');
  return written.replace(all, (value, ...more) => {
    const groups: Record<string, string | undefined> = more.at(-1);
    const kind = (Object.keys(groups).find((name) => groups[name] !== undefined) ?? 'TERM') as Kind;
    return kind === 'CARD' && !isCardNumber(value) ? value : cover(value, kind);
  });
}

/** Their last digit follows from the others. */
function isCardNumber(written: string): boolean {
  const digits = [...written.replace(/\D/g, '')].reverse().map(Number);
  const sum = digits.reduce(
    (total, digit, place) => total + (place % 2 ? (digit * 2 > 9 ? digit * 2 - 9 : digit * 2) : digit),
    0,
  );
  return sum % 10 === 0;
}

/** For people who read it: enough is left to tell one from another. */
export function halfCovered(value: string, kind: Kind): string {
  if (kind === 'TERM') return '****';
  if (kind === 'EMAIL') return value.replace(/^(.).*@/, '$1***@');
  return `${value.slice(0, 3)}****${value.slice(-4)}`;
}
