// The check before a workflow is saved or run. It finds what would make a run fail, never end or invent data, and names the
// step and the way out. Nothing is spent before it passes.

import { t } from '../../../base/texts/translate.ts';
import { ancestryOf } from './ancestry.ts';
import { checkDataSources, type DataSourceInventory } from './dataSources.ts';
import { nameOf, type WorkflowDefinition, type WorkflowNode } from './definition.ts';
import type { WorkflowCompileError } from './findings.ts';
import { graphOf, type WorkflowGraph } from './graph.ts';
import { headcountOf } from './roles.ts';
import { shapeFindings, unreadableSteps } from './shape.ts';
import { stepFindings } from './stepChecks.ts';
import { ENGINE_VARIABLES, producedVariables, referencesOf } from './variables.ts';

export interface CompileOptions {
  /** How many employees may work on it. */
  readonly seatCap?: number | undefined;
  /** Variables that only the start of a run gives. */
  readonly runtimeVariables?: readonly string[] | undefined;
  readonly dataSources?: DataSourceInventory | undefined;
}

export interface CompileResult {
  readonly ok: boolean;
  readonly headcount: readonly string[];
  readonly errors: readonly WorkflowCompileError[];
  readonly warnings: readonly WorkflowCompileError[];
}

export function compileCheckWorkflow(workflow: WorkflowDefinition, options: CompileOptions = {}): CompileResult {
  const { nodes } = workflow;
  const { seatCap, dataSources } = options;
  const unreadable = unreadableSteps(nodes);
  if (unreadable.length > 0) return { ok: false, headcount: [], errors: unreadable, warnings: [] };
  const headcount = headcountOf(workflow);
  const graph = graphOf(nodes);
  const shape = shapeFindings(graph);
  // Which data a step has is only clear when the steps' order is.
  const isOrdered = shape.every(({ level }) => level === 'warning');
  const findings = [
    ...shape,
    ...nodes.flatMap((node) => stepFindings(node, graph)),
    ...(isOrdered ? missingVariables(workflow, graph, options.runtimeVariables) : []),
    ...(dataSources ? checkDataSources(workflow, dataSources) : []),
    ...(seatCap !== undefined && headcount.length > seatCap ? [overCap(headcount.length, seatCap)] : []),
  ];
  const errors = findings.filter(({ level }) => level === 'error');
  return { ok: errors.length === 0, headcount, errors, warnings: findings.filter(({ level }) => level === 'warning') };
}

const overCap = (p0: number, p1: number): WorkflowCompileError => ({
  code: 'headcount_over_cap',
  message: t('流程要用 {p0} 位员工，超过了上限 {p1} 位', { p0, p1 }),
  fix: t('把工作合并给更少的员工，或提高上限'),
  level: 'error',
  category: 'capacity',
});

/** What steps read although no step before them gives it. */
function missingVariables(
  { nodes, inputs = [] }: WorkflowDefinition,
  graph: WorkflowGraph,
  runtimeVariables: readonly string[] = [],
): WorkflowCompileError[] {
  const given = new Set([...ENGINE_VARIABLES, ...runtimeVariables, ...inputs.map(({ key }) => key)]);
  const producers = new Map<string, WorkflowNode[]>();
  for (const node of nodes) {
    for (const name of producedVariables(node)) {
      const others = producers.get(name);
      if (others) others.push(node);
      else producers.set(name, [node]);
    }
  }
  const isBefore = ancestryOf(graph);
  return nodes.flatMap((node) =>
    [...referencesOf(node)]
      .filter((name) => !given.has(name) && !producers.get(name)?.some(({ id }) => isBefore(id, node.id)))
      .map((name) => missingVariable(node, name, producers.get(name)?.[0])),
  );
}

function missingVariable(node: WorkflowNode, name: string, producer: WorkflowNode | undefined): WorkflowCompileError {
  const p0 = nameOf(node);
  return {
    nodeId: node.id,
    code: 'variable_unavailable',
    ...(producer
      ? {
          message: t('「{p0}」要用「{p1}」的结果，但「{p1}」不在它前面', { p0, p1: nameOf(producer) }),
          fix: t('把「{p1}」连到它前面，或改用前面步骤的结果', { p1: nameOf(producer) }),
        }
      : {
          message: t('「{p0}」要用的 {p1} 没有哪一步会给出', { p0, p1: name }),
          fix: t('改用前面步骤的结果，或把它写成具体内容'),
        }),
    level: 'error',
    category: 'authenticity',
  };
}
