// Mends what models often get wrong in a graph: edges to nowhere and in circles, conditions in prose, names of results that
// nobody gives. Each thing that changes what the workflow does is said in a sentence.

import { t } from '../../../base/texts/translate.ts';
import { acceptsCondition, renameConditionVariables, variablesIn } from '../document/condition.ts';
import { type NodeConfig, nameOf, resultKey, type WorkflowNode } from '../document/definition.ts';
import { freeName } from '../document/freeName.ts';
import { ancestorsOf, descendantsOf, graphOf, stepOnCycle } from '../document/graph.ts';
import { followDrawnDataFlow } from '../document/references.ts';
import { ENGINE_VARIABLES, producedVariables, referencesOf, withTextsChanged } from '../document/variables.ts';

/** What an employee writes when a loop's condition, which only people understand, is met. */
const DONE_MARK = '[DONE]';

export interface GeneratedStep {
  readonly node: WorkflowNode;
  /** As the model wrote it. */
  readonly givenId: string;
}

/** Gives the whole steps, and a sentence for each thing that people should know. */
export function mendSteps(steps: readonly GeneratedStep[]): { nodes: WorkflowNode[]; mended: string[] } {
  const nameResult = resultNames(steps);
  for (const { node } of steps) nameReferences(node, nameResult);
  const lostEdges = mendEdges(steps);
  const nodes = steps.flatMap(({ node }) => withTwoWays(node, steps));
  const mended = [
    ...lostEdges,
    ...breakCircles(nodes),
    ...nodes.flatMap((node) => mendCondition(node, nodes)),
    ...connectReaders(nodes),
  ];
  return { nodes, mended };
}

/** A branch has two ways out. Of more, the first is told from the rest, then the second, and so on. */
function withTwoWays(node: WorkflowNode, steps: readonly GeneratedStep[]): WorkflowNode[] {
  if (node.type !== 'branch' || node.next.length < 3) return [node];
  const { condition, ...config } = node.config ?? {};
  const judged = { ...config, branchJudge: { criteria: condition ?? nameOf(node), ...config.branchJudge } };
  const [first = '', ...rest] = node.next;
  const names = steps.filter((step) => rest.includes(step.node.id)).map((step) => nameOf(step.node));
  const id = freeName(`${node.id}_else`, new Set(steps.map((step) => step.node.id)));
  const others = { ...node, id, name: names.join(' / '), next: rest, config: judged };
  return [{ ...node, next: [first, others.id], config: judged }, ...withTwoWays(others, steps)];
}

function mendEdges(steps: readonly GeneratedStep[]): string[] {
  const ids = new Map(steps.toReversed().map(({ node, givenId }) => [givenId, node.id]));
  const end = steps.find(({ node }) => node.type === 'end')?.node.id ?? '';
  return steps.flatMap(({ node }) => {
    const said: string[] = [];
    const found = node.next.map((givenId) => {
      const id = ids.get(givenId);
      if (id !== undefined || givenId === '') return id ?? '';
      said.push(t('「{p0}」后面的步骤「{p1}」不存在，已去掉这条连线', { p0: nameOf(node), p1: givenId }));
      return node.type === 'branch' ? end : '';
    });
    const next = node.type === 'branch' ? found : [...new Set(found)].filter((id) => id !== '');
    node.next = node.type === 'end' ? [] : next.length === 0 && said.length > 0 ? [end] : next;
    return said;
  });
}

/** A way back becomes a way to the end: a run can't go in circles. */
function breakCircles(nodes: readonly WorkflowNode[]): string[] {
  const end = nodes.find(({ type }) => type === 'end')?.id ?? '';
  // From the start on, the step where a circle is entered is found first.
  const ordered = nodes.toSorted((one, other) => Number(other.type === 'start') - Number(one.type === 'start'));
  const said: string[] = [];
  for (
    let graph = graphOf(ordered), entry = stepOnCycle(graph);
    entry;
    graph = graphOf(ordered), entry = stepOnCycle(graph)
  ) {
    const { id } = entry;
    const behind = new Set([entry, ...descendantsOf(graph, id)]);
    for (const node of graph.predecessorsOf(id).filter((one) => behind.has(one))) {
      const others = node.next.filter((next) => next !== id);
      if (node.type === 'branch') node.next = node.next.map((next) => (next === id ? end : next));
      else node.next = others.length > 0 ? others : [end];
      const names = { p0: nameOf(node), p1: nameOf(entry) };
      said.push(t('「{p0}」不能绕回「{p1}」，已改为往后走；要退回重做，可以在人工确认时退回', names));
    }
  }
  return said;
}

/** What cannot be computed is judged by an employee. */
function mendCondition(node: WorkflowNode, nodes: readonly WorkflowNode[]): string[] {
  const { config = {} } = node;
  const produced = new Set(nodes.flatMap(producedVariables));
  const computes = (condition: string, own: readonly string[] = []) =>
    acceptsCondition(condition, (name) => produced.has(name) || own.includes(name));
  if (node.type === 'branch') {
    const { condition, branchJudge, ...rest } = config;
    if (condition !== undefined && !branchJudge && computes(condition)) return [];
    const criteria = condition ?? config.goal ?? config.question ?? nameOf(node);
    node.config = { ...rest, branchJudge: { criteria, ...branchJudge } };
    if (condition === undefined || branchJudge) return [];
    return [t('「{p0}」的条件没法计算，改由 AI 员工判断：{p1}', { p0: nameOf(node), p1: condition })];
  }
  if (node.type !== 'loop' || computes(config.exitCondition ?? '', ['result', 'iteration'])) return [];
  const goal = [
    config.goal ?? '',
    config.exitCondition ? t('做到这一点才算完成：{p0}', { p0: config.exitCondition }) : '',
  ];
  node.config = {
    ...config,
    goal: [...goal, t('完成时，在回答最后单独写一行 {p0}', { p0: DONE_MARK })].filter(Boolean).join('\n'),
    exitCondition: `String(result).includes("${DONE_MARK}")`,
  };
  return [];
}

/** Whoever reads a result has to come after the step that gives it. */
function connectReaders(nodes: readonly WorkflowNode[]): string[] {
  const said: string[] = [];
  for (const node of nodes) {
    if (node.type === 'start') continue;
    for (const name of referencesOf(node)) {
      const graph = graphOf(nodes);
      const before = new Set(ancestorsOf(graph, node.id));
      const behind = new Set([node, ...descendantsOf(graph, node.id)]);
      const producers = nodes.filter((one) => producedVariables(one).includes(name));
      if (producers.some((one) => before.has(one))) continue;
      const producer = producers.find((one) => !behind.has(one) && one.type !== 'branch' && one.type !== 'end');
      if (!producer) continue;
      producer.next = [...producer.next, node.id];
      said.push(t('「{p0}」要用「{p1}」的结果，已把它们连起来', { p0: nameOf(node), p1: nameOf(producer) }));
    }
  }
  followDrawnDataFlow(nodes);
  return said;
}

type NameFinder = (given: string) => string | undefined;

/** Finds the variable that a model means by a step's id, its name, or something like `step.output`. */
function resultNames(steps: readonly GeneratedStep[]): NameFinder {
  const variables = new Set([...ENGINE_VARIABLES, ...steps.flatMap(({ node }) => producedVariables(node))]);
  const ids = new Map(steps.flatMap(({ node }) => [[nameOf(node), node.id] as const]));
  for (const { node, givenId } of steps) ids.set(givenId, node.id);
  return (given) => {
    const name = given.trim();
    if (variables.has(name)) return name;
    const [, owner = name, suffix = ''] =
      /^(?:node_)?(.+?)[._](result|output|data|choice|last_rejection)$/.exec(name) ?? [];
    const id = ids.get(name) ?? ids.get(owner);
    if (id === undefined) return undefined;
    const exact = `node_${id}_${suffix}`;
    return variables.has(exact) ? exact : resultKey(id);
  };
}

const placeholder = /\$\{([^{}]+)\}/g;

/** Here the word says enough where there is no value. Elsewhere, such as in what a tool gets, it would be wrong. */
const READ_BY_SOMEBODY: ReadonlySet<string> = new Set([
  'goal',
  'prompt',
  'deliverable',
  'question',
  'tasks',
  'branchJudge',
]);

/** Writes every reference of the step as the run's variables are called. */
function nameReferences(node: WorkflowNode, find: NameFinder): void {
  const own = new Set(producedVariables(node));
  const named = (text: string, field: string) =>
    text.replace(placeholder, (whole, name: string) => {
      const found = find(name);
      if (found !== undefined && own.has(found)) return '';
      return found === undefined ? (READ_BY_SOMEBODY.has(field) ? name.trim() : whole) : `\${${found}}`;
    });
  const config: NodeConfig = {};
  for (const [field, value] of Object.entries(node.config ?? {})) {
    config[field] = withTextsChanged(value, (text) => named(text, field));
  }
  const { dataSource, inputs } = config;
  if (dataSource?.kind === 'upstream') {
    const refs = [dataSource.ref ?? '', ...(dataSource.refs ?? [])].flatMap((name) => find(name) ?? []);
    const { ref: _, refs: __, ...rest } = dataSource;
    const named = [...new Set(refs)];
    config.dataSource = { ...rest, ...(named[0] && { ref: named[0] }), ...(named.length > 1 && { refs: named }) };
  }
  if (inputs) {
    config.inputs = inputs.flatMap((input) => {
      if (input.from !== 'upstream') return [input];
      const key = find(String(input.key ?? ''));
      return key === undefined ? [] : [{ ...input, key }];
    });
  }
  for (const field of ['inputKey', 'optionsFrom']) {
    const name = config[field];
    const found = typeof name === 'string' ? find(name.replace(placeholder, '$1')) : undefined;
    if (found === undefined) delete config[field];
    else config[field] = found;
  }
  for (const field of ['condition', 'exitCondition'] as const) {
    const condition = node.config?.[field];
    if (condition !== undefined) config[field] = conditionWith(condition, node.type === 'loop', find);
  }
  node.config = config;
}

/** Models also write conditions with `${…}`. */
function conditionWith(condition: string, isLoop: boolean, find: NameFinder): string {
  const plain = condition.replace(placeholder, (_, name: string) => find(name) ?? name.trim());
  return variablesIn(plain, isLoop).length > 0 ? renameConditionVariables(plain, isLoop, find) : plain;
}
