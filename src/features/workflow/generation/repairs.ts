// Mends the graph of a generated workflow without asking anybody: steps that nothing leads to are joined in, loose ends
// closed, and steps left out that publish or sum up although nobody asked for it. All change the given workflow.

import { nameOf, type WorkflowDefinition, type WorkflowNode } from '../document/definition.ts';
import { ancestorsOf, descendantsOf, graphOf, type WorkflowGraph } from '../document/graph.ts';
import { isPmSummaryNode } from '../document/roles.ts';
import { minimumBusinessNodes } from './requirementData.ts';

type Steps = Pick<WorkflowDefinition, 'nodes'>;

export interface DisconnectedNodes {
  /** No way leads there from the start. */
  readonly unreachable: readonly WorkflowNode[];
  /** Reached, but no way leads on to the end. */
  readonly deadEnds: readonly WorkflowNode[];
}

export function disconnectedNodes({ nodes }: Steps): DisconnectedNodes {
  const graph = graphOf(nodes);
  const reached = joined(graph, 'start', descendantsOf);
  const ending = joined(graph, 'end', ancestorsOf);
  return {
    unreachable: nodes.filter((node) => !reached.has(node)),
    deadEnds: nodes.filter((node) => reached.has(node) && !ending.has(node)),
  };
}

function joined(graph: WorkflowGraph, type: 'start' | 'end', walk: typeof descendantsOf): ReadonlySet<WorkflowNode> {
  const roots = graph.nodes.filter((node) => node.type === type);
  return new Set(roots.flatMap((root) => [root, ...walk(graph, root.id)]));
}

/** The last step before the end, or the end itself. */
const terminalOf = ({ nodes }: Steps): WorkflowNode | undefined =>
  nodes.find(isPmSummaryNode) ?? nodes.find(({ type }) => type === 'end');

/** Gives the ids of the steps that are joined now. */
export function connectDisconnectedNodes(workflow: Steps): string[] {
  const { nodes } = workflow;
  const terminal = terminalOf(workflow);
  const start = nodes.find(({ type }) => type === 'start');
  const touched: string[] = [];
  for (let round = 0; start && round < nodes.length; round++) {
    const lost = disconnectedNodes(workflow).unreachable.filter((node) => node.type !== 'end' && node !== terminal);
    const root = lost.find(({ id }) => !lost.some(({ next }) => next.includes(id))) ?? lost[0];
    if (!root) break;
    const before = placeFor(root, lost, nodes) ?? start;
    before.next = [...before.next, root.id];
    touched.push(root.id);
  }
  for (const node of disconnectedNodes(workflow).deadEnds) {
    if (!terminal || node === terminal || node.next.length > 0) continue;
    node.next = [terminal.id];
    touched.push(node.id);
  }
  return touched;
}

/** The nearest step listed before it that may lead there. A branch has its two ways already. */
function placeFor(
  root: WorkflowNode,
  lost: readonly WorkflowNode[],
  nodes: readonly WorkflowNode[],
): WorkflowNode | undefined {
  const behind = new Set(descendantsOf(graphOf(nodes), root.id));
  const mayLead = (node: WorkflowNode) =>
    !lost.includes(node) &&
    !behind.has(node) &&
    !isPmSummaryNode(node) &&
    node.type !== 'end' &&
    node.type !== 'branch';
  return nodes.slice(0, nodes.indexOf(root)).findLast(mayLead);
}

interface Unrequested {
  /** In the request: then such steps stay. */
  readonly asked: RegExp;
  /** In the step's own words. */
  readonly does: RegExp;
}

const PUBLISHING: Unrequested = {
  asked:
    /发布|发表|发到|发给|发送|群发|推送|上架|上线|投放|publish|post|release|send|share|launch|نشر|إرسال|đăng|xuất bản|gửi|terbit|hantar/i,
  // A press release is written, not published.
  does: /(?:发布|发表|推送|上架)(?!会|稿|内容|文案|计划|方案|日期|时间)|\bpublish(?!er)|\bpost (?:it |them )?(?:to|on)\b|نشر|xuất bản|đăng (?:bài|lên)|\bterbitkan/i,
};
const SUMMING_UP: Unrequested = {
  asked: /总结|汇总|小结|归纳|复盘|summar|recap|wrap.?up|ملخص|تلخيص|tóm tắt|tổng kết|ringkas|rumus/i,
  does: /总结|汇总|小结|归纳|summar|recap|ملخص|تلخيص|tóm tắt|tổng kết|ringkas|rumus/i,
};

/** Gives how many steps are gone. */
export const stripUnrequestedPublishNodes = (workflow: WorkflowDefinition, requirement: string): number =>
  strip(workflow, requirement, PUBLISHING);

/** Only where one step is enough: larger work may need one that brings results together. */
export const stripUnrequestedSummaryNodes = (workflow: WorkflowDefinition, requirement: string): number =>
  minimumBusinessNodes(requirement) > 1 ? 0 : strip(workflow, requirement, SUMMING_UP);

/** Acts on plain chains alone, from their end, and leaves one step at least. */
function strip(workflow: WorkflowDefinition, requirement: string, { asked, does }: Unrequested): number {
  const isChain = workflow.nodes.every(
    ({ type, next }) => type !== 'branch' && type !== 'parallel' && (type === 'end' || next.length <= 1),
  );
  const terminal = terminalOf(workflow);
  if (asked.test(requirement) || !isChain || !terminal || !workflow.nodes.some(({ type }) => type === 'end')) return 0;
  for (let removed = 0; ; removed++) {
    const { nodes } = workflow;
    const business = nodes.filter((node) => node.type === 'llm_call' && !isPmSummaryNode(node));
    const last = business.find(({ next }) => next.length === 1 && next[0] === terminal.id);
    const before = nodes.filter(({ next }) => last && next.includes(last.id));
    const [only] = before;
    if (business.length <= 1 || !last || !only || before.length > 1 || !does.test(wordsOf(last))) return removed;
    only.next = [terminal.id];
    workflow.nodes = nodes.filter((node) => node !== last);
  }
}

const wordsOf = (node: WorkflowNode): string => `${nameOf(node)} ${node.config?.goal ?? node.config?.prompt ?? ''}`;
