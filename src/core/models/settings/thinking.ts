// How hard a model thinks: each kind of task has its level, and every level is fitted to what the model can do.

import { ALL_THINKING_LEVELS, type ThinkingLevel } from '../../../bridge/vocabulary/thinking.ts';
import { capabilitiesOf, type ModelCapabilities } from '../catalog/registry.ts';

export const TASK_THINKING_DEFAULTS = {
  single_chat: 'high',
  plan_mode: 'medium',
  workflow_design: 'medium',
  workflow_implement: 'low',
  pm_summary: 'low',
  group_reply: 'off',
  json_output: 'off',
  plain_completion: 'off',
} as const satisfies Record<string, ThinkingLevel>;

export type TaskKind = keyof typeof TASK_THINKING_DEFAULTS;
type Capabilities = Pick<ModelCapabilities, 'reasoning' | 'reasoningLevels'>;

/** A kind that isn't in the table counts as a single chat. */
export function resolveTaskThinkingLevel(taskKind: string, capabilities: Capabilities): ThinkingLevel {
  const isKnown = Object.hasOwn(TASK_THINKING_DEFAULTS, taskKind);
  const wanted = TASK_THINKING_DEFAULTS[isKnown ? (taskKind as TaskKind) : 'single_chat'];
  const supported = supportedLevels(capabilities);
  if (supported.includes(wanted)) return wanted;
  const thinking = supported.filter((level) => level !== 'off');
  return thinking.at(wanted === 'off' || wanted === 'low' ? 0 : -1) ?? 'off';
}

export const taskThinking = (taskKind: string, model: string, provider: string) => ({
  level: resolveTaskThinkingLevel(taskKind, capabilitiesOf(model, provider)),
  source: 'task-default' as const,
});

/** The highest level that the model has up to the wanted one, else its lowest. */
export function clampThinkingLevel(requested: string, capabilities: Capabilities): ThinkingLevel {
  const supported = supportedLevels(capabilities);
  const wanted = ALL_THINKING_LEVELS.find((level) => level === requested) ?? 'medium';
  const upToWanted = ALL_THINKING_LEVELS.slice(0, ALL_THINKING_LEVELS.indexOf(wanted) + 1);
  return supported.findLast((level) => upToWanted.includes(level)) ?? supported[0] ?? 'off';
}

const supportedLevels = ({ reasoning, reasoningLevels }: Capabilities): readonly ThinkingLevel[] =>
  reasoning ? ALL_THINKING_LEVELS.filter((level) => reasoningLevels.includes(level)) : [];

export interface WorkflowNodeText {
  readonly name?: string;
  readonly goal?: string;
  /** The node is the project manager's. */
  readonly isProjectManager?: boolean;
}

const nodeWords: readonly (readonly [RegExp, TaskKind])[] = [
  [
    /实现|编码|写代码|编写代码|修复|部署|发布|上传|投放|剪辑|渲染|\b(?:implement|deploy|publish|upload|render)|\b(?:coding|fix|fixes|fixing)\b/i,
    'workflow_implement',
  ],
  [
    /设计|方案|规划|计划|策划|分析|调研|研究|评审|审查|审核|复盘|架构|需求|文档|大纲|提纲|评估|选题|\b(?:design|analy|research|review|audit|assess|architect|specification|outline|proposal)|\b(?:plan|plans|planning|spec)\b/i,
    'workflow_design',
  ],
  [
    /开发|测试|执行|运行|搭建|安装|生成|制作|\b(?:develop|test|execute|build|generate|create)|\brun\b/i,
    'workflow_implement',
  ],
];

/** The name decides; the goal is only asked when the name says nothing. */
export function classifyWorkflowNodeTask({ name = '', goal = '', isProjectManager }: WorkflowNodeText): TaskKind {
  if (isProjectManager) return 'pm_summary';
  const kinds = [name, goal].map((text) => nodeWords.find(([words]) => words.test(text))?.[1]);
  return kinds.find(Boolean) ?? 'workflow_implement';
}
