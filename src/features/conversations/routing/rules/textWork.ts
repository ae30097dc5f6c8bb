// A text with one thing to do about it: 翻译：今天天气很好.

import type { LoadedRole } from '../../roles/catalogue.ts';
import { bestRoleFor } from '../members.ts';
import { asWritten, FURTHER_WISH, HAN, TEXT_WORK } from './matchWords.ts';

const SEPARATOR = /[：:\n]/;
const LONGEST = { han: 30, other: 80 };

export interface TextWork {
  readonly kind: string;
  readonly roleId: string;
}

export function textWorkRule(input: string, roles: readonly LoadedRole[]): TextWork | undefined {
  const text = asWritten(input);
  const end = text.search(SEPARATOR);
  // Without a separator `end` is -1; the clamp to 0 then gives an empty instruction, which ends
  // the rule below. 翻译：今天天气很好 gives 翻译.
  const instruction = text.slice(0, Math.max(end, 0)).trim();
  const longest = HAN.test(instruction) ? LONGEST.han : LONGEST.other;
  if (instruction === '' || instruction.length > longest || text.slice(end + 1).trim().length < 2) return undefined;
  // No kind of work in the instruction, or two of them, finds no role: the rule decides only where
  // exactly one is named.
  const [work, second] = TEXT_WORK.filter(({ words }) => words.test(instruction));
  if (!work || second || FURTHER_WISH.test(instruction)) return undefined;
  return { kind: work.kind, roleId: bestRoleFor(roles, work.trade) };
}
