// What a run knows of itself, and who does its steps. One set of steps serves one attempt at the run.

import { present } from '../../../base/loose.ts';
import type { WorkflowDefinition } from '../document/definition.ts';
import type { WorkflowEngine } from '../engine/engine.ts';
import type { WorkflowExecutors } from '../engine/executors.ts';
import { type RunVariables, VARIABLE, type WorkflowRun } from '../engine/run.ts';
import type { Confirmations } from './confirmations.ts';
import { dryRunExecutors } from './dryRun.ts';
import type { LiveSteps } from './liveSteps.ts';
import type { OwnWorkflowsNeeds } from './needs.ts';
import { modeOfRun, type OwnAttempt, ownExecutors } from './steps.ts';
import { expertWorkflowTaskId, isExpertWorkflow } from './taskConversation.ts';

/** The key of the input with what people want this time. */
export const MAIN_INPUT = 'input';
/**
 * The leading "__" matters: `firstVariables` drops such keys from the input, so this flag comes
 * from its `dryRun` argument alone.
 */
const DRY_RUN = '__dryRun';

export interface FirstVariables {
  /** By the keys of the workflow's inputs. Bookkeeping isn't theirs to set. */
  readonly input: Readonly<Record<string, string>>;
  /** The run's own folder lies in it. */
  readonly root: string;
  readonly dryRun: boolean;
}

/**
 * Later entries win. A blank input is dropped, so `{ input: ' ' }` leaves the empty default in
 * place, and the working directory comes after the input so that no input of the same key can
 * replace it.
 */
export const firstVariables = ({ dryRun, input, root }: FirstVariables): RunVariables => ({
  [MAIN_INPUT]: '',
  ...Object.fromEntries(Object.entries(input).filter(([key, value]) => !key.startsWith('__') && value.trim() !== '')),
  [VARIABLE.workingDirectory]: root,
  ...(dryRun && { [DRY_RUN]: true }),
});

/**
 * Just the boolean counts; a text "true" doesn't make a dry run.
 */
export const isDryRun = (variables: Readonly<RunVariables>): boolean => variables[DRY_RUN] === true;

export const requestOf = (variables: Readonly<RunVariables>): string => String(variables[MAIN_INPUT] ?? '');

/**
 * Without a root it gives undefined at once rather than a promise; awaiting it works in both
 * cases, and the caller chooses the fallback.
 */
export function folderOf(
  { runFolder }: Pick<OwnWorkflowsNeeds, 'runFolder'>,
  { checkpoint, id }: Pick<WorkflowRun, 'checkpoint' | 'id'>,
): Promise<string> | undefined {
  const root = checkpoint?.variables[VARIABLE.workingDirectory];
  return typeof root === 'string' && root !== '' ? runFolder(root, id) : undefined;
}

export interface AttemptHome {
  readonly engine: Pick<WorkflowEngine, 'getRun'>;
  readonly confirmations: Pick<Confirmations, 'ask'>;
  readonly steps: Pick<LiveSteps, 'progress'>;
}

/** `given` are the run's variables at the beginning of the attempt. */
export function executorsFor(
  needs: OwnWorkflowsNeeds,
  { confirmations, engine, steps }: AttemptHome,
  workflow: WorkflowDefinition,
  runId: () => string,
  given: Readonly<RunVariables>,
): WorkflowExecutors {
  // Read from the given variables, so a run that goes on from its checkpoint stays a dry run if it
  // began as one.
  if (isDryRun(given)) return dryRunExecutors();
  // Looked up anew at each call, because the checkpoint changes as steps end. `runId` is a
  // function for a similar reason: `runCase` builds the executors before the engine has given the
  // run its id.
  const checkpoint = () => engine.getRun(runId())?.checkpoint;
  const attempt: OwnAttempt = present({
    ...{ workflow, runId },
    request: requestOf(given),
    // Uses the variables from the beginning of the attempt, so a step that changes them doesn't
    // move the folder. The empty `completedNodes` only completes the type; `folderOf` doesn't read
    // it.
    folder: async () =>
      (await folderOf(needs, {
        checkpoint: { variables: given, completedNodes: [] },
        id: runId() as WorkflowRun['id'],
      })) ?? needs.defaultFolder(),
    conversationId: isExpertWorkflow(workflow) ? expertWorkflowTaskId(workflow.id) : undefined,
    // Empty until the engine knows the run.
    variables: () => checkpoint()?.variables ?? {},
    completedNodes: () => checkpoint()?.completedNodes ?? [],
    ask: (question, context) => confirmations.ask(question, context),
    onProgress(nodeId, progress) {
      const delta = steps.progress(runId(), nodeId, progress);
      needs.emit(present({ kind: 'node:token', runId: runId(), workflowId: '', nodeId, delta, at: Date.now() }));
    },
  } satisfies OwnAttempt);
  const own = ownExecutors(needs, attempt);
  // Asked for when needed, not fixed when the attempt begins.
  const permissionMode = () => modeOfRun(needs, attempt.conversationId);
  // `placeSteps` may put other executors in place of these; where it is absent or gives nothing,
  // the own ones do the steps.
  return needs.placeSteps?.(own, workflow, { runId, permissionMode }) ?? own;
}
