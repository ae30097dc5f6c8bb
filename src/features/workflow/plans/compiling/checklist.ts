// What a written plan demands of one of its tasks, point by point, with the steps that see to it.

import { record } from '../../../../base/loose.ts';
import { t } from '../../../../base/texts/translate.ts';
import type { RequirementItem, RequirementKind } from '../../../../bridge/requests/taskRequirements.ts';
import type { WorkflowDefinition } from '../../document/definition.ts';
import { fieldKind } from '../reading/fields.ts';
import { plain, withoutSectionNumber } from '../reading/markup.ts';
import type { ExplicitPlan } from '../reading/plan.ts';
import type { PlanNode } from '../reading/steps.ts';
import { gateIdOf } from './gates.ts';

/**
 * Goes through the steps, the milestones, the sections and at last the contract of the plan. Ids
 * are given in that order, so moving a block renumbers what follows it. A place without a task
 * gives an empty list.
 */
export function planChecklistItems(
  plan: ExplicitPlan,
  taskIndex: number,
  { nodes }: Pick<WorkflowDefinition, 'nodes'>,
): readonly RequirementItem[] {
  const task = plan.tasks[taskIndex];
  if (!task) return [];
  const items: RequirementItem[] = [];
  const add = (kind: RequirementKind, text: string, section: string, nodeIds: readonly string[]) => {
    // Taken from the length before the push: the first item is R001, the tenth R010.
    const id = `R${String(items.length + 1).padStart(3, '0')}`;
    items.push({ id, kind, text, priority: 'must', source: [{ doc: 'plan', section }], nodeIds });
  };
  const numOf = (config: unknown) => record(record(config).plan).ref;
  // Several workflow steps may carry the same plan number in config.plan.ref; all their ids are
  // listed.
  const stepsOf = ({ num }: PlanNode) => nodes.filter(({ config }) => numOf(config) === num).map(({ id }) => id);
  // Demands on the whole task go to these. Confirmations, start and end stay out by their type,
  // other llm_call steps because they carry no plan number.
  const workers = nodes.filter(({ type, config }) => type === 'llm_call' && numOf(config) !== undefined);
  const everyone = workers.map(({ id }) => id);

  for (const node of task.nodes) {
    const { num, name, fields, deliverable, acceptance, customerInputs } = node;
    const p0 = `${num} ${name}`.trim();
    const goal = plain(fields.find(({ key }) => fieldKind(key) === 'goal')?.value);
    const own = stepsOf(node);
    add('need', goal ? t('{p0}：{p1}', { p0, p1: goal }) : p0, num, own);
    if (deliverable) add('deliverable', t('{p0}：{p1}', { p0, p1: deliverable }), num, own);
    if (acceptance) add('acceptance', t('{p0}：{p1}', { p0, p1: acceptance }), num, own);
    for (const p1 of customerInputs) add('constraint', t('{p0}：需要客户提供 {p1}', { p0, p1 }), num, own);
  }
  for (const milestone of task.milestones) {
    const gateId = gateIdOf(milestone);
    // gateOf may have had to pick another id when the first was taken, so a number at the end is
    // cut before comparing: sgate_M1_2 counts as sgate_M1. The lookbehind leaves sgate_1 whole.
    const gates = nodes.filter(
      ({ type, id }) => type === 'human_confirm' && id.replace(/(?<=^sgate_.+)_\d+$/, '') === gateId,
    );
    // The exact id goes first, because a milestone's own id may end in a number too: for M1.2 the
    // cut above would miss sgate_M1_2. Without a gate the checks are still listed, with no step.
    const gate = nodes.find(({ id }) => id === gateId) ?? gates[0];
    for (const check of milestone.checks) add('acceptance', check, milestone.id, gate ? [gate.id] : []);
  }
  const section = task.id || task.title;
  const {
    constraints = '',
    materials = '',
    outputs = '',
    upstream = '',
    goal = '',
    closing = '',
  } = task.sections ?? {};
  for (const text of [constraints, materials, outputs, upstream]) if (text) add('constraint', text, section, everyone);
  const last = task.nodes.at(-1);
  // Goal and closing words concern the finished result, so they go to the last planned step. A
  // task without steps keeps them with no ids.
  const lastSteps = last ? stepsOf(last) : [];
  if (goal) add('need', goal, section, lastSteps);
  if (closing) add('constraint', closing, section, lastSteps);
  if (plan.contract) {
    // Only the first line is used, without its number: 一、数据契约 becomes 数据契约, which names the source
    // as well.
    const p0 = withoutSectionNumber(plain(plan.contract.split('\n', 1)[0]));
    add('constraint', t('按方案「{p0}」一节统一存放目录和文件名，任务之间照它交接', { p0 }), p0, everyone);
  }
  return items;
}
