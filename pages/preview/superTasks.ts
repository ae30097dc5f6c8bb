// The tasks of the scripted main process. `?tasks=1000` makes so many, `?tasks=0` none.

import type {
  FoundTask,
  MissingTask,
  StepSummary,
  TaskNodeState,
  TaskQuery,
  WorkspaceSummary,
} from '../../src/bridge/requests/tasks.ts';

type Task = FoundTask['task'] & { readonly workflowDef: { readonly description: string } & object };
type Run = Task['runs'][number];

const HOUR = 3_600_000;
const goal =
  'Put the sales of the last quarter into one report: totals by region and product, the reasons for what went down, and what to do next.';
const names = ['Quarterly report', 'Answers to open tickets', 'Price list for the trade fair', 'Contract check'];
const steps = ['Collect the figures', 'Check them', 'Find the reasons', 'Write the report'];

const nodes: readonly StepSummary[] = [
  { id: 'start', type: 'start', next: ['s0'] },
  ...steps.map((name, index) => ({
    id: `s${index}`,
    type: 'llm_call',
    name,
    next: [index + 1 < steps.length ? `s${index + 1}` : 'end'],
    config: { roleId: index % 2 === 0 ? 'general_assistant' : 'data_analyst' },
  })),
  { id: 'end', type: 'end', next: [] },
];

function runOf(task: number, number: number): Run {
  const startedAt = Date.now() - (task * 7 + number * 26) * HOUR;
  const base = {
    runId: `run-${task}-${number}`,
    startedAt,
    triggerMessage: number % 2 === 0 ? goal : 'Again, in English',
  };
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
  const card = { nodeId: 's1', question: 'Which price list counts?' };
  return { ...base, status: 'running', nodeStates: states('done', 'running'), pendingHumanConfirm: card };
}

const taskOf = (number: number): Task => {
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

export function scriptedSuperTasks(count: number) {
  const tasks = Array.from({ length: count }, (_, number) => taskOf(number));
  const placed = { workspaceId: 'ws', workspaceName: 'ACME', departmentName: 'Sales' };
  return {
    workspaceTreeSummary: async ({ words = '', limit = count } = {}): Promise<readonly WorkspaceSummary[]> => {
      const sought = words.trim().toLowerCase();
      const shown = tasks.filter(({ name }) => name.toLowerCase().includes(sought)).slice(0, limit);
      const departments = ['Sales', 'Purchasing'].map((name, index) => ({
        id: `dept-${index}`,
        name,
        description: '',
        tasks: shown.filter(({ departmentId }) => departmentId === `dept-${index}`),
        templates: [],
      }));
      return [{ id: 'ws', name: 'ACME', departments }];
    },
    workspaceTaskGet: async ({ taskId }: TaskQuery): Promise<FoundTask | MissingTask> => {
      const task = tasks.find(({ id }) => id === taskId);
      return task ? { ...placed, departmentId: task.departmentId, task } : { missing: 'task' };
    },
  };
}
