// Takes a person's answer to what a run asks. A run that waited when the application ended first goes on and asks again.

import { setTimeout as wait } from 'node:timers/promises';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { CardAnswered } from '../../../bridge/requests/taskRuns.ts';
import { executorsFor } from './attempts.ts';
import { type ConfirmationAnswer, confirmationKey } from './confirmations.ts';
import type { OwnWorkflows } from './ownWorkflows.ts';

const ASKS_AGAIN_WITHIN_MS = 15_000;

export async function respondWorkflowConfirm(own: OwnWorkflows, answer: ConfirmationAnswer): Promise<CardAnswered> {
  const { approved, nodeId, reply = '', runId, selectedOption } = answer;
  await askAgain(own, runId);
  if (!own.confirmations.answer(answer)) {
    own.needs.notices.questionClosed(confirmationKey(runId, nodeId));
    return { ok: false, stale: true };
  }
  const facts = { runId, nodeId, hasReply: reply.trim() !== '', option: selectedOption };
  own.needs.log.info('workflow', approved ? '人工确认已通过' : '人工确认已退回', facts);
  return { ok: true };
}

/** For a run that waited for a person when the application ended; with others nothing happens. */
export async function askAgain(own: OwnWorkflows, runId: string): Promise<void> {
  const { confirmations, engine, needs } = own;
  const run = await own.run(runId);
  const isLive = engine.getActiveRuns().some(({ id }) => id === runId);
  const workflow = run?.status === 'waiting_human' && !isLive && own.store.get(run.workflowId);
  if (!workflow) return;
  const asked = confirmations.whenAsked(runId);
  try {
    const executors = executorsFor(needs, own, workflow, () => runId, run.checkpoint?.variables ?? {});
    await engine.resumeWaitingRun(workflow, runId, executors);
    await Promise.race([asked, wait(ASKS_AGAIN_WITHIN_MS, undefined, { ref: false })]);
    needs.log.info('workflow', '重启后确认卡已续跑恢复', { runId });
  } catch (error) {
    needs.log.warn('workflow', '续跑 waiting_human run 失败', { runId, error: messageOf(error) });
  }
}
