// What a task of a plan says beside its steps.

import type { PlanHeading, PlanLine } from './document.ts';
import { pairIn } from './fields.ts';
import { clean, plain, withoutSectionNumber } from './markup.ts';
import { milestoneLine } from './milestones.ts';
import { isStepColumn, type PlanNode } from './steps.ts';

export const SECTION_NAMES = ['goal', 'constraints', 'materials', 'outputs', 'upstream', 'closing'] as const;
export type TaskSections = Readonly<Record<(typeof SECTION_NAMES)[number], string>>;

const SECTIONS: readonly (readonly [keyof TaskSections, RegExp])[] = [
  ['goal', /^(?:(?:任务|阶段)?目标|goals?|objectives?)$/i],
  ['constraints', /^(?:约束|约束条件|要求|限制|注意事项|constraints|requirements)$/i],
  ['materials', /^(?:材料|资料|所需材料|materials|inputs)$/i],
  ['outputs', /^(?:产出物?|交付物?|输出|成果|outputs?|deliverables?)$/i],
  ['upstream', /^(?:上游|承接上游|上游输入|upstream)$/i],
  ['closing', /^(?:收尾|收尾要求|closing|wrap-?up)$/i],
];
/**
 * The pattern must fit the whole heading once its markup and number are gone, so "目标" is a goal
 * but "目标客户" is not.
 */
export const sectionKind = (words: string): keyof TaskSections | undefined =>
  SECTIONS.find(([, known]) => known.test(withoutSectionNumber(plain(words))))?.[0];

/** Lines of a task that neither its steps nor `said` hold: they must not get lost. */
export function unread(lines: readonly PlanLine[], nodes: readonly PlanNode[], said: string): readonly string[] {
  const steps = nodes.flatMap(({ num, name, fields, notes }) => [
    ...[num, name, ...notes],
    ...fields.flatMap(({ key, value }) => [key, plain(value)]),
  ]);
  // Without whitespace, words still match where a step spaces or wraps them differently. The match
  // is by substring, so a short cell counts as known wherever its characters occur.
  const known = [...steps, said].join('\n').replace(/\s+/g, '');
  const isKnown = (words: string) => known.includes(words.replace(/\s+/g, ''));
  return lines
    .filter(({ text }) => !milestoneLine(text) && !/^\s*(?:```|~~~|-{3,}\s*$|\|[\s|:-]+$)/.test(text))
    .map(({ text }) => clean(text.replace(/^\s*(?:[-*•>]\s*)+/, '')))
    .filter((text) => {
      // A step's label, such as "步骤3：", is taken off for the comparison only; the line comes back
      // with it.
      const words = withoutSectionNumber(text.replace(/【[^【】]*】/g, '')).replace(
        /^(?:步骤|第|step)\s*[\d一二三四五六七八九十]+\s*步?\s*[:：.]?/i,
        '',
      );
      // One unknown cell is enough to keep the whole line. Of a key with a value, only the value
      // is looked up.
      return words
        .split('|')
        .some((cell) => cell.trim() !== '' && !isStepColumn(cell.trim()) && !isKnown(pairIn(cell)?.value ?? cell));
    });
}

/** The lines before the steps. */
export function introOf(lines: readonly PlanLine[]): readonly string[] {
  // The first table row, bullet, numbered line or step word ends the intro. A year such as "2024"
  // doesn't, since at most two digits may lead. If nothing fits, all lines are intro; if the first
  // line fits, none is.
  const first = lines.findIndex(({ text }) =>
    /^\s*(?:\||[-*•]\s|[（(][\d一二三四五六七八九十]{1,3}[)）]|\d{1,2}(?:\.\d+)*[.、)）\s]|[①-⑳]|步骤|step\s*\d)/i.test(
      text,
    ),
  );
  return lines
    .slice(0, first < 0 ? lines.length : first)
    .filter(({ text }) => !milestoneLine(text) && !/^\s*(?:```|~~~|-{3,}\s*$)/.test(text))
    .map(({ text }) => clean(text.replace(/^\s*>\s?/, '')))
    .filter((text) => text !== '');
}

export function sectionsOf(
  lines: readonly PlanLine[],
  headings: readonly PlanHeading[],
  intro: readonly string[],
): TaskSections | undefined {
  // Each section starts empty, which is what lets the cast at the end hold.
  const found: Record<string, string> = Object.fromEntries(SECTION_NAMES.map((name) => [name, '']));
  // Skips unknown names and empty text. A section that comes twice keeps both texts, one below the
  // other.
  const add = (name: string | undefined, text: string) => {
    if (name && text) found[name] = [found[name], text].filter(Boolean).join('\n');
  };
  for (const { text, at, end } of headings) {
    const own = lines.slice(at + 1, end).map((line) => clean(line.text));
    add(sectionKind(text), own.filter((line) => line !== '').join('\n'));
  }
  // Runs after the headings, so what stands below a heading precedes a pair of the same kind:
  // "目标：上线" adds "上线" to the goal's end.
  for (const pair of intro.flatMap((line) => pairIn(line) ?? [])) add(sectionKind(pair.key), pair.value);
  return Object.values(found).some(Boolean) ? (found as TaskSections) : undefined;
}
