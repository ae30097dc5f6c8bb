// Two steps of one employee in a row, with nothing handed over between them, are one step.

import type { NodeConfig, WorkflowDefinition, WorkflowNode } from '../document/definition.ts';
import { isPmSummaryNode } from '../document/roles.ts';
import { producedVariables, referencesOf } from '../document/variables.ts';

/** Steps with any of these hand on data, or were set up by hand: folded into another one they would lose it. */
const KEEPS_APART = ['involvesData', 'dataSource', 'outputKey', 'requires', 'prompt', 'picked', 'sideEffect'];

/** Whether the first step can become a part of the second one. */
export function mergeable(one: WorkflowNode, other: WorkflowNode, nodes: readonly WorkflowNode[]): boolean {
  const [before, after] = [one.config ?? {}, other.config ?? {}];
  if (one === other || [one, other].some((node) => node.type !== 'llm_call' || isPmSummaryNode(node))) return false;
  if (typeof before.roleId !== 'string' || before.roleId !== after.roleId) return false;
  if (KEEPS_APART.some((field) => before[field] !== undefined || after[field] !== undefined)) return false;
  if (JSON.stringify(before.toolsets ?? null) !== JSON.stringify(after.toolsets ?? null)) return false;
  if (one.next.length !== 1 || one.next[0] !== other.id) return false;
  if (nodes.some((node) => node !== one && node.next.includes(other.id))) return false;
  const results = producedVariables(one);
  return !nodes.some((node) => {
    const read = referencesOf(node);
    return results.some((name) => read.has(name));
  });
}

/** Changes the workflow and gives the steps that are gone; `into` learns which step has each of them now. */
export function mergeAdjacentSameRoleNodes(workflow: WorkflowDefinition, into?: Map<string, string>): string[] {
  const folded: string[] = [];
  for (let pair = pairIn(workflow.nodes); pair; pair = pairIn(workflow.nodes)) {
    const [one, other] = pair;
    fold(one, other);
    workflow.nodes = workflow.nodes.filter((node) => node !== one);
    for (const node of workflow.nodes) node.next = node.next.map((id) => (id === one.id ? other.id : id));
    folded.push(one.id);
    into?.set(one.id, other.id);
  }
  return folded;
}

function pairIn(nodes: readonly WorkflowNode[]): [WorkflowNode, WorkflowNode] | undefined {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  for (const node of nodes) {
    const next = byId.get(node.next[0] ?? '');
    if (next && mergeable(node, next, nodes)) return [node, next];
  }
  return undefined;
}

function fold(one: WorkflowNode, other: WorkflowNode): void {
  const both = (field: 'goal' | 'deliverable') =>
    [one.config?.[field], other.config?.[field]].filter((text) => text?.trim()).join('\n');
  const [goal, deliverable] = [both('goal'), both('deliverable')];
  const config: NodeConfig = { ...other.config, goal, ...(deliverable && { deliverable }) };
  if (one.config?.mode === 'agent-loop') config.mode = 'agent-loop';
  other.name = [one.name, other.name].filter(Boolean).join(' · ');
  other.config = config;
}
