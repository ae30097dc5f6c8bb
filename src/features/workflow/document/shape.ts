// Whether a workflow can start, can end and reaches all its steps.

import { isRecord, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { ALLOWED_NODE_TYPES, nameOf, type WorkflowNode } from './definition.ts';
import type { WorkflowCompileError } from './findings.ts';
import { descendantsOf, stepOnCycle, type WorkflowGraph } from './graph.ts';

/**
 * A step of type `wait_until` passes as known even where the allowed types do not name it.
 */
const KNOWN_TYPES: ReadonlySet<string> = new Set([...ALLOWED_NODE_TYPES, 'wait_until']);

/**
 * Without a `nodeId` the key is left out altogether, which marks a finding about the whole
 * workflow. An empty string is kept as it is.
 */
const fault = (code: string, message: string, fix: string, nodeId?: string): WorkflowCompileError => ({
  ...(nodeId !== undefined && { nodeId }),
  code,
  message,
  fix,
  level: 'error',
  category: 'structure',
});

/** Of files that somebody else wrote: nothing more can be said about a workflow with such steps. */
export const unreadableSteps = (nodes: readonly WorkflowNode[]): WorkflowCompileError[] =>
  nodes.flatMap((node: unknown, at) => {
    // Read as unknown data: the declared type of a step proves nothing about a file's content. A
    // missing config counts as an empty one.
    const { id, name, next, config = {} } = record(node);
    const isReadable = typeof id === 'string' && Array.isArray(next) && isRecord(config);
    // Both lists may be missing, but once there they must be arrays: `tasks: 'x'` makes the step
    // unreadable.
    if (isReadable && [config.roleIds, config.tasks].every((value) => value === undefined || Array.isArray(value)))
      return [];
    // The name, else the id, else the place counted from 1: a third step with neither is shown as
    // "#3".
    const message = t('「{p0}」的内容不完整，读不出来', { p0: text(name) || text(id) || `#${at + 1}` });
    return [fault('step_unreadable', message, t('删掉这一步，重新添加一个'), text(id))];
  });

/**
 * Expects steps that `unreadableSteps` let through, as `node.next` is used as an array without a
 * check. Paths are followed from the first start; with no start there are no path findings, just
 * `start_missing`.
 */
export function shapeFindings(graph: WorkflowGraph): WorkflowCompileError[] {
  const { nodes } = graph;
  const starts = nodes.filter(({ type }) => type === 'start');
  return [
    ...nodes.flatMap((node) => [...identityFaults(node, graph), ...lostTargets(node, graph)]),
    ...startFaults(starts),
    ...(nodes.some(({ type }) => type === 'end')
      ? []
      : [fault('end_missing', t('流程没有结束步骤'), t('在最后加一个结束步骤，并把前面的步骤连过去'))]),
    ...cycleFaults(graph),
    ...starts.slice(0, 1).flatMap((start) => pathFindings(graph, start)),
  ];
}

function identityFaults(node: WorkflowNode, graph: WorkflowGraph): WorkflowCompileError[] {
  const { id, type } = node;
  const p0 = nameOf(node);
  // Compares the objects, not the ids: of several steps with one id the map holds a single one,
  // and the others are reported.
  if (id === '' || graph.byId.get(id) !== node) {
    const message = t('「{p0}」的编号「{p1}」是空的，或和别的步骤重复', { p0, p1: id });
    return [fault('step_id_invalid', message, t('删掉这一步，重新添加一个'), id)];
  }
  // A step with a bad id has returned above, so it gets one fault here at most.
  if (KNOWN_TYPES.has(type)) return [];
  const message = t('「{p0}」的类型「{p1}」不认识', { p0, p1: String(type) });
  return [fault('step_type_unknown', message, t('换成流程支持的步骤类型'), id)];
}

/**
 * Empty targets are passed over. Each missing one gives its own finding, under the id of the step
 * that names it.
 */
const lostTargets = (node: WorkflowNode, { byId }: WorkflowGraph): WorkflowCompileError[] =>
  node.next
    .filter((id) => id !== '' && !byId.has(id))
    .map((id) => {
      const message = t('「{p0}」后面连着的步骤「{p1}」不存在', { p0: nameOf(node), p1: id });
      return fault('next_step_missing', message, t('去掉这条连线，或连到现有的步骤'), node.id);
    });

function startFaults([start, ...more]: readonly WorkflowNode[]): WorkflowCompileError[] {
  if (!start) return [fault('start_missing', t('流程没有开始步骤'), t('在最前面加一个开始步骤，并连到第一步'))];
  // The first start counts as the right one: three starts give two findings.
  return more.map((node) =>
    fault('start_repeated', t('「{p0}」是多出来的开始步骤', { p0: nameOf(node) }), t('只留一个开始步骤'), node.id),
  );
}

function cycleFaults(graph: WorkflowGraph): WorkflowCompileError[] {
  const node = stepOnCycle(graph);
  // One step stands for the trouble, however many cycles there are.
  if (!node) return [];
  const message = t('「{p0}」后面的连线又绕回了它自己，流程永远走不完', { p0: nameOf(node) });
  const fix = t('去掉绕回来的连线；要反复做的事用循环步骤，要退回重做的由人工确认退回');
  return [fault('cycle', message, fix, node.id)];
}

/** Steps that no run would come to, and steps after which a run stops short of the end. */
function pathFindings(graph: WorkflowGraph, start: WorkflowNode): WorkflowCompileError[] {
  const reached = new Set([start, ...descendantsOf(graph, start.id)]);
  return graph.nodes.flatMap((node) => {
    const values = { p0: nameOf(node) };
    if (!reached.has(node)) {
      // A start that is not reached is an extra one, which `startFaults` has reported already.
      if (node.type === 'start') return [];
      const message = t('从开始走不到「{p0}」，它永远不会执行', values);
      return [fault('step_unreachable', message, t('从前面的步骤连到它，或把它删掉'), node.id)];
    }
    if (node.type === 'end' || graph.successorsOf(node.id).length > 0) return [];
    const message = t('「{p0}」后面没有连到结束，它的结果不会进入最后的总结', values);
    // `level` comes after the spread and so replaces the "error" that `fault` sets.
    return [{ ...fault('dead_end', message, t('把它连到下一步或结束'), node.id), level: 'warning' }];
  });
}
