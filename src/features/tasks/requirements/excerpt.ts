// Cuts a request down to what a model can take: its headings and files, and around the lines that say what is wanted as much as
// there is room for.

import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import {
  type OmittedSection,
  type RequirementItem,
  TOO_LONG_FOR_STEPS,
} from '../../../bridge/requests/taskRequirements.ts';
import { withoutAttachments } from '../../../bridge/vocabulary/attachments.ts';
import { type AnnotatedLine, annotateLines } from '../../workflow/requirements/annotatedLines.ts';

/** Kept before and after each line that counts. */
const CONTEXT_LINES = 2;
/** Stands where lines were left out. */
const GAP = '……';

/** At most `budget` characters; the whole text when it fits. */
export function phaseSource(text: string, items: readonly RequirementItem[], budget: number): string {
  if (text.length <= budget) return text;
  const { lines, kept } = linesToKeep(text, items, budget);
  const shown = lines.flatMap((line, at) => {
    if (kept.has(at)) return [line.text];
    return at === 0 || kept.has(at - 1) ? [GAP] : [];
  });
  return headOf(shown.join('\n'), budget);
}

/** The sections of which the excerpt lacks lines that count. */
export function omittedFrom(text: string, items: readonly RequirementItem[], budget: number): OmittedSection[] {
  if (text.length <= budget) return [];
  const { lines, kept, cited, sectionOf } = linesToKeep(text, items, budget);
  const wanted = cited.length > 0 ? cited : [...lines.keys()];
  const lost = wanted.filter((at) => !kept.has(at) && lines[at]?.text.trim() !== '');
  return [...Map.groupBy(lost, (at) => sectionOf[at] ?? 0)].map(([section, missing]) => ({
    title: t('{p0}（第 {p1}-{p2} 行）', {
      p0: lines[section]?.heading?.text || t('需求原文'),
      p1: (missing[0] ?? 0) + 1,
      p2: (missing.at(-1) ?? 0) + 1,
    }),
    reason: TOO_LONG_FOR_STEPS,
  }));
}

interface KeptLines {
  readonly lines: readonly AnnotatedLine[];
  /** All by index, counted from 0. */
  readonly kept: ReadonlySet<number>;
  /** The lines where the items were said. */
  readonly cited: readonly number[];
  /** Where the section of each line begins. */
  readonly sectionOf: readonly number[];
}

function linesToKeep(text: string, items: readonly RequirementItem[], budget: number): KeptLines {
  const { lines } = annotateLines(text);
  const kept = new Set<number>();
  // A little stays for the marks of gaps.
  let room = Math.max(0, budget - Math.ceil(budget / 50));
  const costOf = (at: number) => (lines[at]?.text.length ?? 0) + 1;
  const take = (at: number) => {
    if (at < 0 || at >= lines.length || kept.has(at) || costOf(at) > room) return;
    kept.add(at);
    room -= costOf(at);
  };

  let section = 0;
  const sectionOf = lines.map(({ heading }, at) => {
    if (heading) section = at;
    return section;
  });
  const bodies = Map.groupBy(lines.keys(), (at) => sectionOf[at] ?? 0);
  const cited = linesOf(items, lines.length);
  for (const [at, { heading, wrapper, text: line }] of lines.entries()) {
    // Whoever does the work finds the files by their paths.
    if (heading || wrapper || withoutAttachments(line).attachments.length > 0) take(at);
  }
  const seen = new Set<number>();
  for (const line of cited) {
    for (let at = line - CONTEXT_LINES; at <= line + CONTEXT_LINES; at++) take(at);
    const start = sectionOf[line] ?? 0;
    if (seen.has(start)) continue;
    seen.add(start);
    const isBody = (at: number) => at > start && !lines[at]?.wrapper && lines[at]?.text.trim() !== '';
    take(bodies.get(start)?.find(isBody) ?? -1);
  }
  // A section helps only as a whole.
  for (const start of new Set([0, ...seen, ...bodies.keys()])) {
    const rest = bodies.get(start)?.filter((at) => !kept.has(at)) ?? [];
    if (rest.reduce((sum, at) => sum + costOf(at), 0) <= room) for (const at of rest) take(at);
  }
  return { lines, kept, cited, sectionOf };
}

/** In the order of the text. */
function linesOf(items: readonly RequirementItem[], count: number): number[] {
  const found = new Set<number>();
  for (const { lineFrom, lineTo = lineFrom } of items.flatMap(({ source }) => source)) {
    if (lineFrom === undefined || lineTo === undefined) continue;
    for (let line = lineFrom; line <= Math.min(lineTo, count); line++) found.add(line - 1);
  }
  return [...found].sort((one, other) => one - other);
}
