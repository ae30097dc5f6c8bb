// What scheduled jobs and chats do with the workflows of expert teams.

import { basename } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { WorkflowDefinition } from '../document/definition.ts';
import type { WorkflowRun } from '../engine/run.ts';
import { artifactsOf } from './artifacts.ts';
import { assertCompiles } from './assertCompiles.ts';
import { folderOf, MAIN_INPUT } from './attempts.ts';
import type { OwnWorkflows } from './ownWorkflows.ts';
import { EXPERT_SPEECH_NODE_TYPES, isExpertWorkflow } from './taskConversation.ts';

/**
 * Both readonly lists and the record are made anew at each reading, so a result shows the run as
 * it was at that moment and does not follow it further.
 */
export interface ScheduledResult<Execution> {
  /**
   * The very object that was given to `readScheduled`, so the caller keeps its own type and
   * fields.
   */
  readonly record: Execution;
  /** What the experts said, in order. */
  readonly output: string;
  /**
   * `name` is the last part of `path`: "/work/out/report.md" is shown as "report.md".
   */
  readonly files: readonly { readonly path: string; readonly name: string }[];
}

/**
 * The two starting actions go through the same checks, so a workflow that passes
 * `validateScheduled` can still be refused by `startScheduled` when it has changed since or is
 * busy.
 */
export interface WorkflowTaskActions {
  /** Throws when the workflow can't run. */
  validateScheduled(workflowId: string): void;
  startScheduled(workflowId: string, message: string): Promise<WorkflowRun>;
  readScheduled<Execution extends { readonly runId?: string }>(record: Execution): Promise<ScheduledResult<Execution>>;
  setWorkFolder(workflowId: string, workFolderId: string | null): Promise<void>;
}

/**
 * `own` is called anew for each action instead of once, so an action works with whatever workflows
 * it returns at that time.
 */
export const workflowTaskActions = (own: () => OwnWorkflows): WorkflowTaskActions => ({
  validateScheduled: (workflowId) => void runnable(own(), workflowId),
  startScheduled: (workflowId, message) => startScheduled(own(), workflowId, message),
  readScheduled: (execution) => readScheduled(own(), execution),
  setWorkFolder: (workflowId, workFolderId) => setWorkFolder(own(), workflowId, workFolderId),
});

/**
 * Order matters here: existence and origin come first, then emptiness, and compiling last, so that
 * the person gets the most telling message. A workflow that is there but not of an expert team
 * counts as not found.
 */
function runnable({ needs, store }: OwnWorkflows, id: string): WorkflowDefinition {
  const workflow = store.get(id);
  if (!workflow || !isExpertWorkflow(workflow)) throw new CodedError('WORKFLOW_NOT_FOUND', t('专家团任务已不存在'));
  // `every` is true of an empty list, so a workflow without nodes is refused like one that has
  // just a start and an end.
  if (workflow.nodes.every(({ type }) => type === 'start' || type === 'end')) {
    throw new CodedError('NO_STEPS', t('专家团任务尚无可执行流程，请先完善任务'));
  }
  assertCompiles(workflow, needs.seatCap());
  return workflow;
}

/**
 * Checks the definition first, then whether the workflow is free, and starts last. It resolves
 * with the run that `start` gives, not with the experts' words; those come from `readScheduled`.
 */
async function startScheduled(own: OwnWorkflows, workflowId: string, message: string): Promise<WorkflowRun> {
  const { inputs = [] } = runnable(own, workflowId);
  await own.ready();
  // A run that waits for a person still counts as busy. Finished, failed and cancelled runs do not
  // stand in the way.
  const isBusy = (await own.runs({ workflowId })).some(({ status }) =>
    ['running', 'pending', 'waiting_human'].includes(status),
  );
  if (isBusy) throw new CodedError('ALREADY_RUNNING', t('这个任务还在运行中'));
  // Defaults that are empty or no strings are left out altogether, so their keys are missing from
  // the input instead of being blank.
  const usual = inputs.flatMap(({ defaultValue, key }) =>
    typeof defaultValue === 'string' && defaultValue !== '' ? [[key, defaultValue]] : [],
  );
  // The message is spread last and so wins over a default of the main input. Other inputs keep
  // their defaults.
  const input = { ...Object.fromEntries(usual), [MAIN_INPUT]: message };
  return await own.start({ workflowId, input, background: true });
}

/**
 * Puts the answer together from the run's trace and its files. A record without a run id and one
 * whose run is gone end in the same error.
 */
async function readScheduled<Execution extends { readonly runId?: string }>(
  own: OwnWorkflows,
  execution: Execution,
): Promise<ScheduledResult<Execution>> {
  const run = execution.runId ? await own.run(execution.runId) : undefined;
  if (!run) throw new CodedError('RUN_NOT_FOUND', t('专家团执行记录不存在'));
  const trace = await own.needs.runTraces().load(run.id);
  // Attempts of all speaking steps are flattened before sorting, so a step tried twice can speak
  // twice, and words follow time, not the order of nodes. Attempts ending at 30, 10 and 20 come
  // out as 10, 20, 30. An unfinished attempt is placed by its start, and data is written as
  // indented JSON.
  const said = Object.values(trace?.nodes ?? {})
    .filter(({ type }) => EXPERT_SPEECH_NODE_TYPES.has(type))
    .flatMap(({ attempts }) => attempts)
    .map(({ completedAt, output, startedAt }) => ({
      at: completedAt ?? startedAt,
      words: output === undefined || typeof output === 'string' ? text(output) : JSON.stringify(output, undefined, 2),
    }))
    .filter(({ words }) => words !== '')
    .sort((one, other) => one.at - other.at);
  // The workflow may have been deleted since the run; the lookup then hands on whatever the store
  // gives for a missing id.
  const files = await artifactsOf(own.needs, run, own.store.get(run.workflowId), await folderOf(own.needs, run));
  return {
    record: execution,
    output: said.map(({ words }) => words).join('\n\n'),
    files: files.map(({ path }) => ({ path, name: basename(path) })),
  };
}

async function setWorkFolder({ experts, store }: OwnWorkflows, id: string, folderId: string | null): Promise<void> {
  const workflow = store.get(id);
  if (!workflow || !isExpertWorkflow(workflow)) throw new CodedError('WORKFLOW_NOT_FOUND', t('专家团任务不存在'));
  // Null becomes an empty string, which `bindFolder` takes as a wish for no folder. The key is
  // present and `false` is passed, so the active folder is not used instead.
  const { workFolderId } = await experts.bindFolder({ ...workflow, workFolderId: folderId ?? '' }, false);
  // Read again because the workflow may have been changed or deleted during the wait. The folder
  // is put into this newer copy, so edits made meanwhile are kept.
  const before = store.get(id);
  if (!before) throw new CodedError('WORKFLOW_NOT_FOUND', t('专家团任务已删除'));
  // The old folder is taken out first; otherwise it would survive the spread when the new wish is
  // none.
  const { workFolderId: _, ...unbound } = before;
  const moved = { ...unbound, updatedAt: Date.now(), ...(workFolderId && { workFolderId }) };
  store.put(moved);
  try {
    // The entry among the chats follows the stored workflow. When that fails, the definition from
    // before the move is put back and the caller gets the error.
    await experts.sync(moved);
  } catch (error) {
    store.put(before);
    throw error;
  }
}
