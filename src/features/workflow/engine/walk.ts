// The way through a workflow, always from its start. Finished steps only open the way to those behind them, so a first run,
// a retry and a run that a person sent back are all the same walk.

import { setImmediate as nextTurn } from 'node:timers/promises';
import type { WorkflowNode } from '../document/definition.ts';
import { runOneNode } from '../steps/step.ts';
import { BRANCH_JUDGE_END } from './executors.ts';
import type { LiveRun } from './liveRun.ts';
import { branchChoiceKey } from './run.ts';

/**
 * Runs every step that the run comes to, each as soon as all edges into it are settled and one was taken. Throws the first
 * failure once the steps that were under way have ended.
 */
export async function walk(live: LiveRun): Promise<void> {
  const running = new Set<string>();
  let ended = Promise.withResolvers<void>();
  const run = async (node: WorkflowNode) => {
    try {
      await runOneNode(live, node);
    } catch (error) {
      live.fail(node, error);
    }
    running.delete(node.id);
    ended.resolve();
  };
  for (;;) {
    const isGoingOn = !live.failure && !live.isStopped;
    const [next, ...more] = isGoingOn ? stepsAhead(live, running) : [];
    if (next) {
      running.add(next.id);
      void run(next);
    }
    // One at a time, so that a wide workflow doesn't keep the process from everything else.
    if (more.length > 0) {
      await nextTurn();
    } else if (running.size > 0) {
      await ended.promise;
      ended = Promise.withResolvers();
    } else break;
  }
  if (!live.failure) return;
  live.run.currentNodeId = live.failure.nodeId;
  throw live.failure.error;
}

/** The steps whose turn it is. */
export function stepsAhead(live: LiveRun, running: ReadonlySet<string>): WorkflowNode[] {
  const { graph, order, variables } = live;
  const completed = new Set(live.completedNodes);
  const outcomes = new Map<string, 'open' | 'done' | 'skipped'>();
  const ahead: WorkflowNode[] = [];
  for (const id of order.keys()) {
    const node = graph.byId.get(id);
    if (!node) continue;
    const edges = graph.predecessorsOf(id).map((predecessor) => edgeFrom(predecessor, node));
    const isOpen = edges.includes('open');
    if (node.type !== 'start' && !isOpen && !edges.includes('done')) outcomes.set(id, 'skipped');
    // One that runs may be finished, but not yet on disk.
    else if (running.has(id)) outcomes.set(id, 'open');
    else if (completed.has(id) && hasChosen(node, variables)) outcomes.set(id, 'done');
    else {
      outcomes.set(id, 'open');
      if (!isOpen) ahead.push(node);
    }
  }
  return ahead;

  function edgeFrom(predecessor: WorkflowNode, node: WorkflowNode) {
    const outcome = outcomes.get(predecessor.id);
    if (outcome !== 'done') return outcome;
    const isTaken = predecessor.type !== 'branch' || variables[branchChoiceKey(predecessor)] === node.id;
    return isTaken && predecessor.type !== 'end' ? 'done' : 'skipped';
  }
}

/** A branch that chose a step which is gone by now has to choose again. */
function hasChosen(node: WorkflowNode, variables: LiveRun['variables']): boolean {
  if (node.type !== 'branch') return true;
  const choice = variables[branchChoiceKey(node)];
  return choice === '' || choice === BRANCH_JUDGE_END || node.next.includes(String(choice));
}
