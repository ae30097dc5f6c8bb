// Before many helpers begin, a person says whether it is worth it.

import { t } from '../../../base/texts/translate.ts';
import { nameOf } from '../document/definition.ts';
import { askPerson } from '../steps/questions.ts';
import { estimateScaleOutTokens } from './limits.ts';
import { memoryOf, remember } from './memory.ts';
import type { WorkPlan } from './plan.ts';
import { stagesOf, type Team } from './team.ts';

const USUAL_GATE = { maxTokens: 400_000, maxHelpers: 8 };

/** False when the employee is to do the step alone. Who was asked once isn't asked again by a later attempt. */
export async function confirmCost(team: Team, { task, shards }: WorkPlan): Promise<boolean> {
  const { step, line, cap, helper } = team;
  const { live, node } = step;
  const { maxTokens, maxHelpers } = { ...USUAL_GATE, ...live.home.configuration.scaleOutCostGate };
  const tokens = estimateScaleOutTokens(shards, task.length, helper.persona.length, stagesOf(team));
  const helpers = Math.min(cap, shards.length);
  if (tokens <= maxTokens && helpers <= maxHelpers) return true;
  const { isApproved: before } = memoryOf(step);
  if (before !== undefined) return before;
  const p3 = (Math.ceil(tokens / 1000) * 1000).toLocaleString('en-US');
  const question = t('「{p0}」要派最多 {p1} 个分身并行处理 {p2} 个分片，预计约 {p3} token。继续？', {
    ...{ p0: nameOf(node), p1: helpers, p2: shards.length, p3 },
  });
  const card = {
    approveLabel: t('派分身并行'),
    rejectLabel: t('一个人做'),
    approveEffect: t('按上面的规模并行处理'),
    rejectEffect: t('不扩编，由主员工一个人按顺序做'),
    inputSnapshot: {},
  };
  let isApproved: boolean;
  try {
    // Others may have the seat meanwhile.
    ({ approved: isApproved } = await live.withoutSeats(
      node,
      () => askPerson(step, question, card, line.signal),
      undefined,
      line.signal,
    ));
  } catch (error) {
    if (live.isStopped) throw new Error(t('工作流已取消'));
    throw error;
  }
  live.run.currentNodeId = node.id;
  live.emit('node:entered', { node, inputSnapshot: live.snapshot() });
  await remember(team, { isApproved });
  return isApproved;
}
