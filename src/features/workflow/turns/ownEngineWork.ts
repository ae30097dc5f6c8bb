// Steps that the application's own agent does by itself: a collaboration that is written down, and one goal handed over whole.
// They may do what the run's other steps may do: the rules and the mode of its chat count.

import { randomUUID } from 'node:crypto';
import { CAPABILITIES, type WorksFor } from '../../../../agent/contract.ts';
import { CodedError } from '../../../base/codedError.ts';
import { number, present, record, text } from '../../../base/loose.ts';
import { buildAgentResponseLanguageDirective } from '../../../base/texts/replyLanguage.ts';
import { getLocale, t } from '../../../base/texts/translate.ts';
import { registerWorkflowApprovalSession, type WorkflowApprovalScope } from '../../../core/approvals/workflowScope.ts';
import type { QuorvaneAgentEngine } from '../../../core/engines/own/ownEngine.ts';
import { turnFrameFields } from '../../../core/engines/protocol/turnFields.ts';
import type { TurnContext } from '../../../core/engines/turnAssembly.ts';
import type { CollabOptions, CollabResult, DelegateOptions } from '../engine/executors.ts';
import { stoppedError } from '../stopped.ts';
import { nodePickedResourcesNote, type PickedResources } from './pickedResources.ts';

export interface OwnEngineWork {
  readonly engine: Pick<QuorvaneAgentEngine, 'runCollab' | 'delegate'>;
  /** What the turns of employees carry beside the message. */
  readonly buildTurnFields: TurnContext['buildTurnFields'];
}

/** The run for which it works; `permissionMode` counts where there is no chat. */
export interface WorkOfRun extends Omit<WorkflowApprovalScope, 'nodeId'> {
  readonly workingDirectory: string;
}

export async function collaborate(work: OwnEngineWork, options: CollabOptions, run: WorkOfRun): Promise<CollabResult> {
  const { nodeId, signal, yaml } = options;
  const { workingDirectory } = run;
  const { maxWorkers, reducer, stopOnError } = options as Partial<Parameters<typeof work.engine.runCollab>[0]>;
  const raw = await workFor(work, { ...run, nodeId }, (worksFor) =>
    work.engine.runCollab({
      ...{ yaml: text(yaml), reducer, stopOnError, maxWorkers },
      ...{ signal, workingDirectory, worksFor },
    }),
  );
  if (signal.aborted) throw stoppedError();
  const { error_count, final_output, success_count } = record(raw);
  return {
    finalOutput: text(final_output),
    successCount: number(success_count),
    errorCount: number(error_count),
    raw,
  };
}

export interface Delegation
  extends Pick<DelegateOptions, 'goal' | 'role' | 'model' | 'nodeId' | 'signal' | 'toolsets'> {
  readonly picked: PickedResources;
  readonly run: WorkOfRun;
  /** Says to people that it went wrong, and why. */
  readonly failed: (why: string) => string;
}

/** Gives what came of it. */
export async function delegateWork(work: OwnEngineWork, delegation: Delegation): Promise<string> {
  const { failed, goal, model, nodeId, picked, role, run, signal, toolsets } = delegation;
  const { workingDirectory } = run;
  const answer = record(
    await workFor(work, { ...run, nodeId }, (worksFor) =>
      work.engine.delegate({
        goal: [buildAgentResponseLanguageDirective(getLocale()), '', goal].join('\n') + nodePickedResourcesNote(picked),
        ...{ role, model, toolsets, signal, workingDirectory, worksFor },
      }),
    ),
  );
  if (signal.aborted) throw stoppedError();
  const errors = number(answer.error_count);
  if (answer.status === 'error' || errors > 0) {
    throw new CodedError('DELEGATION_FAILED', failed(text(answer.error) || t('{p0} 步出错', { p0: errors })));
  }
  return text(answer.final_output) || text(answer.summary);
}

/** Whatever the agent asks meanwhile, it asks for this step. */
async function workFor<Result>(
  { buildTurnFields }: OwnEngineWork,
  { workingDirectory, ...scope }: WorkOfRun & Pick<WorkflowApprovalScope, 'nodeId'>,
  start: (worksFor: WorksFor) => Promise<Result>,
): Promise<Result> {
  const { conversationId, permissionMode } = scope;
  const turn = buildTurnFields({
    ...present({ conversationId, permissionMode, workingDirectory }),
    ...{ interactive: false, plainCompletion: false, thinkingTask: 'workflow_implement' },
  });
  const askedAs = `${scope.runId}_${randomUUID()}`;
  const endScope = registerWorkflowApprovalSession(askedAs, scope);
  try {
    return await start({ asks_as: askedAs, turn: turnFrameFields(turn, new Set(CAPABILITIES), true) });
  } finally {
    endScope();
  }
}
