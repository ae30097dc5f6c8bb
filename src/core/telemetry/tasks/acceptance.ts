// Whether a task did what its user wanted: said once, about a task that succeeded.

import { randomUUID } from 'node:crypto';
import { CodedError } from '../../../base/codedError.ts';
import { t } from '../../../base/texts/translate.ts';
import type { TaskSummary } from '../../../bridge/requests/telemetry.ts';
import type { LifecycleNeeds } from './lifecycle.ts';
import { summaryOf } from './records.ts';

/**
 * Nothing is saved until all checks have passed, so an error leaves the task as it was.
 */
export function recordAcceptance(
  { queue, records, identity, now }: LifecycleNeeds,
  rootTaskId: string,
  decision: string,
): TaskSummary {
  if (decision !== 'passed' && decision !== 'rejected') {
    throw new CodedError('UNKNOWN_DECISION', t('验收结果不合法'));
  }
  const task = records.get(rootTaskId);
  // A task of somebody else gets the same error as one that doesn't exist. When nobody is signed
  // in, no task with a user id matches.
  if (!task || task.userId !== identity()?.userId) {
    throw new CodedError('TASK_NOT_FOUND', t('任务不存在或不属于当前账号'));
  }
  if (task.status !== 'success') throw new CodedError('TASK_NOT_SUCCESSFUL', t('只有技术成功的任务可以验收'));
  // Repeating the same decision is no error and records no second event. This has to come before
  // the next check, which would refuse it.
  if (task.acceptance === decision) return summaryOf(task);
  if (task.acceptance !== 'pending') {
    throw new CodedError('ALREADY_DECIDED', t('验收已记录，不能改写历史结果'));
  }
  const at = now();
  const decidedAt = new Date(at).toISOString();
  // The task's own properties come first, so the fields of the decision win where names coincide.
  const decided = queue.make('task_acceptance_recorded', at, task, {
    ...task.properties,
    acceptance_id: randomUUID(),
    decision,
    method: 'user_confirm',
    rule_id: 'user_confirm_v1',
    rule_version: 1,
    accepted_at: decision === 'passed' ? decidedAt : null,
    decided_at: decidedAt,
    evidence_type: 'user_confirm',
  });
  const accepted = { ...task, acceptance: decision } as const;
  // The changed task and its event go into one call, so neither is saved without being handed over
  // with the other.
  records.save(accepted, [decided]);
  return summaryOf(accepted);
}
