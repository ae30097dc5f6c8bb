// One step of a run, from the moment it begins until its result is on disk. It is done again when its executor asks for it.

import { messageOf } from '../../../base/errors/messageOf.ts';
import { record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { isOutputKey, nameOf, type WorkflowNode } from '../document/definition.ts';
import { marksOf } from '../engine/executors.ts';
import type { LiveRun } from '../engine/liveRun.ts';
import { applyRerunFeedback, clearRevision, RERUN_MAX } from '../engine/revisions.ts';
import { nodeVariable, type RunVariables, VARIABLE } from '../engine/run.ts';
import { SentBack } from './humanStep.ts';
import { executeNodeOnce } from './sideEffects.ts';

/** Throws when the step failed for good. A run that was stopped ends without a word. */
export async function runOneNode(live: LiveRun, node: WorkflowNode): Promise<void> {
  for (let reruns = 0; !live.isStopped; reruns++) {
    const startedAt = Date.now();
    let inputSnapshot = live.snapshot();
    live.run.currentNodeId = node.id;
    live.emit('node:entered', { node, inputSnapshot });
    live.outdated.delete(node.id);
    const outcome = await attempt(live, node);
    if (live.isStopped) return;
    if ('result' in outcome && live.outdated.has(node.id)) {
      live.emit('node:rerun', { node, reason: 'human_revision', feedback: undefined });
      return;
    }
    const durationMs = Date.now() - startedAt;
    if ('result' in outcome) {
      await finish(live, node, outcome.result);
      if (live.isStopped) return;
      const reply = nodeVariable(node, 'human_reply');
      if (live.variables[reply]) inputSnapshot = { ...inputSnapshot, [reply]: live.variables[reply] };
      live.emit('node:completed', { node, result: outcome.result, durationMs, inputSnapshot });
      return;
    }
    const { error } = outcome;
    if (error instanceof SentBack) {
      live.emit('node:rerun', { node, reason: 'human_revision', feedback: error.message });
      return;
    }
    const {
      __workflowRerun,
      __workflowRerunReason: reason = 'interject',
      __workflowFeedback: feedback,
    } = marksOf(error);
    if (!__workflowRerun || reruns === RERUN_MAX) {
      const failure = __workflowRerun ? tooManyReruns() : error;
      live.run.currentNodeId = node.id;
      live.emit('node:failed', { node, error: messageOf(failure), durationMs, inputSnapshot });
      throw failure;
    }
    applyRerunFeedback(live.variables, node, error);
    await live.checkpoint();
    live.emit('node:rerun', { node, reason, feedback });
  }
}

const tooManyReruns = () => new Error(t('插话重跑次数达到上限（{RERUN_MAX} 次），已停止该节点', { RERUN_MAX }));

async function attempt(live: LiveRun, node: WorkflowNode): Promise<{ result: unknown } | { error: unknown }> {
  // Tasks that stand side by side work or wait each for itself.
  using _work = node.type === 'parallel' ? undefined : live.beginWork();
  try {
    return { result: await executeNodeOnce({ live, node }) };
  } catch (error) {
    return { error };
  }
}

/** From here on the step is done: no later attempt at the run does it again. */
async function finish(live: LiveRun, node: WorkflowNode, result: unknown): Promise<void> {
  const { variables } = live;
  clearRevision(variables, node.id);
  const { [node.id]: tools, ...others } = record(variables[VARIABLE.executedTools]);
  if (tools) variables[VARIABLE.executedTools] = others;
  if (result !== undefined) {
    variables[nodeVariable(node, 'result')] = result;
    storeOutputKey(node, result, variables);
  }
  await live.checkpoint([...live.completedNodes.filter((id) => id !== node.id), node.id]);
}

export function storeOutputKey(node: WorkflowNode, result: unknown, variables: RunVariables): void {
  const { outputKey, external, toolName } = node.config ?? {};
  const names = [nodeVariable(node, 'result'), ...(isOutputKey(outputKey) ? [outputKey] : [])];
  if (node.type === 'tool_call' || external === true) {
    const source = toolName || nameOf(node);
    const sources = Object.fromEntries(names.map((name) => [name, source]));
    // Earlier copies of the variables share the list. It grows with the run, and only ever says more.
    variables[VARIABLE.external] = Object.assign(variables[VARIABLE.external] ?? {}, sources);
  }
  if (isOutputKey(outputKey) && node.type !== 'collab') variables[outputKey] = result;
}
