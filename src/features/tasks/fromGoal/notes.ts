// What people should know of a task that was just made from their goal: it stands in the task's chat.

import { i18nKey, t } from '../../../base/texts/translate.ts';
import {
  type ChecklistOrigin,
  type OmittedSection,
  type RequirementItem,
  TOO_LONG_FOR_STEPS,
} from '../../../bridge/requests/taskRequirements.ts';
import type { WorkflowDefinition } from '../../workflow/document/definition.ts';
import { planSplitSegments, stepOrder } from './splitHint.ts';

export interface CreatedFromGoal {
  readonly origin: ChecklistOrigin;
  readonly omitted: readonly OmittedSection[];
  /** Ids of items that no step sees to. */
  readonly uncovered: readonly string[];
  /** The whole goal; empty when it couldn't be saved. */
  readonly sourcePath: string;
  /**
   * A task without a workflow comes with an empty list of nodes.
   */
  readonly workflow: Pick<WorkflowDefinition, 'nodes'>;
  readonly items: readonly RequirementItem[];
  /** Names of files that nobody could read. */
  readonly unread: readonly string[];
  /**
   * Already worded for people: they become notes as they are.
   */
  readonly attachmentWarnings: readonly string[];
}

/**
 * Gives the notes in a fixed order, one chat message each, and an empty list when there is nothing
 * to say.
 */
export function creationNotes(made: CreatedFromGoal): readonly string[] {
  const { origin, omitted, uncovered, sourcePath, workflow, items, unread, attachmentWarnings } = made;
  const isPlan = origin === 'plan';
  const segments = isPlan ? planSplitSegments(workflow) : undefined;
  // Two items with no steps and nothing in `uncovered` mean that the check didn't run. Had it run
  // and found no step for them, their ids would be in `uncovered`, which has its own note below.
  const isUnchecked =
    !isPlan && items.length > 0 && uncovered.length === 0 && items.every(({ nodeIds }) => nodeIds.length === 0);
  // Under the origin "fallback", a section left out for another reason than its length stands for
  // a checklist that couldn't be made. One that was too long is still an ordinary omission.
  const isFailed = ({ reason }: OmittedSection) => origin === 'fallback' && reason !== TOO_LONG_FOR_STEPS;
  // One reason is enough for the note, so further failed sections aren't told.
  const [failed] = omitted.filter(isFailed);
  const leftOut = omitted.filter((section) => !isFailed(section));
  // A condition that doesn't hold leaves false or undefined in the list, and the filter at the end
  // takes those out.
  return [
    unread.length > 0 && t('这些附件没能读出内容，步骤是照其余要求安排的：{names}', { names: listOf(unread) }),
    ...attachmentWarnings,
    failed && t('没能从目标里提炼出需求清单（{reason}）。第一次运行时会再试一次。', { reason: failed.reason }),
    isUnchecked && t('还没有核对哪一步负责哪条需求。运行前请看一遍需求清单。'),
    leftOut.length > 0 && omittedNote(leftOut, sourcePath),
    !isPlan &&
      uncovered.length > 0 &&
      t('这些需求还没有步骤负责：{ids}。可以在任务里重新安排步骤，或改需求清单。', { ids: listOf(uncovered) }),
    segments &&
      t('这个任务有 {n} 步，比较长。可以拆成 {parts} 段，分别建任务：{segments}', {
        n: stepOrder(workflow.nodes).length,
        parts: segments.length,
        segments: listOf(
          segments.map(({ first, last, steps }) => t('{first} 到 {last}（{steps} 步）', { first, last, steps })),
        ),
      }),
  ].filter((note) => typeof note === 'string');
}

/**
 * The separator is translated too, as languages differ in it.
 */
const listOf = (names: readonly string[]): string => names.join(t('、'));

const OMITTED = i18nKey('这些部分太长或没能读到，安排步骤时没有用上：{titles}。');

function omittedNote(sections: readonly OmittedSection[], path: string): string {
  const note = t(OMITTED, { titles: listOf(sections.map(({ title }) => title)) });
  return path ? `${note}${t('全文保存在 {path}', { path })}` : note;
}
