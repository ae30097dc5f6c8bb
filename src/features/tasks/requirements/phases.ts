// Shares a request that demands much among several tasks, in the order of its text and preferably where a section begins.

import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import type { RequirementItem } from '../../../bridge/requests/taskRequirements.ts';
import { isCheck } from '../../workflow/requirements/coverage.ts';
import { REQUIREMENT_LAYER_THRESHOLD } from '../../workflow/requirements/limits.ts';
import type { LineRange } from '../../workflow/requirements/merge.ts';
import { firstLine } from '../../workflow/requirements/sameItems.ts';
import { requirementUnits } from './units.ts';

const TITLE_MAX = 60;
const GOAL_MAX = 400;
/** Neighbours with fewer items than this are one task. */
const WORTH_A_TASK = REQUIREMENT_LAYER_THRESHOLD / 2;

export interface Phase {
  /** The first heading in it; empty without one, and where there is only one phase. */
  readonly title: string;
  /** The other headings. */
  readonly goal: string;
  /** The demands that it sees to. */
  readonly itemIds: readonly string[];
}

export function splitIntoPhases(text: string, items: readonly RequirementItem[]): Phase[] {
  const { units, sectionOf, heading } = requirementUnits(text);
  if (units.length <= REQUIREMENT_LAYER_THRESHOLD) {
    return [{ title: '', goal: '', itemIds: items.map(({ id }) => id) }];
  }
  const sections = units.map((line) => sectionOf[line] ?? -1);
  const cuts = cutPoints(
    units.map(() => true),
    sections.map((section, at) => at > 0 && section !== sections[at - 1]),
    Math.ceil(units.length / REQUIREMENT_LAYER_THRESHOLD),
    REQUIREMENT_LAYER_THRESHOLD,
  );
  const starts = [0, ...cuts];
  const ends = [...cuts, units.length];
  const itemIds = starts.map((): string[] => []);
  const lastLines = ends.map((end) => units[end - 1] ?? 0);
  let phase = 0;
  for (const item of items) {
    const line = firstLine(item);
    if (line < Number.MAX_SAFE_INTEGER) {
      const found = lastLines.findIndex((last) => last >= line - 1);
      phase = found < 0 ? starts.length - 1 : found;
    }
    itemIds[phase]?.push(item.id);
  }
  return starts.map((start, at) => {
    const headings = [...new Set(sections.slice(start, ends[at]).map(heading))].filter((words) => words !== '');
    const [title = '', ...others] = headings;
    return {
      title: headOf(title, TITLE_MAX),
      goal: headOf(others.join(t('、')), GOAL_MAX),
      itemIds: itemIds[at] ?? [],
    };
  });
}

/**
 * Where the second and each further of `parts` begins, none with more than `cap` counted places. Even parts are best, but a
 * boundary nearby wins. Fewer cuts when there is no other way.
 */
export function cutPoints(
  counted: readonly boolean[],
  boundaries: readonly boolean[],
  parts: number,
  cap: number,
): number[] {
  let sum = 0;
  /** How many are counted before each place. */
  const before = counted.map((isCounted) => (isCounted ? sum++ : sum));
  const bonus = Math.floor(cap / 4);
  const cuts: number[] = [];
  for (let cut = 1, previous = 0; cut < parts; cut++) {
    const ideal = Math.round((cut * sum) / parts);
    const from = before[previous] ?? 0;
    const left = parts - cut;
    let best: { readonly at: number; readonly score: number; readonly isBoundary: boolean } | undefined;
    for (let at = previous + 1; at < counted.length; at++) {
      const here = before[at] ?? 0;
      const closes = here - from;
      const remains = sum - here;
      if (closes > cap) break;
      if (!counted[at] || closes < 1 || remains < left || remains > left * cap) continue;
      const isBoundary = boundaries[at] === true;
      const score = Math.abs(here - ideal) - (isBoundary ? bonus : 0);
      if (!best || score < best.score || (score === best.score && isBoundary && !best.isBoundary)) {
        best = { at, score, isBoundary };
      }
    }
    if (!best) break;
    cuts.push(best.at);
    previous = best.at;
  }
  return cuts;
}

/** Long texts may hold few demands: a phase without any is no task, and a few don't need one of their own. */
export function joinSmallPhases(phases: readonly Phase[]): Phase[] {
  const joined: Phase[] = [];
  for (const phase of phases) {
    const last = joined.at(-1);
    const counts = last ? [last.itemIds.length, phase.itemIds.length] : [];
    if (last && (counts.includes(0) || last.itemIds.length + phase.itemIds.length < WORTH_A_TASK)) {
      joined[joined.length - 1] = together(last, phase);
    } else joined.push(phase);
  }
  return joined;
}

/** Headings without demands name nothing that is to be done. */
function together(one: Phase, other: Phase): Phase {
  if (one.itemIds.length === 0) return other;
  if (other.itemIds.length === 0) return one;
  const [title = '', ...others] = [one.title, one.goal, other.title, other.goal].filter((words) => words !== '');
  return { title, goal: headOf(others.join(t('、')), GOAL_MAX), itemIds: [...one.itemIds, ...other.itemIds] };
}

/**
 * Gives every phase the limits that hold for all of the work: those that stand beside the lists of a request and below no
 * heading, such as "at most three pages" at its end, and those that people added later.
 */
export function shareLimits(
  phases: readonly Phase[],
  text: string,
  items: readonly RequirementItem[],
  later?: LineRange,
): Phase[] {
  const { units, sectionOf } = requirementUnits(text);
  const isForAll = (line: number) =>
    (later && line >= later.from && line <= later.to) || (sectionOf[line - 1] === -1 && !units.includes(line - 1));
  const limits = items
    .filter(
      (item) => isCheck(item) && item.source.some(({ doc, lineFrom = 0 }) => doc === 'trigger' && isForAll(lineFrom)),
    )
    .map(({ id }) => id);
  return phases.map((phase) => ({ ...phase, itemIds: [...new Set([...phase.itemIds, ...limits])] }));
}
