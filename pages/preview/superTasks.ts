// The tasks of the scripted main process. `?tasks=1000` makes so many, `?tasks=0` none; `?steps=30` gives the first one so many
// steps.

import type {
  FoundTask,
  MissingTask,
  StepSummary,
  TaskNodeState,
  TaskQuery,
  WorkspaceSummary,
} from '../../src/bridge/requests/tasks.ts';
import { scriptedTaskRuns } from './taskRuns.ts';
import { scriptedTransfer } from './taskTransfer.ts';
import { type DraftNeeds, scriptedDrafts } from './workflowDrafts.ts';

type Task = FoundTask['task'] & { readonly workflowDef: { readonly description: string } & object };
type Run = Task['runs'][number];

const HOUR = 3_600_000;
const goal =
  'Put the sales of the last quarter into one report: totals by region and product, the reasons for what went down, and what to do next.';
const names = ['Quarterly report', 'Answers to open tickets', 'Price list for the trade fair', 'Contract check'];
const steps = ['Collect the figures', 'Check them', 'Find the reasons', 'Write the report'];

/**
 * Builds a straight line of steps: two names give start, s0, s1, end. The ids come from the
 * position, and the run states below use the same s0, s1 and so on as keys, so both must be
 * changed together.
 */
const nodesOf = (names: readonly string[]): readonly StepSummary[] => [
  { id: 'start', type: 'start', next: ['s0'] },
  ...names.map((name, index) => ({
    id: `s${index}`,
    type: 'llm_call',
    name,
    next: [index + 1 < names.length ? `s${index + 1}` : 'end'],
    config: { roleId: index % 2 === 0 ? 'general_assistant' : 'data_analyst' },
  })),
  { id: 'end', type: 'end', next: [] },
];
const nodes = nodesOf(steps);

/**
 * Just the start and the end node; `add` falls back to this for a task created without steps.
 */
const withoutSteps: readonly StepSummary[] = nodes.filter(({ type }) => type !== 'llm_call');

/**
 * A higher `number` means an older run: run 2 of task 1 began 7 + 52 = 59 hours ago. Runs above 0
 * have succeeded, while run 0 differs by task, so that a list of tasks shows several outcomes.
 */
function runOf(task: number, number: number): Run {
  const startedAt = Date.now() - (task * 7 + number * 26) * HOUR;
  const base = {
    runId: `run-${task}-${number}`,
    startedAt,
    triggerMessage: number % 2 === 0 ? goal : 'Again, in English',
  };
  // Gives states to steps by position: `done, failed` becomes s0 done and s1 failed. Steps past
  // the given ones get no entry at all.
  const states = (...given: TaskNodeState[]) => Object.fromEntries(given.map((state, index) => [`s${index}`, state]));
  if (number > 0) {
    return {
      ...base,
      status: 'success',
      finishedAt: startedAt + HOUR,
      nodeStates: states('done', 'done', 'done', 'done'),
    };
  }
  if (task % 4 === 0) return { ...base, status: 'running', nodeStates: states('done', 'done', 'running') };
  if (task % 4 === 1) {
    const nodeErrors = { s1: 'The file sales.xlsx has no sheet "March".' };
    const nodeStates = states('done', 'failed');
    return { ...base, status: 'failed', finishedAt: startedAt + HOUR, nodeStates, nodeErrors };
  }
  // Reached by tasks 2, 6, 10 and so on, because taskOf asks for no runs when the remainder is 3.
  // Waiting for an answer has no status of its own: the run stays `running` and the card marks the
  // wait.
  const card = { nodeId: 's1', question: 'Which price list counts?' };
  return { ...base, status: 'running', nodeStates: states('done', 'running'), pendingHumanConfirm: card };
}

const taskOf = (number: number): Task => {
  // Every fourth task has no runs. The others list theirs oldest first, which fits `run` below,
  // where a new run goes to the end.
  const runs = number % 4 === 3 ? [] : [2, 1, 0].map((run) => runOf(number, run));
  return {
    id: `task-${number}`,
    name: number < names.length ? (names[number] ?? '') : `Task ${number}`,
    departmentId: `dept-${number % 2}`,
    groupSessionId: '',
    members: ['general_assistant', 'data_analyst'],
    createdAt: Date.now() - 200 * HOUR,
    updatedAt: Date.now() - number * 7 * HOUR,
    workflowDef: { id: `wf-${number}`, name: '', description: number === 0 ? `${goal}\n\n`.repeat(5) : goal, nodes },
    runCount: runs.length,
    runs,
  };
};

/**
 * The methods share `tasks` and `departments` through this closure. Both are replaced on each
 * later change, so the methods have to read the variables at the time of the call and not keep an
 * array from before.
 */
export function scriptedSuperTasks(count: number, window: Omit<DraftNeeds, 'add'>, stepCount = 0) {
  const driven = scriptedTaskRuns(window);
  let tasks = Array.from({ length: count }, (_, number) => taskOf(number));
  const [first] = tasks;
  if (first && stepCount > 0) {
    // The four names repeat with a running number: the fifth step is `Collect the figures 5`. The
    // runs of the task were made for four steps, so later steps have no state in them.
    const many = Array.from({ length: stepCount }, (_, index) => `${steps[index % steps.length]} ${index + 1}`);
    tasks[0] = { ...first, workflowDef: { ...first.workflowDef, nodes: nodesOf(many) } };
  }
  let departments = ['Sales', 'Purchasing'].map((name, index) => ({
    id: `dept-${index}`,
    name,
    templates: [] as readonly { readonly id: string; readonly name: string }[],
  }));
  // Needs at least three tasks, as it touches the tasks 0 and 2, which become members 0 and 1 of
  // the chain. It has to come after the steps are replaced: that assignment copies `first`, taken
  // before, and would drop the chain again.
  if (count > 2) for (const number of [0, 2]) tasks[number] = chained(tasks[number] as Task, number / 2);
  const place = (departmentId: string) => ({
    workspaceId: 'ws',
    workspaceName: 'ACME',
    departmentName: departments.find(({ id }) => id === departmentId)?.name ?? '',
  });
  // `updatedAt` is set after the spread, so every change counts as made now, whatever `changes`
  // says. An unknown id changes nothing.
  const change = (taskId: string, changes: Partial<Task>) => {
    tasks = tasks.map((task) => (task.id === taskId ? { ...task, ...changes, updatedAt: Date.now() } : task));
  };
  // Shared by the deletions of a task, a chain and a department. The ids are collected first,
  // since the second filter takes those tasks out of the list.
  const remove = (isMeant: (task: Task) => boolean) => {
    const removed = tasks.filter(isMeant).map(({ id }) => id);
    tasks = tasks.filter((task) => !isMeant(task));
    return { removed, stoppedRunIds: [], deletedCronJobs: [], deletedConversationIds: [] };
  };
  // Starts from task 3 because that one has no runs, then overrides what must be its own. The new
  // task goes to the front of the list.
  const add = (name: string, departmentId = 'dept-0', description = '', steps = withoutSteps) => {
    const workflowDef = { id: `wf-${Date.now()}`, name, description, nodes: steps };
    const task = {
      ...taskOf(3),
      id: `task-${crypto.randomUUID()}`,
      name,
      departmentId,
      members: [],
      updatedAt: Date.now(),
    };
    tasks = [{ ...task, workflowDef }, ...tasks];
    return { ...task, workflowDef, conversationId: '' };
  };
  const changeDepartment = (departmentId: string, changes: Partial<(typeof departments)[number]>) => {
    departments = departments.map((one) => (one.id === departmentId ? { ...one, ...changes } : one));
    return { id: departmentId };
  };

  /** Steps before `from` count as done. */
  function run({ taskId, triggerMessage }: { taskId: string; triggerMessage: string }, from = '') {
    const task = tasks.find(({ id }) => id === taskId);
    // The start and end nodes carry no state, so only the real steps are tracked.
    const ids = (task?.workflowDef.nodes ?? []).filter(({ type }) => type === 'llm_call').map(({ id }) => id);
    // An empty or unknown `from` gives -1, which is raised to 0, so that everything starts as
    // pending. With four steps and `s2`, s0 and s1 are done, s2 and s3 pending.
    const begins = Math.max(0, ids.indexOf(from));
    const nodeStates = Object.fromEntries(
      ids.map((id, at): [string, TaskNodeState] => [id, at < begins ? 'done' : 'pending']),
    );
    const runId = `run-${crypto.randomUUID()}`;
    const started: Run = { runId, startedAt: Date.now(), triggerMessage, status: 'running', nodeStates };
    // Reads the runs anew each time, because others may have been added since the last call. The
    // run replaces its own earlier entry by id and so is not counted twice. If the task has been
    // deleted meanwhile, `change` finds nothing to write to.
    const keep = (changes: Partial<Run>) => {
      const runs = tasks.find(({ id }) => id === taskId)?.runs ?? [];
      const others = runs.filter((one) => one.runId !== runId);
      change(taskId, { runs: [...others, { ...started, ...changes }], runCount: others.length + 1 });
    };
    // The run is put into the list before it is driven, so a caller that gets the id can already
    // find it there.
    keep({});
    // Not awaited on purpose of the return below: the id goes back while the run is still going,
    // and the final status is written once `drive` resolves.
    void driven.drive(runId, nodeStates).then((status) => keep({ status, finishedAt: Date.now() }));
    return { runId, groupSessionId: '' };
  }

  return {
    ...driven.methods,
    workspaceTaskRunStart: async (asked: { taskId: string; triggerMessage: string }) => run(asked),
    // Starts a new run with an id of its own and leaves the old one as it was. Without a message
    // the standard goal serves as the trigger.
    workspaceTaskRunRerun: async (asked: { taskId: string; nodeId: string; message?: string }) =>
      run({ ...asked, triggerMessage: asked.message ?? goal }, asked.nodeId),
    ...scriptedDrafts({ ...window, add }),
    ...scriptedTransfer((name) => add(name)),
    // Replaces the steps alone; earlier runs keep the states they had.
    workspaceTaskWorkflowSet: async (set: { taskId: string; workflowDef: Task['workflowDef'] }) => {
      change(set.taskId, { workflowDef: set.workflowDef });
      return { checklist: 'rechecked' } as const;
    },
    workspaceTreeSummary: async ({
      words = '',
      limit = tasks.length,
      chainId = '',
    } = {}): Promise<readonly WorkspaceSummary[]> => {
      // Empty words match every name, and an empty `chainId` lets through tasks with and without a
      // chain.
      const sought = words.trim().toLowerCase();
      const shown = tasks
        .filter(({ name, chain }) => name.toLowerCase().includes(sought) && (!chainId || chain?.id === chainId))
        .slice(0, limit);
      // The limit was applied to all tasks together, before this grouping. With a limit of 1 and
      // the initial tasks, `task-0` fills the first department and the second is listed empty.
      const filled = departments.map((department) => ({
        ...department,
        description: '',
        tasks: shown.filter(({ departmentId }) => departmentId === department.id),
      }));
      return [{ id: 'ws', name: 'ACME', departments: filled }];
    },
    // An unknown id is answered with a `missing` value, so callers have to tell the two shapes
    // apart instead of catching an exception.
    workspaceTaskGet: async ({ taskId }: TaskQuery): Promise<FoundTask | MissingTask> => {
      const task = tasks.find(({ id }) => id === taskId);
      if (!task) return { missing: 'task' };
      return { ...place(task.departmentId), departmentId: task.departmentId, task };
    },
    workspaceDepartmentCreate: async ({ name }: { readonly name: string }) => {
      const id = `dept-${Date.now()}`;
      departments = [...departments, { id, name, templates: [] }];
      return { id };
    },
    workspaceDepartmentUpdate: async ({ departmentId, name = '' }: { departmentId: string; name?: string }) =>
      changeDepartment(departmentId, { name }),
    // Takes the tasks of the department along, so that none is left pointing to a department that
    // is gone.
    workspaceDepartmentDelete: async (id: string) => {
      departments = departments.filter((department) => department.id !== id);
      return remove(({ departmentId }) => departmentId === id);
    },
    // A template is kept as an id and a name in the department of its task; the steps are not
    // stored with it.
    workspaceTemplateSave: async (taskId: string, name: string) => {
      const id = `template-${Date.now()}`;
      const departmentId = tasks.find((task) => task.id === taskId)?.departmentId ?? '';
      const templates = departments.find((department) => department.id === departmentId)?.templates ?? [];
      changeDepartment(departmentId, { templates: [...templates, { id, name }] });
      return { id, name };
    },
    workspaceTemplateDelete: async (departmentId: string) => {
      changeDepartment(departmentId, { templates: [] });
      return { ok: true };
    },
    workspaceChainDelete: async (chainId: string) => {
      // `removed` is taken out of the rest because this answer carries the ids as
      // `deletedTaskIds`.
      const { removed, ...gone } = remove(({ chain }) => chain?.id === chainId);
      return { ...gone, ok: true, deletedTaskIds: removed, failedCronJobs: [] };
    },
    workspaceTaskCreate: async (wanted: { name: string; departmentId?: string; description?: string }) =>
      add(wanted.name, wanted.departmentId, wanted.description),
    // Whatever the template, the task in the list gets the four standard steps.
    workspaceTaskCreateFromTemplate: async ({ name, departmentId }: { name: string; departmentId: string }) => {
      const task = add(name, departmentId, goal);
      change(task.id, { workflowDef: { ...task.workflowDef, nodes } });
      return task;
    },
    workspaceTaskRename: async (taskId: string, name: string) => {
      change(taskId, { name });
      return { name };
    },
    workspaceTaskMove: async (taskId: string, departmentId: string) => {
      change(taskId, { departmentId });
      return { ok: true };
    },
    workspaceTaskReset: async (taskId: string) => {
      change(taskId, { runs: [], runCount: 0 });
      return { ok: true };
    },
    workspaceTaskDelete: async (taskId: string) => remove(({ id }) => id === taskId),
  };
}

/**
 * Returns a copy with its place in the chain. The scheduled job comes after the two tasks, at
 * index 2, and shares the chain's id and title but has the kind `cron`.
 */
function chained(task: Task, index: number): Task {
  const chain = { id: 'fair', title: 'Trade fair', index, total: 2, kind: 'super' } as const;
  const job = { name: 'Weekly figures', schedule: 'Mondays at 9:00', cron: '0 9 * * 1' };
  return { ...task, chain, chainCronMembers: [{ ...job, chain: { ...chain, index: 2, kind: 'cron' } }] };
}
