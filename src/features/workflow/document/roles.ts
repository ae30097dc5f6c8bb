// Which employees a workflow needs.

import { list, record, text } from '../../../base/loose.ts';
import type { WorkflowDefinition, WorkflowNode } from './definition.ts';

/** The project manager's summary before the end. */
export const isPmSummaryNode = ({ type, config }: WorkflowNode): boolean =>
  type === 'llm_call' && config?.isSystemPmo === true;

const WITHOUT_ROLE: ReadonlySet<string> = new Set(['start', 'end', 'human_confirm', 'tool_call']);

/** The employees that work on the step; one may be named several times. */
export function nodeRoles(node: WorkflowNode): string[] {
  const { type, config = {} } = node;
  if (WITHOUT_ROLE.has(type) || isPmSummaryNode(node)) return [];
  const roles = [
    config.roleId,
    ...(type === 'multi_agent' ? list(config.roleIds) : []),
    ...(type === 'parallel' ? list(config.tasks).map((task) => record(task).roleId) : []),
    ...(type === 'branch' ? [config.branchJudge?.roleId] : []),
  ];
  return roles.map((role) => text(role)).filter((role) => role !== '');
}

/** Each employee once, whoever is needed first comes first. */
export const headcountOf = ({ nodes }: Pick<WorkflowDefinition, 'nodes'>): string[] => [
  ...new Set(nodes.flatMap(nodeRoles)),
];
