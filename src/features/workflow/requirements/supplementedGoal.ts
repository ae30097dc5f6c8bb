// A goal with what people added to it later: a heading stands between the two, then one addition a line. The heading may have
// been written in any language of the application.

import { i18nKey, localeForms, t } from '../../../base/texts/translate.ts';

const HEADING = i18nKey('补充要求（按先后）：');

/** The first addition stands two lines below the goal's last one. */
export const goalWithSupplements = (goal: string, supplements: readonly string[]): string =>
  supplements.length === 0 ? goal : [goal, t(HEADING), ...supplements].join('\n');

/** For many lines: the translations are looked up once. */
export function supplementHeadingTest(): (line: string) => boolean {
  const headings = new Set(localeForms(HEADING));
  return (line) => headings.has(line);
}

export interface SplitGoal {
  readonly goal: string;
  /** With the heading; empty when nothing was added. */
  readonly supplements: string;
}

export function splitSupplements(text: string): SplitGoal {
  const start = Math.max(...localeForms(HEADING).map((heading) => text.lastIndexOf(heading)));
  return start < 0 ? { goal: text, supplements: '' } : { goal: text.slice(0, start), supplements: text.slice(start) };
}
