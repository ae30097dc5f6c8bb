// Tells an employee where its step stands in the workflow: who comes before and after it, what it gets, what it must hand on.

import { t } from '../../../base/texts/translate.ts';
import type { PipelineStep, StepContext } from '../engine/executors.ts';

/** Shorter words may stand in the goal by chance. */
const MIN_QUOTED_TRIGGER = 40;

export interface StepBrief {
  /** What this step is to do. */
  readonly goal: string;
  /** The words with which the run was started. */
  readonly triggerMessage: string;
  /** The employee's name. */
  readonly roleName: string;
  /** The goal holds those words already. Without it that is looked up. */
  readonly triggerInGoal?: boolean | undefined;
  /** The names of its colleagues. */
  readonly roleLabel?: ((roleId: string) => string) | undefined;
}

type BriefedStep = Pick<StepContext, 'workflowName' | 'nodeName' | 'step' | 'pipeline' | 'prev' | 'next'>;

const MARKS: Readonly<Record<PipelineStep['status'], string>> = { done: '✓', current: '▶', pending: '○' };

export function buildStepBriefing(step: BriefedStep | undefined, brief: StepBrief): string {
  const { goal, roleLabel = (roleId) => roleId, roleName, triggerMessage } = brief;
  if (!step) {
    return t(
      '———\n你的任务（节点目标）：{goal}\n本次触发需求：{triggerMessage}\n（轮到你了 {roleName}，基于群聊上下文完成你这一步；你的输出 = 你在群里的发言。）',
      { goal, triggerMessage, roleName },
    );
  }
  const { next, nodeName, pipeline, prev, workflowName } = step;
  const ofRole = (roleId: string | undefined) => (roleId ? t('（{p0} 负责）', { p0: roleLabel(roleId) }) : '');
  const trigger = triggerMessage.trim();
  const isQuoted = brief.triggerInGoal ?? (trigger.length >= MIN_QUOTED_TRIGGER && goal.includes(trigger));
  return [
    t('═══════════ 工作简报 ═══════════'),
    t('工作流：{workflowName}', { workflowName }),
    t('你这一步：「{nodeName}」（第 {p0} 步 / 共 {p1} 步） · 负责人：{roleName}', {
      nodeName,
      p0: step.step.index,
      p1: step.step.total,
      roleName,
    }),
    '',
    t('【流水线全貌】'),
    ...pipeline.map(({ idx, name, roleId, status }) => {
      const here = status === 'current' ? t('  ← 你在这') : '';
      return `  ${MARKS[status]} ${idx}. ${name}${roleId ? ` [${roleLabel(roleId)}]` : ''}${here}`;
    }),
    '',
    ...(prev
      ? [
          t('【上一棒交接】'),
          t('上一步「{p0}」{p1} 的产出：', { p0: prev.nodeName, p1: ofRole(prev.roleId) }),
          prev.outputPreview || t('（产出为空，按 triggerMessage 自己起头）'),
        ]
      : [t('【上一棒交接】你是首棒，从用户原始需求起头。')]),
    '',
    ...(next
      ? [
          t('【下一棒接力】'),
          t('下一步「{p0}」{p1} 需要你给的产出做：', { p0: next.nodeName, p1: ofRole(next.roleId) }),
          `  ${next.expectedInputHint || t('（按下游 goal 自行判断；至少给清晰、结构化、可直接消费的交付物）')}`,
          t('你的产出必须让下一步能直接拿去用，别只写建议、思路或方向。'),
        ]
      : [t('【下一棒接力】你是末棒，输出 = 整条工作流的最终交付物，要 self-contained。')]),
    '',
    ...(isQuoted ? [] : [t('【本次触发需求（用户原话）】'), triggerMessage || t('（无）'), '']),
    t('【你这一步要做的事】'),
    goal || nodeName,
    '',
    t('轮到你了，{roleName}。直接给最终交付物，不要反问、不要二选一。', { roleName }),
    t(
      '给用户看的内容里不要出现内部用语（工作简报、首棒、末棒、上一棒、下一棒、节点、工作流目录）；提到附件时写它的名字，提到文件时写文件名和保存位置。',
    ),
    '═══════════════════════════════',
  ].join('\n');
}
