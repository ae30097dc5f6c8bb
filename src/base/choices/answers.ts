// Finds the option that a person's answer names.

import type { ChoiceGate } from './gate.ts';
import { NOUN, ORDINAL, ordinalValue } from './ordinals.ts';

/** A longer answer says more than which one. */
const MAX_ANSWER = 40;

const REPLY_RE = new RegExp(`^我?[选要用就定]?\\s*[用选]?\\s*(?:${NOUN})?\\s*${ORDINAL}(?:吧|。|！|!)?$`, 'i');
const ON_MY_BEHALF = /^请?[你您]?来?[帮替]我\s*/;
/** 选一个 leaves open which one. */
const ANY_ONE = /(?<!第\s*)一\s*个/;
const REFUSED = /(?:不要|不选|不用|不想|不是|别|除了|\bnot|\bno|n['’]t \w+|\bexcept)\s*$/i;

/** The candidate's index. Nothing where the answer leaves it open: then nobody may guess. */
export function matchChoiceReply({ candidates }: ChoiceGate, text: string): number | undefined {
  const answer = text.trim();
  const same = candidates.find(({ label, title }) => answer !== '' && (answer === label || answer === title));
  if (same || answer.length > MAX_ANSWER) return same?.index;

  const named = candidates.filter(({ title }) => title.length >= 2 && isWanted(answer, title));
  // "稳健型加强版" holds "稳健型" as well.
  const whole = named.find(({ title }) => !named.some((other) => other.title !== title && other.title.includes(title)));
  if (whole) return whole.index;

  const ordinal = ANY_ONE.test(answer) ? undefined : REPLY_RE.exec(answer.replace(ON_MY_BEHALF, ''))?.[1];
  return ordinal === undefined ? undefined : candidates[ordinalValue(ordinal) - 1]?.index;
}

function isWanted(answer: string, title: string): boolean {
  const at = answer.indexOf(title);
  return at >= 0 && !REFUSED.test(answer.slice(0, at));
}
