// Where a plan wants to be looked at before it goes on, and what must hold there.

import { containsHanText } from '../../../../base/texts/hanText.ts';
import type { PlanDocument, PlanHeading, PlanLine } from './document.ts';
import { clean, plain, withoutSectionNumber } from './markup.ts';
import { tablesIn } from './tables.ts';

export interface PlanMilestone {
  /** "M1", or as the plan has it. */
  readonly id: string;
  readonly title: string;
  /**
   * Empty where the section under the heading has neither points nor table rows; a milestone from
   * a list has exactly one check, its own text.
   */
  readonly checks: readonly string[];
}

/** With the place of its heading. */
export interface PlacedMilestone extends PlanMilestone {
  /**
   * Index of that heading in the document's lines. Milestones from one list share the place of the
   * list's heading.
   */
  readonly at: number;
}

/**
 * The number must be followed by a mark, a blank or the end, so "M1x" is no milestone. The last
 * group is the title and may be empty.
 */
const MILESTONE =
  /^(?:里程碑\s*(?:(\d{1,2})|([A-Z]\d{0,2}))|milestone\s*(\d{1,2})|(M\d{1,2}))(?:\s*[:：.、|｜—–-]\s*|\s+|$)(.*)$/i;
/**
 * Must match the whole title, so a heading that merely mentions milestones is no list.
 */
const LIST_HEADING = /^(?:关键)?里程碑(?:计划|列表|清单|节点)?$|^(?:key )?milestones$/i;

/**
 * Numbers after the word pass through Number, so "Milestone 02: Launch" gives M2 with the title
 * "Launch". Letters and the short form are only put in capitals.
 */
function named(title: string): Pick<PlanMilestone, 'id' | 'title'> | undefined {
  const [, number, letters, english, short, rest] = MILESTONE.exec(withoutSectionNumber(title)) ?? [];
  const count = number ?? english;
  const id = count === undefined ? (letters ?? short)?.toUpperCase() : `M${Number(count)}`;
  return id === undefined ? undefined : { id, title: clean(rest) };
}

export const isMilestoneHeading = ({ text }: PlanHeading): boolean =>
  named(text) !== undefined || LIST_HEADING.test(withoutSectionNumber(text));

/**
 * Takes milestones from headings that name one, and from the lines below a list heading.
 */
export function parseMilestones({ lines, headings }: PlanDocument): readonly PlacedMilestone[] {
  const found = headings.flatMap((heading): PlacedMilestone[] => {
    const milestone = named(heading.text);
    if (!milestone) return [];
    return [{ ...milestone, checks: checksIn(lines, heading.at + 1, heading.end), at: heading.at }];
  });
  const lists = headings.filter(({ text }) => LIST_HEADING.test(withoutSectionNumber(text)));
  // A list heading with milestone headings inside it is passed over, as those were found already
  // and their checks would come back as milestones.
  const listed = lists
    .filter(({ at, end }) => !found.some((one) => one.at > at && one.at < end))
    .flatMap(({ at, end }) => checksIn(lines, at + 1, end).map((text) => ({ at, text })));
  // A list has a milestone in each line: its name, then what must hold.
  return [
    ...found,
    ...listed.map(({ at, text }, place): PlacedMilestone => {
      // Without an id of its own, a line is numbered by its place after the found ones: with two
      // found, the first listed becomes M3.
      const { id = `M${found.length + place + 1}`, title = text } = named(text) ?? {};
      // "M1 上线：落地页能打开" gets the name "上线", while the check keeps all of "上线：落地页能打开". A title that
      // opens with a bracket would leave nothing, so it stays whole.
      const name = title.split(/[：:（(]/, 1)[0]?.trim() || title;
      return { id, title: name, checks: [title], at };
    }),
  ];
}

function checksIn(lines: readonly PlanLine[], from: number, to: number): readonly string[] {
  const rows = tablesIn(lines, from, to).flatMap(({ header, rows }) =>
    rows.flatMap((row): string[] => {
      // The first two cells are joined by a colon and later ones follow in brackets with their
      // column's name: "Launch: 1 May (Owner: Sales)".
      const [first = '', second, ...others] = row.map(clean);
      if (first === '') return [];
      const [colon, open, close] = containsHanText(first) ? ['：', '（', '）'] : [': ', ' (', ')'];
      const more = others.flatMap((cell, at) => {
        const column = header[at + 2];
        return cell === '' ? [] : `${open}${column ? column + colon : ''}${cell}${close}`;
      });
      return [`${first}${second ? colon + second : ''}${more.join('')}`];
    }),
  );
  // Lines within a fence are no points, even with a bullet or number.
  const points = lines.slice(from, to).flatMap(({ text, fence }) => {
    const point = fence ? undefined : /^\s*(?:[-*•]|\d{1,2}[.、)])\s+(.*)$/.exec(text)?.[1];
    return point ? [clean(point)] : [];
  });
  return [...rows, ...points].filter((check) => check !== '');
}

/** Those that the title names, as in "准备（里程碑 1、2）" or "Launch (M3)". */
export function milestonesFor<One extends PlanMilestone>(title: string, all: readonly One[]): readonly One[] {
  const lists = [...title.matchAll(/里程碑\s*([\d\s、,，和及]+)/g)].flatMap(
    ([, numbers = '']) => numbers.match(/\d+/g) ?? [],
  );
  const words = [...title.matchAll(/\bM(\d{1,2})\b/g)].map(([, number]) => number);
  // Number drops leading zeros to fit the ids made above; the result follows the order of `all`,
  // not of the title.
  const ids = new Set([...lists, ...words].map((number) => `M${Number(number)}`));
  return all.filter(({ id }) => ids.has(id));
}

/** "里程碑：方案定稿" within a task. */
export const milestoneLine = (line: string): string | undefined => {
  const words = /^\s*(?:[-*•]\s+)?\*{0,2}(?:里程碑|milestones?)\*{0,2}\s*[：:]\s*(\S.*)$/i.exec(line)?.[1];
  return words && clean(plain(words));
};
