// Tasks of a goal, as the scripted main process writes them: two tasks whose steps appear one after the other.

import type { CreatedTask, TasksFromGoal } from '../../src/bridge/requests/taskCommands.ts';
import type { StepSummary } from '../../src/bridge/requests/tasks.ts';
import type { DraftedWorkflow, GenerationProgress, PreviewNode } from '../../src/bridge/requests/workflows.ts';

/**
 * Each row holds an id, a name, a deliverable and the ids that come next. Those ids must exist
 * among the nodes; 'facts' and 'outline' both lead to 'draft', so the two stand side by side.
 */
const steps = [
  ['facts', 'Gather the facts', 'Facts with sources', ['draft']],
  ['outline', 'Plan the structure', 'Outline', ['draft']],
  ['draft', 'Write the draft', 'Full draft', ['check']],
  ['check', 'Check and finish', 'Final version', ['end']],
] as const;

/**
 * The order matters, since write() shows the nodes from the front. The employees alternate:
 * 'facts' and 'draft' go to general_assistant, 'outline' and 'check' to data_analyst.
 */
const nodes: readonly PreviewNode[] = [
  { id: 'start', type: 'start', name: 'Start', next: ['facts', 'outline'] },
  ...steps.map(([id, name, deliverable, next], at) => {
    const roleId = at % 2 === 0 ? 'general_assistant' : 'data_analyst';
    return { id, type: 'llm_call', name, deliverable, next, roleId };
  }),
  { id: 'end', type: 'end', name: 'End', next: [] },
];
/**
 * A finished workflow keeps the deliverable and the role under config, where a preview has them on
 * the node itself. Start and end have neither and get empty texts.
 */
const workflow: DraftedWorkflow = {
  id: 'wf-draft',
  name: 'Weekly report',
  nodes: nodes.map(({ deliverable = '', roleId = '', next = [], ...node }) => ({
    ...node,
    next,
    config: { deliverable, roleId },
  })),
};

export interface DraftNeeds {
  readonly push: (name: string, payload: unknown) => void;
  readonly hear: (name: string) => unknown;
  readonly wait: (ms: number) => Promise<unknown>;
  readonly add: (name: string, departmentId: string, goal: string, steps: readonly StepSummary[]) => CreatedTask;
}

/**
 * Cancelling only notes the id in `stopped`. The writing looks there between its waits and ends
 * itself.
 */
export function scriptedDrafts({ push, hear, wait, add }: DraftNeeds) {
  const stopped = new Set<string>();
  const tell = (progress: GenerationProgress) => push('workflowProgress', progress);

  /** Open it with ?unhurried, and a goal of one line is written until somebody stops that. */
  const isUnhurried = new URLSearchParams(location.search).has('unhurried');

  async function write(generationId: string, name: string, task = 0) {
    // The first preview already has two nodes, the start and one step. With six nodes that makes
    // five previews, 400 ms apart, with chars from 200 to 600.
    for (let count = 2; count <= nodes.length; count++) {
      await wait(400);
      // Checked after the wait, so a cancel that came meanwhile stops the next preview. The error
      // leaves through write() and rejects the request that called it.
      if (stopped.has(generationId)) throw new Error('Stopped');
      tell({ generationId, chars: count * 100, task, preview: { name, nodes: nodes.slice(0, count) } });
    }
  }

  return {
    onWorkflowGenerateProgress: hear('workflowProgress'),
    // This generation has a fixed id, so only a cancel with 'wfgen' reaches it.
    workflowGenerate: async () => {
      await write('wfgen', workflow.name);
      return workflow;
    },
    workflowGenerateInterject: async () => ({ ok: true, mode: 'restart' }) as const,
    // The set has at least this id after add(), so the answer is ok even for an id that nobody is
    // writing.
    workflowGenerateCancel: async (generationId: string) => ({ ok: stopped.add(generationId).size > 0 }),
    workflowPreflight: async () => ({
      ok: true,
      seatCap: 5,
      headcount: [],
      errors: [],
      warnings: [],
      canMergeRoles: false,
    }),
    workspaceTaskCreateFromGoal: async (asked: { generationId: string; goal: string }): Promise<TasksFromGoal> => {
      const { generationId, goal } = asked;
      tell({ generationId, chars: 0, requirements: { stage: 'extract', done: 0, total: 3 } });
      await wait(800);
      // Holds only a goal of one line; one with a line break goes on at once. A cancel ends the
      // loop, and the first check in write() then throws.
      while (isUnhurried && !goal.includes('\n') && !stopped.has(generationId)) await wait(100);
      const names = ['Prices of competitors', 'Report for the sales team'];
      // One draft after the other, told apart by the task number 0 or 1. Together with the 800 ms
      // above this takes about 4.8 seconds.
      for (const [task, name] of names.entries()) await write(generationId, name, task);
      const requirementsSummary = { itemCount: 32, uncovered: 2, omittedSections: 0 };
      // Tasks are added only when both drafts are written, so a generation that was stopped leaves
      // none behind.
      const tasks = names.map((name) => add(name, 'dept-0', goal, workflow.nodes));
      return { tasks, requirementsSummary, isRepeated: false };
    },
  };
}
