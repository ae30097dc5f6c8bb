// A question of a run has waited for long: people hear of it again.

import { t } from '../../base/texts/translate.ts';
import { nameOf, type WorkflowNode } from '../workflow/document/definition.ts';
import { cardKey } from './cards/cardIo.ts';
import type { RunCardsNeeds } from './cards/needs.ts';
import type { TaskRun } from './taskRun.ts';

/**
 * Repeats a question to people along two ways. The run's event goes out whether or not there is a
 * chat, while the notice needs one to belong to, so it comes second.
 */
export interface Reminder {
  readonly kind: 'remind' | 'escalate';
  /** Who is to see to it now. */
  readonly escalateTo: string | undefined;
  readonly question: string;
}

export function remind(
  notices: RunCardsNeeds['notices'],
  run: TaskRun,
  node: WorkflowNode,
  { escalateTo, kind, question }: Reminder,
): void {
  const { conversationId, progress, runId, taskName } = run;
  const nodeName = nameOf(node);
  run.emit({
    ...{ kind: 'human-reminder', nodeId: node.id, nodeName, nodeStates: progress.nodeStates },
    reminder: { kind, question, ...(escalateTo && { escalateTo }) },
  });
  if (!conversationId) return;
  // Used only in an escalated title; a plain reminder bears the task's name alone, even when
  // `escalateTo` is set.
  const p1 = escalateTo ? t('（{p0}）', { p0: escalateTo }) : '';
  const title = kind === 'escalate' ? t('{p0} · 等待确认已升级{p1}', { p0: taskName, p1 }) : taskName;
  const requestId = cardKey(runId, node.id);
  // An empty question gives way to the step's name here, whereas the event above carries it as it
  // came.
  notices.notifyTaskQuestion({ conversationId, requestId, runId, title, question: question || nodeName, remind: true });
}
