// Own workflows of the scripted main process: one waits for a word on its result, one has failed on its way.

import type { OwnRun, OwnStep, OwnWorkflow, WorkflowRunEvent } from '../../src/bridge/requests/ownWorkflows.ts';

/**
 * The pause is handed in along with the events, so the caller sets the pace of a run.
 */
interface WorkflowNeeds {
  readonly push: (name: string, payload: unknown) => void;
  readonly hear: (name: string) => unknown;
  readonly wait: (ms: number) => Promise<unknown>;
}

const HOUR = 3_600_000;
/**
 * The position counts: the steps get the ids s0 to s3, and the one at index 2 is the question to a
 * person.
 */
const names = ['Read the minutes', 'Write the summary', 'Is it right?', 'Send it to everybody'];

/**
 * Links the nodes into one chain: start, s0, s1, s2, s3, end. The last step finds no successor
 * among the names and so points to "end".
 */
const workflowOf = (id: string, name: string): OwnWorkflow => ({
  ...{
    id,
    name,
    description: 'Minutes of a meeting become a summary and a list of tasks.',
    updatedAt: Date.now() - HOUR,
  },
  inputs: [{ key: 'team', label: 'Team', defaultValue: 'Sales' }],
  nodes: [
    { id: 'start', type: 'start', next: ['s0'] },
    ...names.map((step, at) => ({
      ...{ id: `s${at}`, name: step, next: [at + 1 < names.length ? `s${at + 1}` : 'end'] },
      type: at === 2 ? 'human_confirm' : 'llm_call',
      config: at === 2 ? {} : { roleId: 'general_assistant' },
    })),
    { id: 'end', type: 'end', next: [] },
  ],
});

const doneStep = (text: string): OwnStep => ({ state: 'done', text });

/**
 * Changes are spread last and can replace any default. The default id is the same for all runs of
 * a workflow, so workflowStart has to bring its own.
 */
const runOf = (workflowId: string, changes: Partial<OwnRun>): OwnRun => ({
  ...{ id: `run-${workflowId}`, workflowId, status: 'running', startedAt: Date.now() - HOUR },
  ...{ request: 'The meeting of Monday', isDryRun: false, steps: {}, cards: [], files: [], brokenWrites: [] },
  ...changes,
});

export function scriptedOwnWorkflows({ push, hear, wait }: WorkflowNeeds) {
  let workflows = [workflowOf('minutes', 'Minutes to tasks'), workflowOf('invoices', 'Invoices into the ledger')];
  // The first run waits at s2, where its card asks the question. The second stopped at s1, which
  // is also the step its broken write names.
  let runs = [
    runOf('minutes', {
      status: 'waiting_human',
      steps: {
        s0: doneStep('12 points'),
        s1: doneStep('**Prices** stay until May.'),
        s2: { state: 'running', text: '' },
      },
      cards: [{ nodeId: 's2', question: 'Is the summary right?', source: 'human_confirm_node' }],
    }),
    runOf('invoices', {
      ...{ status: 'failed', error: 'The ledger did not answer.', completedAt: Date.now() },
      steps: { s0: doneStep('31 invoices'), s1: { state: 'failed', text: '', error: 'The ledger did not answer.' } },
      brokenWrites: [{ effectKey: 'e1', nodeId: 's1', businessKey: 'Invoice 2026-114', updatedAt: Date.now() }],
      files: [{ path: '/work/invoices.xlsx', size: 20_480 }],
    }),
  ];
  // The callers here give no workflowId, so it goes out empty and a listener has to tell runs
  // apart by runId.
  const tell = (event: Partial<WorkflowRunEvent> & { readonly runId: string; readonly kind: string }) =>
    push('own-run', { workflowId: '', at: Date.now(), ...event });
  const find = (runId: string) => runs.find(({ id }) => id === runId);
  // Merges the changes into one run, then tells the listeners. The run is stored first, so a
  // listener that fetches it at once gets the new state. The id must belong to a run, as the
  // status is read from the result. Only "success" is told as completed; any other status goes out
  // as "node:entered".
  function change(runId: string, changes: Partial<OwnRun>): OwnRun {
    runs = runs.map((run) => (run.id === runId ? { ...run, ...changes } : run));
    const changed = find(runId) as OwnRun;
    tell({ kind: changed.status === 'success' ? 'run:completed' : 'node:entered', runId });
    return changed;
  }
  // Plays the steps of a run one after the other. The start counts from the first node after
  // "start", so 0 begins at s0 and 3 at s3. Each step is set to running, sends its text in pieces
  // and is then done. The run must already be stored and running, or nothing happens.
  async function work(runId: string, from: number) {
    const { workflowId } = find(runId) ?? {};
    const nodes = workflows.find(({ id }) => id === workflowId)?.nodes ?? [];
    for (const { id } of nodes.filter(({ type }) => type !== 'start' && type !== 'end').slice(from)) {
      // Asked again before each step, so a run that was cancelled in the meantime begins no
      // further one.
      if (find(runId)?.status !== 'running') return;
      // Read afresh for each step, so that the results of the earlier ones are kept. Both changes
      // below build on this copy, and the second puts the finished step in place of the running
      // one.
      const { steps = {} } = find(runId) ?? {};
      change(runId, { steps: { ...steps, [id]: { state: 'running', text: '' } } });
      // The pieces joined together must equal the text stored at the end, or the shown text would
      // jump when the step is done. Each step takes three waits of 300.
      for (const delta of ['All ', 'points ', 'are in.']) {
        await wait(300);
        tell({ kind: 'node:token', runId, nodeId: id, delta });
      }
      change(runId, { steps: { ...steps, [id]: doneStep('All points are in.') } });
    }
    // Reached after the last step, or straight away if the workflow isn't in the list and so has
    // no nodes.
    change(runId, { status: 'success', completedAt: Date.now() });
  }

  return {
    onWorkflowEvent: hear('own-run'),
    workflowList: async () =>
      workflows.map(({ id, name, updatedAt = 0 }) => {
        // New runs are added at the end, so the last match is the one started latest.
        return { id, name, updatedAt, run: runs.findLast(({ workflowId }) => workflowId === id) };
      }),
    workflowGet: async (id: string) => workflows.find((workflow) => workflow.id === id) ?? null,
    workflowSave: async (workflow: OwnWorkflow) => {
      // A workflow with a known id is replaced, and the saved one moves to the end of the list.
      workflows = [...workflows.filter(({ id }) => id !== workflow.id), workflow];
      return workflow;
    },
    workflowRemove: async (id: string) => {
      workflows = workflows.filter((workflow) => workflow.id !== id);
      return { ok: true };
    },
    workflowRunGet: async (runId: string) => find(runId) ?? null,
    // Newest first, in a sorted copy; the stored order has to stay, because workflowList relies on
    // it.
    workflowRunList: async ({ workflowId = '' }) =>
      runs.filter((run) => run.workflowId === workflowId).toSorted((one, other) => other.startedAt - one.startedAt),
    workflowStart: async ({ workflowId, input }: { workflowId: string; input: Record<string, string> }) => {
      // Numbered by how many runs there are: with the two at the beginning, the first new one is
      // run-2. Runs are never removed, so a number doesn't come up twice.
      const run = runOf(workflowId, { id: `run-${runs.length}`, startedAt: Date.now(), request: input.input ?? '' });
      // Must come before work, which looks the run up by its id.
      runs = [...runs, run];
      // Not awaited, so the caller gets the run as it was at the start. The first step is entered
      // before that, since work goes on until its first wait.
      void work(run.id, 0);
      return run;
    },
    workflowRetry: async ({ runId }: { runId: string }) => {
      // The status has to be "running" before work begins, or work would return at once.
      const run = change(runId, { status: 'running', brokenWrites: [] });
      // Begins again at s1, the step where the failed run stopped; the result of s0 is kept.
      void work(runId, 1);
      return run;
    },
    workflowCancel: async (runId: string) => {
      // The cards are emptied so that no question stays open on a cancelled run.
      change(runId, { status: 'cancelled', cards: [], completedAt: Date.now() });
      return { ok: true };
    },
    workflowConfirm: async ({ runId, approved }: { runId: string; approved: boolean }) => {
      change(runId, { status: 'running', cards: [] });
      // With a yes it goes on to s3, the sending. With a no it returns to s1, and the summary is
      // written again.
      void work(runId, approved ? 3 : 1);
      return { ok: true };
    },
    estimateTokenCost: async () => {
      const basis = 'By the last 20 runs.';
      return { id: 'est', lowCNY: 0.02, highCNY: 0.11, basis, assumptions: ['Each step takes one turn.'] };
    },
    workflowInterject: async () => ({ ok: true, mode: 'steer' }),
    workflowSideEffectSettle: async () => {
      // Clears the broken writes of all runs, as the call doesn't look at which one was meant.
      runs = runs.map((run) => ({ ...run, brokenWrites: [] }));
      return { ok: true };
    },
    workflowPmReview: async () => ({ summary: '## Result\n\nAll points are in the list of tasks.' }),
  };
}
