// What somebody says in a task's chat while its run goes on, or waits for them since before the last start: the answer to the
// one open card, else a remark that those at work follow.

import { CodedError } from '../../base/codedError.ts';
import { t } from '../../base/texts/translate.ts';
import { severalCards } from '../conversations/commands/control.ts';
import type { TasksAtWork } from '../conversations/tasksAtWork.ts';
import type { RunOrchestrator } from './orchestrator.ts';

export const tasksAtWork = (runs: RunOrchestrator): TasksAtWork => ({
  cancel: (runId) => runs.cancel(runId),
  async cancelRunOfTask(taskId) {
    const runId = runs.getActiveRunIdForTask(taskId);
    return runId && (await runs.cancel(runId)).ok ? runId : undefined;
  },
  getPendingHumanConfirmKey: (runId) => runs.cards.getPendingHumanConfirmKey(runId),
  respondHumanConfirmWithReply: (runId, message) => runs.cards.respondHumanConfirmWithReply(runId, message),
  interject: (request) => runs.interject(request),
  async hearInChat(taskId, words) {
    const runId = runs.getActiveRunIdForTask(taskId);
    const answer = runId
      ? runs.cards.respondHumanConfirmWithReply(runId, words)
      : await runs.cards.respondParkedChoiceForTask(taskId, words);
    if (answer.ok) {
      runs.get(runId ?? runs.getActiveRunIdForTask(taskId) ?? '')?.keepWords(words);
      return true;
    }
    if (answer.ambiguous) throw new CodedError('CARD_AMBIGUOUS', severalCards());
    if (runId) return (await runs.interject({ runId, message: words })).ok;
    if (answer.undecided) {
      throw new CodedError('CARD_UNDECIDED', t('任务在等你确认一件重要的事，请明确回复同意或拒绝，或者在确认卡上选择'));
    }
    return false;
  },
  withRealData: (lines) =>
    Promise.all(lines.map((line) => (line.runId ? runs.reading().restoreMasked(line.runId, line) : line))),
});
