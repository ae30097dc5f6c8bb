// The employees of a generated workflow, and how their number is brought down to what is allowed.

import type { WorkflowNode } from '../document/definition.ts';
import { candidatesOf, count, ranked, type Tally } from '../document/mergeRoles.ts';

/**
 * An empty string still counts as a role here; undefined means the step has no employee and is
 * left out of the trimming.
 */
const roleOf = ({ config }: WorkflowNode): string | undefined =>
  typeof config?.roleId === 'string' ? config.roleId : undefined;

/** Gives those who stay, and hands their steps to them. */
export function fitMembersToQuota(
  nodes: readonly WorkflowNode[],
  members: readonly string[],
  quota: number,
): readonly string[] {
  // A quota below 1 means no limit. Past this line the nodes are changed in place, and
  // validateAndNormalizeGeneratedWorkflow relies on that, since it ignores the returned list.
  if (quota < 1 || members.length <= quota) return members;
  const steps = nodes.filter((node) => roleOf(node) !== undefined);
  const scores: Tally = new Map(members.map((role) => [role, 0]));
  const work: Tally = new Map(scores);
  for (const node of steps) {
    const role = roleOf(node) ?? '';
    count(scores, role, 2);
    count(work, role, 1);
    for (const candidate of new Set(candidatesOf(node))) if (candidate !== role) count(scores, candidate, 1);
  }
  // Someone whom no step names scores 0 and must not use up a place.
  const wanted = ranked(scores).filter((role) => (scores.get(role) ?? 0) > 0);
  const kept = new Set(wanted.slice(0, quota));
  const fallback = ranked(work).find((role) => kept.has(role)) ?? '';
  for (const node of steps) {
    const role = roleOf(node) ?? '';
    const candidates = candidatesOf(node).filter((candidate) => kept.has(candidate));
    // With steps a, a, b and c (candidates c, b) and a quota of 2, the scores are a 4, b 3, c 2,
    // so c's step goes to b.
    const chosen = kept.has(role) ? role : (candidates[0] ?? fallback);
    node.config = { ...node.config, roleId: chosen, candidateRoleIds: [...new Set([chosen, ...candidates])] };
  }
  return [...new Set(steps.map((node) => roleOf(node) ?? ''))];
}
