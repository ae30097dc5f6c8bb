// Keeps from the model what must come back as it was: code, links and paths, and secrets, which it mustn't see at all.
// Each gives way to a placeholder such as "⟦0⟧".

import type { SecretSpan } from '../../../base/log/redaction.ts';

export interface Masked {
  readonly text: string;
  /** What the placeholders stand for, by their numbers. */
  readonly slots: readonly string[];
}

export type FindSecrets = (text: string) => readonly SecretSpan[];

const placeholder = /⟦(\d+)⟧/g;
const extensions =
  'md|txt|csv|tsv|json|ya?ml|toml|ini|env|log|xml|html?|s?css|jsx?|tsx?|mjs|cjs|vue|py|rb|go|rs|java|kt|swift|c|h|cpp|cs|php|sql|sh|bat|ps1|docx?|xlsx?|pptx?|pdf|png|jpe?g|gif|svg|webp|mp[34]|wav|mov|zip|tar|gz|exe|dmg|db';

/** A character of a file's name; names may be Chinese where the path leaves no doubt. */
const inName = String.raw`[^\s<>"'\x60|*?:，。；：！？、（）()【】「」《》“”‘’⟦⟧\/\\]`;
/** The last name of a path: up to its extension, else as far as it can't be the sentence that goes on. */
const lastName = String.raw`(?:${inName}+?\.(?:${extensions})(?![\w-])|[\w.@+~-]*)`;

/** Each begins only where a run of its characters begins, so that long texts take no longer than their length. */
const verbatim = new RegExp(
  [
    // A text may hold placeholders of its own.
    '⟦\\d+⟧',
    // Code that shows code stands in a longer fence.
    String.raw`(?<fence>\x60{3,})[\s\S]*?(?:\k<fence>\x60*|$)`,
    String.raw`(?<![^\n])~~~[\s\S]*?(?:\n~~~|$)`,
    String.raw`(?<!\x60)(?<tick>\x60{1,2})(?!\x60)[^\n]+?(?<!\x60)\k<tick>(?!\x60)`,
    // Where a link leads.
    String.raw`(?<=\]\()(?:<[^<>\n]+>|[^\s()<>⟦⟧]+)`,
    String.raw`(?<![a-z0-9+.-])[a-z][a-z0-9+.-]{1,20}:\/\/[^\s<>"'\x60，。；：！？、（）【】「」《》⟦⟧]+`,
    String.raw`(?<![\w.+-])[\w.+-]+@[\w-]+(?:\.[\w-]+)+`,
    String.raw`(?<!\w)[A-Za-z]:\\(?:${inName}+(?: ${inName}+)*\\)*${lastName}`,
    String.raw`(?<![\w/:.~@+-])(?:~|\.{1,2}|(?=\/[\w.@+-]))\/(?:${inName}+\/)+${lastName}`,
    String.raw`(?<![\w/.~@+-])(?:[\w.@+-]+\/)*[\w@+-][\w.@+-]*\.(?:${extensions})(?![\w-])`,
  ].join('|'),
  'gi',
);

/** Behind a value that stands in a Chinese sentence. */
const SECRET_VALUE_END = /[\p{Script=Han}\u3000-\u303f\uff00-\uffef]/u;
const MIN_SECRET_LENGTH = 4;

export function protectVerbatim(text: string): Masked {
  const slots: string[] = [];
  return { text: text.replace(verbatim, (found) => `⟦${slots.push(found) - 1}⟧`), slots };
}

export function protectSecrets({ text, slots }: Masked, find?: FindSecrets): Masked {
  const all = [...slots];
  let masked = '';
  let end = 0;
  for (const span of spansIn(text, find)) {
    const value = text.slice(span.start, span.end).split(SECRET_VALUE_END, 1)[0] ?? '';
    if (span.start < end || value.trim().length < MIN_SECRET_LENGTH || /[⟦⟧]/.test(value)) continue;
    masked += `${text.slice(end, span.start)}⟦${all.push(value) - 1}⟧`;
    end = span.start + value.length;
  }
  return { text: masked + text.slice(end), slots: all };
}

function spansIn(text: string, find: FindSecrets = () => []): readonly SecretSpan[] {
  try {
    return find(text).toSorted((one, other) => one.start - other.start);
  } catch {
    return []; // the text goes as it would have without a finder
  }
}

/** Nothing unless each placeholder has come back, once, and no other one with them. */
export function restoreVerbatim(translated: string, slots: readonly string[]): string | undefined {
  const numbers = Array.from(translated.matchAll(placeholder), ([, number]) => Number(number));
  const isWhole = numbers.length === slots.length && new Set(numbers).size === numbers.length;
  if (!isWhole || numbers.some((number) => number >= slots.length)) return undefined;
  return translated.replace(placeholder, (_, number) => slots[Number(number)] ?? '');
}

export const withoutPlaceholders = (text: string): string => text.replace(placeholder, ' ');
