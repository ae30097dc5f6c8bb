// Workflows and executors for tests: an employee answers at once, a person says yes, until a test says otherwise.

import type { NodeConfig, NodeType, WorkflowDefinition, WorkflowNode } from '../../document/definition.ts';
import type { RunPersister } from '../configuration.ts';
import type { WorkflowEngine } from '../engine.ts';
import type { WorkflowExecutors } from '../executors.ts';
import type { WorkflowRun } from '../run.ts';

type Described = readonly [next: readonly string[], type?: NodeType, config?: NodeConfig];

/** Each step by its id: what follows, its type (an employee's step when absent) and its settings. */
export function workflowOf(steps: Readonly<Record<string, Described>>, more: Partial<WorkflowDefinition> = {}) {
  const nodes = Object.entries(steps).map(([id, [next, type = 'llm_call', config = {}]]): WorkflowNode => {
    return { id, type, next: [...next], config: { goal: id, ...config } };
  });
  const ends: WorkflowNode[] = [{ id: 'end', type: 'end', next: [] }];
  return { id: 'wf', name: 'Test', version: 1, nodes: [...nodes, ...ends], ...more } satisfies WorkflowDefinition;
}

const unexpected = (what: string) => async () => {
  throw new Error(`No ${what} expected`);
};

export const scripted = (executors: Partial<WorkflowExecutors> = {}): WorkflowExecutors => ({
  llmCall: async (_prompt, _roleId, { nodeId }) => `${nodeId} done`,
  toolCall: unexpected('tool'),
  humanConfirm: async () => true,
  branchJudge: unexpected('judge'),
  multiAgent: unexpected('team'),
  ...executors,
});

/** Ends when the run does. */
export async function ended(engine: WorkflowEngine, run: WorkflowRun): Promise<WorkflowRun> {
  const over = Promise.withResolvers<void>();
  for (const event of ['run:completed', 'run:failed', 'run:cancelled'] as const) {
    engine.on(event, (end: { run: WorkflowRun }) => end.run.id === run.id && over.resolve());
  }
  if (run.status === 'running' || run.status === 'waiting_human') await over.promise;
  return run;
}

/** Keeps runs as a store on disk would: as JSON, and listed without their checkpoints. */
export class RunsInJson implements RunPersister {
  readonly #runs = new Map<string, string>();

  save(run: WorkflowRun): void {
    this.#runs.set(run.id, JSON.stringify(run));
  }

  loadAll(): WorkflowRun[] {
    return [...this.#runs.keys()].map((id) => ({ ...this.#read(id), checkpoint: undefined }));
  }

  loadById(id: string): WorkflowRun | undefined {
    return this.#runs.has(id) ? this.#read(id) : undefined;
  }

  readonly #read = (id: string): WorkflowRun => JSON.parse(this.#runs.get(id) ?? '');
}
