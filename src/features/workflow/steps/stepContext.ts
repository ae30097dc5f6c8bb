// What an executor learns about the step that it works for, and what it may ask of the run meanwhile.

import { list, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { variableToText } from '../contract/values.ts';
import { nameOf, type WorkflowNode } from '../document/definition.ts';
import type { RunningStep, StepContext, UpstreamSummary } from '../engine/executors.ts';
import type { LiveRun } from '../engine/liveRun.ts';
import { nodeVariable, type RunVariables, VARIABLE } from '../engine/run.ts';
import { askForStep } from './questions.ts';

/** A step while it runs. */
export interface Step {
  readonly live: LiveRun;
  readonly node: WorkflowNode;
  /** Only of a step that writes outside. */
  readonly idempotencyKey?: string;
}

/**
 * The key is spread in only when there is one, so a step without a key has no such property at
 * all, not an undefined one. The signal is that of the run; askEmployee in modelStep.ts lays its
 * own over it.
 */
export const runningStep = ({ live, node, idempotencyKey }: Step): RunningStep => ({
  runId: live.run.id,
  nodeId: node.id,
  nodeName: nameOf(node),
  signal: live.signal,
  ...(idempotencyKey !== undefined && { idempotencyKey }),
});

const SUMMARY_CHARS = 2400;
const PREVIEW_CHARS = 600;
const HINT_CHARS = 200;
const MAX_HANDOFF_FILES = 50;

/** `task` is the part of a step that does several things at once. */
export function buildStepContext(
  step: Step,
  task?: { readonly key: string; readonly roleId: string | undefined },
): StepContext {
  const { live, node } = step;
  const { workflow, variables } = live;
  const pipeline = pipelineOf(step);
  // pipelineOf has dropped start already and end goes here, so index and total count the work
  // alone: the second of three steps between start and end gets index 2 of 3.
  const working = pipeline.filter(({ type }) => type !== 'end');
  const upstream = upstreamOf(live, node).map((one) => summaryOf(one, variables));
  // Upstream stands in the order of finishing, so this is the step that finished last. The first
  // step of a run has none, and prev is then undefined.
  const last = upstream.at(-1);
  const next = live.graph.successorsOf(node.id).find(({ type }) => type !== 'end');
  return {
    ...runningStep(step),
    roleId: task?.roleId ?? node.config?.roleId,
    modelTier: node.config?.modelTier,
    workflowName: workflow.name,
    step: { index: working.findIndex(({ status }) => status === 'current') + 1, total: working.length },
    pipeline: pipeline.map(({ type: _, ...shown }) => shown),
    prev: last && { nodeName: last.nodeName, roleId: last.roleId, outputPreview: last.outputPreview },
    next: next && { nodeName: nameOf(next), roleId: next.config?.roleId, expectedInputHint: hintOf(next) },
    upstream,
    progress: { done: working.filter(({ status }) => status === 'done').length, total: working.length },
    recordHandoffFiles: (files) => recordHandoffFiles(step, files),
    waitForHumanInput: askForStep(step, task?.key),
    executedTools: list(record(variables[VARIABLE.executedTools])[node.id]).map((line) => text(line)),
    // Replaces the list of this step instead of adding to it, so the caller hands over the whole
    // list each time. It outlives a failed attempt: the next context shows it as executedTools,
    // until finish in step.ts takes it out.
    recordExecutedTools: (tools) => {
      variables[VARIABLE.executedTools] = { ...record(variables[VARIABLE.executedTools]), [node.id]: [...tools] };
      void live.checkpoint();
    },
  };
}

/**
 * Numbers are given after start is dropped but with end still there: start, a, b, end makes a 1, b
 * 2 and end 3. Being the current step is tested before being completed, so a step that is done
 * again shows as current.
 */
function pipelineOf({ live, node }: Step) {
  const completed = new Set(live.completedNodes);
  const steps = [...live.order.keys()].flatMap((id) => live.graph.byId.get(id) ?? []);
  return steps
    .filter(({ type }) => type !== 'start')
    .map((one, at) => ({
      type: one.type,
      idx: at + 1,
      name: nameOf(one),
      roleId: one.config?.roleId,
      status: one === node ? ('current' as const) : completed.has(one.id) ? ('done' as const) : ('pending' as const),
    }));
}

/** These hand on what they got, so the steps before them count too. */
const PASS_THROUGH: ReadonlySet<string> = new Set(['human_confirm', 'branch', 'start', 'wait_until', 'tool_call']);

/** The finished steps whose results reach this one, in the order in which they finished. */
function upstreamOf(live: LiveRun, node: WorkflowNode): WorkflowNode[] {
  const found = new Set<WorkflowNode>();
  const queue = [...live.graph.predecessorsOf(node.id)];
  // The loop also visits what is pushed while it runs. If a leads through a human_confirm and a
  // branch to this step, it finds the branch, then the human_confirm, then a, and stops there
  // because a model step passes nothing through. The set keeps a cycle from running on.
  for (const one of queue) {
    if (found.has(one)) continue;
    found.add(one);
    if (PASS_THROUGH.has(one.type)) queue.push(...live.graph.predecessorsOf(one.id));
  }
  // Going through completedNodes, not through what was found, gives the order of finishing and
  // leaves out predecessors that haven't finished, such as the way that a branch didn't take.
  return live.completedNodes
    .flatMap((id) => live.graph.byId.get(id) ?? [])
    .filter((one) => found.has(one) && one.type !== 'start' && one.type !== 'branch');
}

function summaryOf(node: WorkflowNode, variables: RunVariables): UpstreamSummary {
  const choice = variables[nodeVariable(node, 'choice')];
  // For a confirmation, what the person chose stands in for the result. A result is turned into
  // text without a limit here, so that headAndTail alone cuts it and truncated tells the truth.
  const output =
    node.type === 'human_confirm' && typeof choice === 'string'
      ? `${t('人工确认已通过。确认时的选择与补充意见（后续步骤必须照此执行）：')}\n${choice}`
      : variableToText(variables[nodeVariable(node, 'result')], Number.POSITIVE_INFINITY);
  const deliverable = text(node.config?.deliverable).trim();
  const [summary, truncated] = headAndTail(output, SUMMARY_CHARS);
  return {
    nodeId: node.id,
    nodeName: nameOf(node),
    roleId: node.config?.roleId,
    ...(deliverable !== '' && { deliverable }),
    files: paths([...handoffFilesOf(variables, node), ...verdictFilesOf(variables, node)]),
    summary,
    truncated,
    outputPreview: preview(output),
  };
}

export const preview = (output: string): string =>
  output.length <= PREVIEW_CHARS ? output : `${output.slice(0, PREVIEW_CHARS)}\n${t('…（仅显示上游输出摘要）')}`;

/**
 * Keeps more of the beginning than of the end. With a limit of 2400, a text of 3000 characters
 * gives a head of 1488 and a tail of 872, and the mark between them says that 640 are left out;
 * the 40 set aside make room for that mark.
 */
export function headAndTail(output: string, limit: number): [shown: string, isTruncated: boolean] {
  if (output.length <= limit) return [output, false];
  const head = Math.floor(0.62 * limit);
  const tail = Math.max(200, limit - head - 40);
  const omitted = output.length - head - tail;
  const mark = t('…（中间省略约 {omitted} 字，完整内容见上游产出文件或运行记录）…', { omitted });
  return [`${output.slice(0, head)}\n${mark}\n${output.slice(-tail)}`, true];
}

/**
 * The template as it was written: references to variables aren't filled, since their values may
 * not exist before that step begins.
 */
const hintOf = ({ config }: WorkflowNode): string => (text(config?.prompt) || text(config?.goal)).slice(0, HINT_CHARS);

/**
 * The first mention of a path decides its place; blanks and repetitions drop out.
 */
const paths = (files: readonly unknown[]): string[] => [
  ...new Set(files.map((file) => text(file).trim()).filter((file) => file !== '')),
];
const handoffFilesOf = (variables: RunVariables, node: WorkflowNode) =>
  list(record(variables[VARIABLE.handoffFiles])[node.id]);
const verdictFilesOf = (variables: RunVariables, node: WorkflowNode) =>
  list(record(record(record(variables[VARIABLE.governance]).verdicts)[node.id]).files);

function recordHandoffFiles({ live, node }: Step, files: readonly unknown[]): void {
  const added = paths(files).slice(0, MAX_HANDOFF_FILES);
  if (added.length === 0) return;
  const { variables } = live;
  // Earlier files come first, so once 50 are kept, later ones are dropped. The record is built
  // anew below, which leaves copies of the variables taken before as they were.
  const kept = paths([...handoffFilesOf(variables, node), ...added]).slice(0, MAX_HANDOFF_FILES);
  variables[VARIABLE.handoffFiles] = { ...record(variables[VARIABLE.handoffFiles]), [node.id]: kept };
  void live.checkpoint();
}
