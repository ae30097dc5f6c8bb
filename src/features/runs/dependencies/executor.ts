// Steps of employees get what they can't work without: before their turn what the workflow says, after it what they turned out
// to lack; then the employee works once more. People may also let a step go on without, and its result says so.

import { marksOf, type StepContext, type WorkflowExecutors } from '../../workflow/engine/executors.ts';
import { isStopped } from '../../workflow/stopped.ts';
import type { DependencyGate } from './gate.ts';
import { type DependencyGateRun, StepSetUp, type TurnEnd } from './stepSetUp.ts';

export type { DependencyGateRun };

/** How often an employee begins anew because of what it lacked. */
export const MAX_DEPENDENCY_ROUNDS = 2;

export function withDependencyGate(
  executors: WorkflowExecutors,
  gate: DependencyGate,
  run: DependencyGateRun,
): WorkflowExecutors {
  const setUp = new StepSetUp(gate, run);
  return {
    ...executors,
    async llmCall(prompt, roleId, step, model) {
      const before = await setUp.beforeTurn(step);
      if (before !== undefined) return before;
      // What was done in one turn isn't done again in the next.
      let { executedTools } = step;
      const recordExecutedTools: StepContext['recordExecutedTools'] = (tools) => {
        executedTools = tools;
        step.recordExecutedTools(tools);
      };
      const handled = new Set<string>();
      for (let round = 0; ; round++) {
        const context = { ...step, executedTools, recordExecutedTools };
        const end = await endOf(executors.llmCall(prompt, roleId, context, model));
        const next = round < MAX_DEPENDENCY_ROUNDS ? await setUp.afterTurn(step, end, handled) : 'over';
        if (typeof next === 'object') return next.result;
        if (next === 'over') {
          if ('error' in end) throw end.error;
          return end.reply;
        }
        run.resetToolCalls(step.nodeId);
      }
    },
  };
}

async function endOf(turn: Promise<string>): Promise<TurnEnd> {
  try {
    return { reply: await turn };
  } catch (error) {
    // Then it isn't for lack of anything.
    if (isStopped(error) || marksOf(error).__workflowRerun) throw error;
    return { error };
  }
}
