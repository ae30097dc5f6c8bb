// The workflow that a model writes for the person, until a task is made of it: one at a time. It is written on wherever they
// are in the meantime.

import { computed, ref, shallowRef } from 'vue';
import { t } from '../../src/base/texts/translate.ts';
import type { DraftedWorkflow, PreflightResult, WorkflowPreview } from '../../src/bridge/requests/workflows.ts';
import { SUPER_TASKS_PLACE } from '../../src/bridge/vocabulary/places.ts';
import { quorvane } from '../bridge.ts';
import { sentenceOf, tell } from '../notices.ts';
import { openPlace } from '../place.ts';

export const DRAFT_PLACE = `${SUPER_TASKS_PLACE}?new=goal`;

export interface Draft {
  readonly goal: string;
  /** What was added to the goal. */
  readonly additions: readonly string[];
  readonly state: 'writing' | 'done' | 'failed';
  /** Known once the main process has begun. */
  readonly generationId?: string;
  /** As far as it is written; before that, the one that it replaces. */
  readonly preview?: WorkflowPreview | undefined;
  readonly workflow?: DraftedWorkflow;
  readonly findings?: PreflightResult;
  readonly error?: string;
  /** The task that is being made of it. */
  readonly taskId?: string;
}

/** What people are writing into the form. */
export const goal = ref('');
export const draft = shallowRef<Draft>();
export const isWriting = computed(() => draft.value?.state === 'writing');

/** An answer to an earlier one changes nothing. */
let latest = 0;
function changeDraft(own: number, changes: Partial<Draft>): void {
  if (own === latest && draft.value) draft.value = { ...draft.value, ...changes };
}

export async function writeWorkflow(wanted: string, additions: readonly string[] = []): Promise<void> {
  const own = ++latest;
  draft.value = {
    goal: wanted,
    additions,
    state: 'writing',
    preview: draft.value?.workflow && previewOf(draft.value.workflow),
  };
  const end = quorvane.onWorkflowGenerateProgress(({ generationId, preview }) => {
    const known = draft.value?.generationId ?? generationId;
    if (known === generationId) changeDraft(own, { generationId, ...(preview?.nodes.length && { preview }) });
  });
  try {
    const requirement = [wanted, ...additions].join('\n');
    const workflow = await quorvane.workflowGenerate({ requirement, mode: 'standard' });
    changeDraft(own, { state: 'done', workflow, findings: await quorvane.workflowPreflight(workflow) });
  } catch (error) {
    changeDraft(own, { state: 'failed', error: sentenceOf(error) });
  } finally {
    end();
  }
}

/** What is under way begins again with these words, what is finished is written anew. */
export async function addToGoal(words: string): Promise<void> {
  const {
    goal: wanted,
    additions,
    generationId = '',
    state,
  } = draft.value ?? { goal: '', additions: [], state: 'done' };
  const answer = state === 'writing' ? await quorvane.workflowGenerateInterject(generationId, words) : undefined;
  if (!answer?.ok) void writeWorkflow(wanted, [...additions, words]);
  else if (answer.mode === 'restart') changeDraft(latest, { additions: [...additions, words] });
  else tell(t('这句话这次来不及写进去了，等步骤写完后再补充一次'));
}

/** The goal stays, for another try. */
export async function leaveDraft(): Promise<void> {
  const { generationId, state } = draft.value ?? {};
  goal.value = draft.value?.goal ?? '';
  forgetDraft();
  if (state === 'writing' && generationId) await quorvane.workflowGenerateCancel(generationId);
}

export function forgetDraft(): void {
  latest++;
  draft.value = undefined;
}

export async function makeTask(): Promise<void> {
  const { workflow, findings, goal: wanted, additions, taskId } = draft.value ?? {};
  if (!workflow) return;
  const members = findings?.headcount ?? [];
  const description = [wanted, ...(additions ?? [])].join('\n');
  const id = taskId ?? (await quorvane.workspaceTaskCreate({ name: workflow.name, description, members })).id;
  changeDraft(latest, { taskId: id });
  const workflowDef = { ...workflow, description: workflow.description ?? '' };
  await quorvane.workspaceTaskWorkflowSet({ taskId: id, workflowDef, members });
  forgetDraft();
  goal.value = '';
  openPlace(`${SUPER_TASKS_PLACE}?task=${id}`);
}

/** A finished workflow, in the form that it had while it was written. */
export const previewOf = ({ name, nodes }: DraftedWorkflow): WorkflowPreview => ({
  name,
  nodes: nodes.map(({ id, type, name: called = id, next, config: { roleId = '', deliverable = '' } = {} }) => ({
    ...{ id, type, name: called, next },
    ...(roleId && { roleId }),
    ...(deliverable && { deliverable }),
  })),
});
