// Runs a workflow once to its end with prepared answers, for whoever checks what comes out: nobody is asked, and it isn't kept
// among the account's workflows.

import { CodedError } from '../../../base/codedError.ts';
import { t } from '../../../base/texts/translate.ts';
import type { WorkflowDefinition } from '../document/definition.ts';
import type { RunVariables, WorkflowRun } from '../engine/run.ts';
import { executorsFor, firstVariables } from './attempts.ts';
import type { OwnWorkflows } from './ownWorkflows.ts';

const MAX_MS = 30 * 60_000;

export interface CheckedCase {
  readonly workflow: WorkflowDefinition;
  readonly input: Readonly<Record<string, string>>;
  /** By the step that asks: `true` agrees, words agree and are the reply. */
  readonly humanReply: (nodeId: string) => true | string;
  readonly maxMs?: number;
}

/** Gives the run's variables at its end. */
export async function runCase(
  own: OwnWorkflows,
  { humanReply, input, maxMs = MAX_MS, workflow }: CheckedCase,
): Promise<RunVariables> {
  const { engine, needs } = own;
  await own.ready();
  const { promise, reject, resolve } = Promise.withResolvers<RunVariables>();
  const variables = firstVariables({ input, root: needs.defaultFolder(), dryRun: false });
  let runId = '';
  const executors = executorsFor(needs, own, workflow, () => runId, variables);
  const isOurs = ({ run }: { readonly run: WorkflowRun }) => run.id === runId;
  const onDone = (end: { readonly run: WorkflowRun; readonly finalVariables: RunVariables }) =>
    isOurs(end) && resolve(end.finalVariables);
  const onBroken = (end: { readonly run: WorkflowRun; readonly error: string }) =>
    isOurs(end) && reject(new CodedError('CASE_FAILED', end.error || t('运行失败')));
  engine.on('run:completed', onDone).on('run:failed', onBroken).on('run:cancelled', onBroken);
  const timer = setTimeout(() => {
    reject(new CodedError('CASE_TOO_LONG', t('评估用例跑了 30 分钟还没结束')));
    engine.cancelRun(runId);
  }, maxMs);
  try {
    const run = engine.startRun(
      workflow,
      {
        ...executors,
        async humanConfirm(_question, { nodeId }) {
          const reply = humanReply(nodeId);
          return { approved: true, ...(reply !== true && { reply }) };
        },
      },
      variables,
    );
    runId = run.id;
    return await promise;
  } finally {
    clearTimeout(timer);
    engine.off('run:completed', onDone).off('run:failed', onBroken).off('run:cancelled', onBroken);
  }
}
