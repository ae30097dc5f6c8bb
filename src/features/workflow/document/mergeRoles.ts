// Brings a workflow down to as many employees as may work on it: those with the most work stay and take over the rest.

import { list, text } from '../../../base/loose.ts';
import type { NodeConfig, WorkflowDefinition, WorkflowNode } from './definition.ts';
import { headcountOf, nodeRoles } from './roles.ts';

export interface RoleMove {
  readonly nodeId: string;
  readonly from: string;
  readonly to: string;
}

export interface MergedRoles {
  readonly workflow: WorkflowDefinition;
  readonly before: readonly string[];
  readonly after: readonly string[];
  /**
   * One entry for each place where a role was replaced, so a step can appear more than once;
   * dropped candidates are not listed.
   */
  readonly reassigned: readonly RoleMove[];
}

/** Counts, in the order in which things were first counted. */
export type Tally = Map<string, number>;
/**
 * Changes the given tally. A name counted again keeps its place, which is what settles ties in
 * `ranked`.
 */
export const count = (tally: Tally, name: string, by: number): Map<string, number> =>
  tally.set(name, (tally.get(name) ?? 0) + by);

/** The highest first; equal ones keep their order. */
export const ranked = (tally: Tally): string[] =>
  [...tally].toSorted(([, one], [, other]) => other - one).map(([name]) => name);

export const candidatesOf = ({ config }: WorkflowNode): string[] =>
  list(config?.candidateRoleIds).filter((role) => typeof role === 'string');

export function mergeWorkflowRolesToCap(workflow: WorkflowDefinition, seatCap: number): MergedRoles {
  // Rounds down and never goes below one, so there is always someone to take over the work.
  const cap = Number.isFinite(seatCap) && seatCap >= 1 ? Math.floor(seatCap) : 1;
  const nodes = structuredClone(workflow.nodes);
  const before = headcountOf(workflow);
  if (before.length <= cap) return { workflow: { ...workflow, nodes }, before, after: before, reassigned: [] };

  // Starting from the headcount at zero fixes the order for ties and limits the scores to roles
  // that already work here.
  const scores: Tally = new Map(before.map((role) => [role, 0]));
  const occupied: Tally = new Map(scores);
  for (const node of nodes) {
    for (const role of nodeRoles(node)) {
      count(scores, role, 2);
      count(occupied, role, 1);
    }
    // Being a candidate weighs half as much as doing the work, and the step's own role is not
    // counted twice.
    for (const role of candidatesOf(node)) if (scores.has(role) && role !== node.config?.roleId) count(scores, role, 1);
  }
  const kept = new Set(ranked(scores).slice(0, cap));
  // Judged by work alone, without candidacies: the busiest of those who stay.
  const fallback = ranked(occupied).find((role) => kept.has(role)) ?? '';

  const reassigned: RoleMove[] = [];
  const moved = nodes.map((node) => {
    if (nodeRoles(node).length === 0) return node;
    // A candidate of the step itself goes before the general fallback.
    const heir = candidatesOf(node).find((role) => kept.has(role)) ?? fallback;
    // Records the move as well as naming the heir, so it must be called just once for each place
    // that holds a role.
    const move = (from: string): string => {
      if (from === '' || kept.has(from)) return from;
      reassigned.push({ nodeId: node.id, from, to: heir });
      return heir;
    };
    return { ...node, config: withRoles(node, kept, move) };
  });
  const merged = { ...workflow, nodes: moved };
  return { workflow: merged, before, after: headcountOf(merged), reassigned };
}

function withRoles(node: WorkflowNode, kept: ReadonlySet<string>, move: (role: string) => string): NodeConfig {
  const config = { ...node.config };
  if (text(config.roleId) !== '') config.roleId = move(text(config.roleId));
  if (config.candidateRoleIds) {
    // Read from the unchanged step, while `config.roleId` has already been moved above: the new
    // role comes first and the remaining candidates follow.
    const others = candidatesOf(node).filter((role) => kept.has(role));
    config.candidateRoleIds = [...new Set([...(config.roleId ? [config.roleId] : []), ...others])];
  }
  // Several roles may move to the same heir: with `b` going to `a`, `b, c, a` becomes `a, c`.
  if (node.type === 'multi_agent' && config.roleIds) config.roleIds = [...new Set(config.roleIds.map(move))];
  if (node.type === 'parallel' && config.tasks) {
    config.tasks = config.tasks.map((task) => (task.roleId ? { ...task, roleId: move(task.roleId) } : task));
  }
  if (node.type === 'branch' && config.branchJudge?.roleId) {
    config.branchJudge = { ...config.branchJudge, roleId: move(config.branchJudge.roleId) };
  }
  return config;
}
