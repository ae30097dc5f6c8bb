// Work that is done again: because a person sent it back at a confirmation, because an executor asked for it, or because a
// run is started anew from one of its steps.

import { list, present, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { variableToText } from '../contract/values.ts';
import { nameOf, type WorkflowDefinition, type WorkflowNode } from '../document/definition.ts';
import { ancestorsOf, descendantsOf, graphOf, type WorkflowGraph } from '../document/graph.ts';
import { wordsOf } from '../steps/questions.ts';
import { preview, type Step } from '../steps/stepContext.ts';
import { type HumanDecision, marksOf } from './executors.ts';
import { recordInterjection } from './interjections.ts';
import { branchChoiceKey, type Checkpoint, nodeVariable, type RunVariables, VARIABLE } from './run.ts';

/** What the next attempt at a step must follow. */
export interface Revision {
  readonly confirmNodeId: string;
  readonly confirmNodeName: string;
  readonly targetNodeId: string;
  readonly targetNodeName: string;
  readonly feedback: string;
  readonly selectedOption?: string | undefined;
  readonly reply?: string | undefined;
  readonly respondedAt: number;
  /** From 1. */
  readonly attempt: number;
  /** An executor asked for it, not a confirmation. */
  readonly fromRerun?: boolean;
  readonly previousOutputPreview?: string;
}

/** How often one step may be done again before somebody has to look at it. */
export const RERUN_MAX = 50;

const REVISABLE = ({ type }: WorkflowNode) => !['start', 'end', 'human_confirm', 'branch'].includes(type);

/** The steps that a person may send back from this one, the nearest first. */
export const revisableAncestors = (workflow: WorkflowDefinition, nodeId: string): WorkflowNode[] =>
  ancestorsOf(graphOf(workflow.nodes), nodeId).filter(REVISABLE);

/** The step that made what a confirmation judges: of the nearest finished ones the last. */
export function findRevisionTarget(
  workflow: WorkflowDefinition,
  confirmNode: WorkflowNode,
  completedNodes: readonly string[],
): WorkflowNode | undefined {
  const graph = graphOf(workflow.nodes);
  const finished = new Map(completedNodes.map((id, at) => [id, at]));
  const finishedAt = ({ id }: WorkflowNode) => finished.get(id) ?? -1;
  const seen = new Set([confirmNode]);
  let level: readonly WorkflowNode[] = [confirmNode];
  while (level.length > 0) {
    const before = new Set(level.flatMap(({ id }) => graph.predecessorsOf(id)));
    level = [...before].filter((node) => !seen.has(node));
    for (const node of level) seen.add(node);
    const candidates = level.filter((node) => REVISABLE(node) && finishedAt(node) >= 0);
    if (candidates.length > 0)
      return candidates.reduce((last, node) => (finishedAt(node) > finishedAt(last) ? node : last));
  }
  return undefined;
}

/** The steps that a person chose, in the order in which they finished. What can't be sent back is left out. */
export function revisionTargetsFor(
  workflow: WorkflowDefinition,
  confirmNode: WorkflowNode,
  completedNodes: readonly string[],
  ids: unknown,
): WorkflowNode[] {
  const chosen = new Set(list(ids));
  const allowed = new Map(revisableAncestors(workflow, confirmNode.id).map((node) => [node.id, node]));
  return [...new Set(completedNodes)].filter((id) => chosen.has(id)).flatMap((id) => allowed.get(id) ?? []);
}

/** A milestone knows which step sees to each of its checks. Whoever names a check means that step. */
export const targetsOfNamedChecks = ({ config }: WorkflowNode, words: string): string[] =>
  list(config?.reworkTargets).flatMap((target) => {
    const { check, nodeId } = record(target);
    return text(check) !== '' && words.includes(text(check)) ? text(nodeId) : [];
  });

/**
 * Sends the run back: the steps that the person named, or else the one that made the result, are open again, and so is all
 * that lies between them and the confirmation, which then asks anew. Gives what was recorded. `judged` are the steps that
 * were finished when the person was asked: somebody else may have sent them back meanwhile.
 */
export async function rerunForHumanRevision(
  { live, node }: Step,
  decision: HumanDecision,
  judged = live.completedNodes,
): Promise<Revision> {
  const { workflow, variables, graph } = live;
  const nearest = () => findRevisionTarget(workflow, node, judged) ?? node;
  const wanted = decision.targetNodeIds ?? targetsOfNamedChecks(node, wordsOf(decision));
  const chosen = revisionTargetsFor(workflow, node, judged, wanted);
  const targets = chosen.length > 0 ? chosen : [nearest()];
  const history = list(variables[VARIABLE.revisionHistory]);
  const attempts = history
    .filter((one) => record(one).confirmNodeId === node.id)
    .map((one) => Number(record(one).attempt));
  const attempt = Math.max(0, ...attempts) + 1;
  const revisions = targets.map(
    (target): Revision => ({
      confirmNodeId: node.id,
      confirmNodeName: nameOf(node),
      targetNodeId: target.id,
      targetNodeName: nameOf(target),
      feedback: feedbackOf(decision),
      ...present({ selectedOption: decision.selectedOption, reply: decision.reply }),
      respondedAt: decision.respondedAt ?? Date.now(),
      attempt,
      ...(target !== node && {
        previousOutputPreview: preview(variableToText(variables[nodeVariable(target, 'result')])),
      }),
    }),
  );
  variables[VARIABLE.revisionHistory] = [...history, ...revisions];
  for (const revision of revisions) if (revision.targetNodeId !== node.id) addRevision(variables, revision);
  const last = revisions.at(-1) as Revision;
  const { feedback, selectedOption, reply, targetNodeId, targetNodeName, respondedAt } = last;
  variables[nodeVariable(node, 'last_rejection')] = {
    ...{ approved: false, selectedOption, reply, feedback, targetNodeId, targetNodeName, attempt, respondedAt },
  };
  const open = openedBy(graph, targets, node);
  for (const id of open) live.outdated.add(id);
  await live.checkpoint(live.completedNodes.filter((id) => !open.has(id)));
  return last;
}

function openedBy(graph: WorkflowGraph, targets: readonly WorkflowNode[], confirmNode: WorkflowNode): Set<string> {
  const before = new Set(ancestorsOf(graph, confirmNode.id));
  const between = targets.flatMap(({ id }) => descendantsOf(graph, id)).filter((node) => before.has(node));
  return new Set([...targets, ...between, confirmNode].map(({ id }) => id));
}

const feedbackOf = (decision: HumanDecision): string =>
  wordsOf(decision) || t('这一版没有通过。请检查其中的问题，重新完成。');

/** What was wanted of the same attempt before counts too. */
function addRevision(variables: RunVariables, revision: Revision): void {
  const { feedback } = revisionOf(variables, revision.targetNodeId) ?? {};
  const all = feedback === undefined ? revision.feedback : `${feedback}\n${revision.feedback}`;
  const others = record(variables[VARIABLE.revisions]);
  variables[VARIABLE.revisions] = { ...others, [revision.targetNodeId]: { ...revision, feedback: all } };
}

function revisionOf(variables: RunVariables, nodeId: string): Revision | undefined {
  const revisions = record(variables[VARIABLE.revisions]);
  return Object.hasOwn(revisions, nodeId) ? (revisions[nodeId] as Revision) : undefined;
}

/** A revision counts for one finished attempt. */
export function clearRevision(variables: RunVariables, nodeId: string): void {
  if (!revisionOf(variables, nodeId)) return;
  const { [nodeId]: _, ...others } = record(variables[VARIABLE.revisions]);
  variables[VARIABLE.revisions] = others;
}

/** Keeps what an executor said when it asked to do the step again. */
export function applyRerunFeedback(variables: RunVariables, node: WorkflowNode, error: unknown): void {
  const { __workflowFeedback, __workflowRerunReason = 'interject' } = marksOf(error);
  const feedback = text(__workflowFeedback).trim();
  if (feedback === '') return;
  if (__workflowRerunReason === 'interject') {
    recordInterjection(variables, feedback);
    return;
  }
  const [id, name] = [node.id, nameOf(node)];
  addRevision(variables, {
    ...{ confirmNodeId: id, confirmNodeName: name, targetNodeId: id, targetNodeName: name, feedback },
    respondedAt: Date.now(),
    attempt: (revisionOf(variables, id)?.attempt ?? 0) + 1,
    fromRerun: true,
  });
}

export function applyHumanRevisionToText(prompt: string, variables: RunVariables, nodeId: string): string {
  const revision = revisionOf(variables, nodeId);
  if (!revision) return prompt;
  const { attempt, feedback, previousOutputPreview } = revision;
  return [
    prompt,
    '',
    '———',
    t('【第 {p0} 次人工退回修改要求｜必须优先执行】', { p0: attempt }),
    feedback,
    t('请按上述意见重新完成本节点，输出修订后的完整结果；不要只解释意见，也不要原样重复上一版。'),
    previousOutputPreview ? `\n${t('上一版产出（仅供定位问题）：')}\n${previousOutputPreview}` : '',
  ].join('\n');
}

/** What a new run that begins at this step takes over from an earlier one. */
export function variablesForRerun(workflow: WorkflowDefinition, checkpoint: Checkpoint, nodeId: string) {
  const graph = graphOf(workflow.nodes);
  const first = graph.byId.get(nodeId);
  const again = first ? [first, ...descendantsOf(graph, nodeId)] : [];
  const downstream = again.map(({ id }) => id);
  const gone = new Set<string>(
    again.flatMap((node) => [
      ...(['result', 'human_reply', 'task_human_replies'] as const).map((suffix) => nodeVariable(node, suffix)),
      text(node.config?.outputKey),
      branchChoiceKey(node),
    ]),
  );
  const kept = Object.entries(checkpoint.variables).filter(([name]) => !gone.has(name));
  const variables: RunVariables = Object.fromEntries(kept);
  // Or the steps would go on with the options, questions and helpers' results of the earlier run.
  for (const name of [VARIABLE.choiceGate, VARIABLE.agentQuestions, VARIABLE.scaleOut]) {
    if (variables[name]) variables[name] = withoutSteps(record(variables[name]), new Set(downstream));
  }
  const completedNodes = checkpoint.completedNodes.filter((id) => !downstream.includes(id));
  return { variables, completedNodes, downstream };
}

const withoutSteps = (entries: Readonly<Record<string, unknown>>, steps: ReadonlySet<string>) =>
  Object.fromEntries(Object.entries(entries).filter(([key, entry]) => !steps.has(text(record(entry).nodeId, key))));
