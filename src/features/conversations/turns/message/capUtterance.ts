// Shortens what somebody said in a group, so that one long report doesn't push out all others.

import { headOf, tailOf } from '../../../../base/texts/clip.ts';
import { t } from '../../../../base/texts/translate.ts';

const HEAD_SHARE = 0.7;
/** For the line that says how much is missing. */
const GAP_CHARS = 24;

export function capUtteranceContent(content: string, cap: number): string {
  if (content.length <= cap) return content;
  const head = Math.floor(HEAD_SHARE * cap);
  const omitted = content.length - cap;
  return t('{p0}\n…（本条省略 {p1} 字）…\n{p2}', {
    p0: headOf(content, head),
    p1: omitted,
    p2: tailOf(content, cap - head - GAP_CHARS),
    n: omitted,
  });
}
