// Keeps each part of a step's message within its share of what the employee's model takes at once. The whole text lies in the
// run's folder then, and the group learns of it once.

import { t } from '../../../base/texts/translate.ts';
import { fitOversizeInput } from '../../../core/models/calls/oversizeInput.ts';
import { inputBudgetChars } from '../../../core/models/calls/tokenEstimate.ts';
import type { Attempt } from './attempt.ts';

export interface MessagePart {
  readonly roleId: string;
  readonly model: string | undefined;
  /** Of all that the model takes. */
  readonly share: number;
  /** Begins the name of the file. */
  readonly label: string;
  readonly nodeId: string;
  /** What people call it. */
  readonly what: string;
}

export function fitPart(attempt: Attempt, text: string, part: MessagePart): string {
  const { label, model, nodeId, roleId, share, what } = part;
  const brain = attempt.needs.resolveBrainForRole(roleId);
  const budgetChars = Math.floor(inputBudgetChars(model ? { ...brain, model } : brain) * share);
  const fitted = fitOversizeInput(text, { budgetChars, spillDir: attempt.runFolder, label });
  const { spilled } = fitted;
  if (!spilled) return text;
  const { path, totalChars } = spilled;
  attempt.needs.log.warn('groupRelay', '节点简报里的大段内容超出模型一次能接收的量，全文已另存、只发头尾', {
    ...{ runId: attempt.runId, nodeId, label, totalChars, budgetChars, path },
  });
  if (attempt.isNewNotice(`${label}:${path ?? totalChars}`)) tellGroup(attempt, nodeId, { what, path, totalChars });
  return fitted.text;
}

function tellGroup(
  attempt: Attempt,
  nodeId: string,
  { path, totalChars, what }: { readonly what: string; readonly path: string | undefined; readonly totalChars: number },
): void {
  const values = { p0: what, p1: totalChars, p2: path };
  const content = path
    ? t('{p0}共 {p1} 字，超出模型一次能读的量：只给了开头和结尾，全文在 {p2}，员工需要时会去读。', values)
    : t('{p0}共 {p1} 字，超出模型一次能读的量：只给了开头和结尾。', values);
  try {
    attempt.say(nodeId, { speakerId: 'system', speakerName: t('系统'), kind: 'system', content });
  } catch {
    // The step goes on without the note.
  }
}
