// Milestones of a task become confirmations: a person goes through what must hold before the next steps begin.

import { t } from '../../../../base/texts/translate.ts';
import type { WorkflowNode } from '../../document/definition.ts';
import { freeName } from '../../document/freeName.ts';
import type { PlanMilestone } from '../reading/milestones.ts';
import { reviewLabels, type Segment } from './steps.ts';

/** "退回 2.1", "back to step 3". */
const REWORK = /(?:退回|返回|回到|重做|back to|redo)\s*(?:步骤|节点|第|step)?\s*(\d+(?:[.．]\d+)*)/gi;

export interface ReworkTarget {
  readonly check: string;
  /** The step that does it again. */
  readonly nodeId: string;
}

/**
 * A run of other characters becomes one underscore: M1.2 gives sgate_M1_2, and so would M1-2,
 * hence freeName in gateOf. The checklist derives the id again to find the gate, so both must keep
 * using this function.
 */
export const gateIdOf = ({ id }: Pick<PlanMilestone, 'id'>): string => `sgate_${id.replaceAll(/[^A-Za-z\d]+/g, '_')}`;

export const milestoneName = ({ id, title }: PlanMilestone): string => `${id} ${title}`.trim();

export function gateOf(milestone: PlanMilestone, segments: readonly Segment[], taken: Set<string>): WorkflowNode {
  const p0 = milestoneName(milestone);
  const id = freeName(gateIdOf(milestone), taken);
  taken.add(id);
  // Rework goes to the first node of a segment, so the step is done again from its beginning. All
  // segments are searched, not only those since the last gate.
  const rework = reworkTargetsOf(milestone.checks, (num) => segments.find((one) => one.num === num)?.nodes[0].id);
  const goal = t('里程碑闸门 {p0}：逐项核对下面的检查项，全部达标才放行到下一个任务；不达标退回整改。', { p0 });
  return {
    ...{ id, type: 'human_confirm', name: t('里程碑闸门 {p0}', { p0 }), next: [] },
    config: {
      question: [goal, ...milestone.checks.map((check) => `- ${check}`)].join('\n'),
      ...reviewLabels(),
      ...(rework.length > 0 && { reworkTargets: rework }),
    },
  };
}

/**
 * A check that names no step, or one that `nodeOfNum` doesn't know, yields no target.
 */
export function reworkTargetsOf(
  checks: readonly string[],
  nodeOfNum: (num: string) => string | undefined,
): readonly ReworkTarget[] {
  const targets = new Map<string, ReworkTarget>();
  for (const text of checks) {
    // "资料：缺了就退回 1.1" gives 资料. An ordinary colon needs a blank behind it, so a time like 10:30
    // isn't split. If nothing stands before the colon, the whole text is the label.
    const check = (text.split(/：|: /, 1)[0] ?? '').trim() || text;
    for (const [, num = ''] of text.matchAll(REWORK)) {
      const nodeId = nodeOfNum(num.replaceAll('．', '.'));
      // Keyed by step and label: the same step named twice in a check counts once, while two steps
      // in one check give two targets.
      if (nodeId) targets.set(`${nodeId} ${check}`, { check, nodeId });
    }
  }
  return [...targets.values()];
}

/** For each milestone the place of the step that it follows: the last ones close the last stages. */
export function gatePlaces(segments: readonly Pick<Segment, 'num'>[], count: number): readonly number[] {
  // The part before the first dot: 2.1.3 belongs to stage 2.
  const stageOf = ({ num }: Pick<Segment, 'num'>) => num.split('.', 1)[0];
  const stages = [...new Set(segments.map(stageOf))];
  return Array.from({ length: count }, (_, at) => {
    // With stages 1, 2 and 3 and two milestones, these close 2 and 3, and stage 1 has none. If
    // there are more milestones than stages, all of them go behind the last stage.
    const stage = stages.length >= count ? stages[stages.length - count + at] : stages.at(-1);
    const place = segments.findLastIndex((segment) => stageOf(segment) === stage);
    // Without any steps this gives -1, a place that the loop in `linked` never reaches.
    return place < 0 ? segments.length - 1 : place;
  });
}
