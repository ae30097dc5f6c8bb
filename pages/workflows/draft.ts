// What people want done, on its way to steps: tasks that are made of a goal, or new steps for a task that is there. One at a
// time. It goes on wherever they are meanwhile, and also while no window is open.

import { computed, shallowRef } from 'vue';
import { t } from '../../src/base/texts/translate.ts';
import type { TasksFromGoal } from '../../src/bridge/requests/taskCommands.ts';
import type {
  DraftedWorkflow,
  GenerationProgress,
  HandoffStage,
  RequirementProgress,
  WorkflowPreview,
} from '../../src/bridge/requests/workflows.ts';
import { ownWorkflowAddress, SUPER_TASKS_PLACE, WORKFLOWS_PLACE } from '../../src/bridge/vocabulary/places.ts';
import { quorvane } from '../bridge.ts';
import { Draft as MessageDraft } from '../chat/draft.ts';
import { sentenceOf, succeeds, tell } from '../notices.ts';
import { openPlace } from '../place.ts';

/** Where people see it grow. */
export const DRAFT_PLACE = `${SUPER_TASKS_PLACE}?new=goal`;

export interface Wish {
  readonly goal: string;
  /** What was added to the goal. */
  readonly additions: readonly string[];
  /** Where new tasks go; empty for wherever they usually go. */
  readonly departmentId: string;
  /** The steps become a workflow of one's own, to run again and again. */
  readonly isOwn?: boolean | undefined;
  /** The task that gets new steps. Absent: tasks are made of the goal. */
  readonly task?: { readonly id: string; readonly name: string } | undefined;
}

export interface Draft extends Wish {
  readonly state: 'writing' | 'done' | 'failed';
  /** Empty until it is known. */
  readonly generationId: string;
  /** One for each task, as far as they are written; before that, those that they replace. */
  readonly previews: readonly WorkflowPreview[];
  /** What is being done about the checklist at the moment. */
  readonly requirements?: RequirementProgress | undefined;
  readonly error?: string;
  /** The new tasks. */
  readonly made?: TasksFromGoal | undefined;
  /** The tasks of the last try, which the new ones take the place of. */
  readonly replaced?: TasksFromGoal | undefined;
  /** The new steps; the task has them once somebody says so. */
  readonly workflow?: DraftedWorkflow | undefined;
}

/** What people are writing into the form, and the files that go with it. */
export const form = new MessageDraft('new-task');
export const draft = shallowRef<Draft>();
/** A workflow of one's own grows among the others. */
export const draftPlace = computed(() => (draft.value?.isOwn ? `${WORKFLOWS_PLACE}?new=goal` : DRAFT_PLACE));
export const isWriting = computed(() => draft.value?.state === 'writing');

/** An answer to an earlier one changes nothing. */
let latest = 0;
function changeDraft(own: number, changes: Partial<Draft>): void {
  if (own === latest && draft.value) draft.value = { ...draft.value, ...changes };
}

let underWay: Promise<void> = Promise.resolve();

/** `regenerate`: not as it was planned before for the same goal. */
export function writeSteps(wish: Wish, regenerate = false): Promise<void> {
  underWay = write(wish, regenerate);
  return underWay;
}

async function write({ goal: wanted, additions, departmentId, isOwn, task }: Wish, regenerate: boolean): Promise<void> {
  const own = ++latest;
  const generationId = task || isOwn ? '' : `wfgen_${crypto.randomUUID()}`;
  const { previews = [], made: last, replaced = last } = draft.value ?? {};
  const wish = { goal: wanted, additions, departmentId, isOwn, task };
  draft.value = { ...wish, state: 'writing', generationId, previews, replaced };
  const end = quorvane.onWorkflowGenerateProgress((progress) => grow(own, progress));
  try {
    if (task || isOwn) {
      const requirement = [wanted, ...additions].join('\n');
      const workflow = await quorvane.workflowGenerate({ requirement, mode: 'standard' });
      changeDraft(own, { state: 'done', workflow, previews: [previewOf(workflow)] });
    } else {
      const asked = { goal: wanted, additions, departmentId, generationId, regenerate };
      const made = await quorvane.workspaceTaskCreateFromGoal(asked);
      if (own === latest) await succeeds(removeUntouched(replaced));
      else tell(t('停止得晚了一点，任务「{name}」已经建好', { name: made.tasks[0]?.name ?? '' }));
      changeDraft(own, finished(made));
    }
  } catch (error) {
    changeDraft(own, { state: 'failed', error: sentenceOf(error) });
  } finally {
    end();
  }
}

function grow(own: number, { generationId, preview, task = 0, requirements }: GenerationProgress): void {
  const { generationId: known, previews = [] } = draft.value ?? {};
  if (known && known !== generationId) return;
  const seen = preview?.nodes.length && { previews: [...previews.slice(0, task), preview] };
  changeDraft(own, { generationId, requirements, ...seen });
}

/** Keeps the new steps as a workflow of one's own. */
export async function keepWorkflow(): Promise<void> {
  const { goal: wanted = '', additions = [], task, workflow } = draft.value ?? {};
  if (!workflow) return;
  const saved = await quorvane.workflowSave({
    ...workflow,
    // The task's steps go their own way.
    ...(task && { id: `wf_${crypto.randomUUID()}` }),
    description: [wanted, ...additions].join('\n'),
  });
  if (!task) forgetDraft();
  openPlace(ownWorkflowAddress(saved.id));
}

const finished = (made: TasksFromGoal): Partial<Draft> => ({
  state: 'done',
  made,
  replaced: undefined,
  previews: made.tasks.flatMap(({ name, workflowDef }) => (workflowDef ? previewOf({ ...workflowDef, name }) : [])),
});

/** The tasks that others take the place of. One that somebody has changed or started since stays. */
async function removeUntouched(made: TasksFromGoal | undefined): Promise<void> {
  for (const { id, updatedAt } of made?.tasks ?? []) {
    const found = await quorvane.workspaceTaskGet({ taskId: id });
    if ('task' in found && found.task.runCount === 0 && found.task.updatedAt === updatedAt) {
      await quorvane.workspaceTaskDelete(id);
    }
  }
}

/** What is under way begins again with these words, what is finished is written anew. */
export async function addToGoal(words: string): Promise<void> {
  const { value: current } = draft;
  if (!current) return;
  const additions = [...current.additions, words];
  const answer = isWriting.value ? await quorvane.workflowGenerateInterject(current.generationId, words) : undefined;
  if (!answer?.ok) {
    // The tasks are just being made: the new ones take their place.
    await underWay;
    if (!draft.value) return;
    void writeSteps({ ...current, additions });
    return;
  }
  changeDraft(latest, { additions });
  if (answer.mode === 'append') tell(t('这句话这次来不及写进步骤了，会记在目标里'));
}

/** What isn't finished stays in the form, for another try. */
export async function leaveDraft(): Promise<void> {
  const { generationId, state, goal: wanted = '', additions = [], task } = draft.value ?? {};
  if (state !== 'done' && !task) form.putBack([wanted, ...additions].join('\n'));
  forgetDraft();
  if (state === 'writing' && generationId) await quorvane.workflowGenerateCancel(generationId);
}

/** Somebody has seen how it ended, and goes elsewhere. New steps that nobody has decided about stay. */
export function closeDraft(): void {
  if (draft.value?.made || draft.value?.state === 'failed') void leaveDraft();
}

export function forgetDraft(): void {
  latest++;
  draft.value = undefined;
}

/** Takes up what was begun in a window that is closed now. Gives the function that ends it. */
export function followHandoffs(): () => void {
  let own = 0;
  return quorvane.conversation.onHandoffStage((now: HandoffStage) => {
    const { generationId, goal: wanted } = now;
    if (now.stage === 'design' && !draft.value && form.text.value === '') {
      own = ++latest;
      draft.value = { goal: wanted, additions: [], departmentId: '', state: 'writing', generationId, previews: [] };
    }
    if (own !== latest || draft.value?.generationId !== generationId) return;
    if (now.stage === 'design') grow(own, now);
    else if (now.stage === 'created') changeDraft(own, finished(now.made));
    else if (now.stage === 'failed') changeDraft(own, { state: 'failed', error: now.error });
    else forgetDraft();
  });
}

/** The task gets the new steps. People hear what became of its checklist. */
export async function adoptSteps(): Promise<void> {
  const { task, workflow, goal: wanted = '', additions = [] } = draft.value ?? {};
  if (!task || !workflow) return;
  const { headcount: members } = await quorvane.workflowPreflight(workflow);
  const workflowDef = { ...workflow, name: task.name, description: [wanted, ...additions].join('\n') };
  const { checklist } = await quorvane.workspaceTaskWorkflowSet({ taskId: task.id, workflowDef, members });
  if (checklist === 'cleared') tell(t('步骤已换好，但没能核对哪一步负责哪条需求。运行前请看一遍需求清单。'));
  forgetDraft();
  openPlace(`${SUPER_TASKS_PLACE}?task=${task.id}`);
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
