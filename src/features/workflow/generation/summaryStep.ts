// The last step of a generated workflow: the project manager sums up what the others did.

import { t } from '../../../base/texts/translate.ts';
import { PM_ROLE_ID } from '../../conversations/roles/projectManager.ts';
import type { WorkflowNode } from '../document/definition.ts';
import { isPmSummaryNode } from '../document/roles.ts';

/** True when the step had to be put in. */
export function ensurePmSummaryNode(nodes: WorkflowNode[], rng: () => number): boolean {
  const end = nodes.find(({ type }) => type === 'end');
  if (!end || nodes.some(isPmSummaryNode)) return false;
  const id = `wf_pmo_${randomText(rng, 4)}`;
  for (const node of nodes) node.next = node.next.map((next) => (next === end.id ? id : next));
  nodes.splice(nodes.indexOf(end), 0, {
    id,
    type: 'llm_call',
    name: t('项目统筹总结'),
    config: {
      roleId: PM_ROLE_ID,
      candidateRoleIds: [PM_ROLE_ID],
      goal: t('汇总各节点产出，输出本任务的结果总结：① 关键交付物 ② 决策与依据 ③ 遗留风险/待办。简洁、结构化。'),
      mode: 'single',
      isSystemPmo: true,
    },
    next: [end.id],
  });
  return true;
}

/** Small letters and digits. */
export const randomText = (rng: () => number, length: number): string =>
  rng()
    .toString(36)
    .slice(2, 2 + length);
