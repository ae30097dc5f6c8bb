// What a run will ask people for, told when it begins, so that nobody is surprised at step twelve.

import { t } from '../../../base/texts/translate.ts';
import { checkRequirement, type DependencyServices, requirementLabel } from '../../set-up/requirements/check.ts';
import { requirementsForNode } from '../../set-up/requirements/ofStep.ts';
import { nameOf, type WorkflowNode } from '../../workflow/document/definition.ts';
import { isPmSummaryNode } from '../../workflow/document/roles.ts';

/** Nothing when no step lacks anything. */
export async function summarizeRunRequirements(
  nodes: readonly WorkflowNode[],
  services: DependencyServices,
): Promise<string | undefined> {
  const asked: string[] = [];
  const provided = new Set<string>();
  for (const node of nodes.filter((one) => one.type !== 'start' && one.type !== 'end' && !isPmSummaryNode(one))) {
    for (const requirement of requirementsForNode(node)) {
      // The step itself finds out in time.
      const { state } = await checkRequirement(services, requirement).catch(() => ({ state: 'ok' }) as const);
      const label = requirementLabel(services, requirement);
      if (state === 'auto') provided.add(label);
      else if (state !== 'ok') asked.push(t('「{p0}」要{p1}', { p0: nameOf(node), p1: label }));
    }
  }
  const p0 = asked.join(t('；'));
  const lines = [
    asked.length > 0 && t('这次运行有几步要你补充：{p0}。轮到它们时会在这里向你要，其它步骤照常进行。', { p0 }),
    provided.size > 0 && t('另有 {p0} 会由系统在用到前自动补上。', { p0: [...provided].join(t('、')) }),
  ];
  return lines.filter(Boolean).join('\n') || undefined;
}
