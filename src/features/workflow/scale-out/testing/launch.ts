// A run of one step whose work helpers share, for tests.

import type { EngineConfiguration } from '../../engine/configuration.ts';
import { WorkflowEngine } from '../../engine/engine.ts';
import type { WorkflowEvents } from '../../engine/events.ts';
import type { WorkflowExecutors } from '../../engine/executors.ts';
import type { RunVariables } from '../../engine/run.ts';
import { scripted, workflowOf } from '../../engine/testing/scripted.ts';

/**
 * Twelve rows, ids 1 to 12 at prices 100 to 111: as many as the seats that `launch` gives unless
 * told otherwise.
 */
export const offers = Array.from({ length: 12 }, (_, at) => ({ id: at + 1, price: 100 + at }));
export const byRow = { enabled: true, shardBy: { source: 'offers', by: 'items' } };

/** One step that looks through offers, row by row unless it says otherwise. */
export const compare = (config: object = { scalable: byRow }, agentMode: 'multi' | 'auto' | 'single' = 'multi') =>
  workflowOf(
    { start: [['compare'], 'start'], compare: [['end'], 'llm_call', { goal: 'Compare', ...config }] },
    { agentMode },
  );

type Report = WorkflowEvents['node:scale_out'];

/**
 * The listener is attached before the run starts, so `reports` holds its reports from the first
 * one on.
 */
export function launch(
  executors: Partial<WorkflowExecutors>,
  { workflow = compare(), input = { offers }, ...configuration }: Options = {},
) {
  // Configuration is spread last, so a test's own `getSeatCap` replaces the 12.
  const engine = new WorkflowEngine({ getSeatCap: () => 12, ...configuration });
  const reports: Report[] = [];
  const asked: string[] = [];
  engine.on('node:scale_out', (report) => reports.push(report));
  // Nothing is awaited between push and return, so "answer 3" belongs to `asked[2]` even when
  // calls overlap.
  const llmCall = async (prompt: string) => {
    asked.push(prompt);
    return `answer ${asked.length}`;
  };
  // A test that brings its own `llmCall` replaces this one, and `asked` then stays empty.
  const all = scripted({ llmCall, ...executors });
  const run = engine.startRun(workflow, all, input);
  // Looks at the reports so far; undefined while none has that phase.
  const last = (phase: Report['phase']) => reports.findLast((report) => report.phase === phase);
  return { engine, run, reports, asked, last, executors: all, workflow };
}
type Options = EngineConfiguration & { workflow?: ReturnType<typeof workflowOf>; input?: RunVariables };
