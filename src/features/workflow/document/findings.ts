// What the check of a workflow says: each finding names its step, what is wrong and how it is mended.

import { t } from '../../../base/texts/translate.ts';

export interface WorkflowCompileError {
  /** Nothing when it concerns the whole workflow. */
  readonly nodeId?: string;
  readonly code: string;
  readonly message: string;
  readonly fix: string;
  /** An error keeps the workflow from being saved and run. */
  readonly level: 'error' | 'warning';
  /** "authenticity": people might get numbers or words that nobody found out. */
  readonly category: 'structure' | 'authenticity' | 'capacity';
}

const MAX_LISTED = 5;

export function formatCompileErrors(
  findings: readonly Pick<WorkflowCompileError, 'message' | 'fix'>[],
  max = MAX_LISTED,
): string {
  const lines = findings
    .slice(0, max)
    .map(({ message, fix }, at) => `${at + 1}. ${message}${t('（修法：{p0}）', { p0: fix })}`);
  if (findings.length > max) lines.push(t('……另有 {p0} 处', { p0: findings.length - max }));
  return `${t('工作流没通过检查，不能保存或运行：')}\n${lines.join('\n')}`;
}
