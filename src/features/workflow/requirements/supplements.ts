// Sees to it that a new workflow covers its checklist: for items that no step sees to, steps are added, for two rounds at
// most. It changes the given workflow, so no run may use it yet.

import type { RequirementItem } from '../../../bridge/requests/taskRequirements.ts';
import { compileCheckWorkflow } from '../document/compileCheck.ts';
import type { WorkflowDefinition } from '../document/definition.ts';
import { connectWorkflowNodes } from '../document/edges.ts';
import type { AskModel, RequirementWork } from './askModel.ts';
import {
  applyCoverage,
  type CoverageMap,
  type CoverageResult,
  checkCoverage,
  isCheck,
  resultOf,
  settleChecks,
} from './coverage.ts';
import { COVERAGE_MAX_ROUNDS } from './limits.ts';
import { heirOf } from './merge.ts';
import { mergeAdjacentSameRoleNodes } from './sameRole.ts';

/** Steps that were added to a workflow. */
export interface SupplementOutcome {
  readonly added: readonly { readonly id: string; readonly covers: readonly string[] }[];
  /** All employees who work on it now. */
  readonly members: readonly string[];
  /** Edges that a new step should still get; they are drawn only as far as the workflow stays sound. */
  readonly links: readonly SupplementLink[];
}

/** Each step of `from` leads to each of `to`. */
export interface SupplementLink {
  /** The new step that they are for. */
  readonly id: string;
  readonly from: readonly string[];
  readonly to: readonly string[];
}

/** Adds steps for these items to the workflow; when it fails, the workflow is as before. */
export type SupplementWorkflow = (
  workflow: WorkflowDefinition,
  members: readonly string[],
  missing: readonly RequirementItem[],
) => Promise<SupplementOutcome>;

export interface CoverageContext extends RequirementWork {
  readonly llm: AskModel;
  /** How many employees may work on it. */
  readonly quota?: number;
  /** Absent: what is missing stays so. */
  readonly supplement?: SupplementWorkflow;
}

export interface CoveredWorkflow extends CoverageResult {
  /** The checklist, each item with its steps. */
  readonly items: readonly RequirementItem[];
  readonly members: readonly string[];
  /** The added steps that are still there: some become part of others. */
  readonly added: readonly string[];
  readonly rounds: number;
}

export async function coverAndSupplement(
  workflow: WorkflowDefinition,
  members: readonly string[],
  items: readonly RequirementItem[],
  { llm, onProgress, signal, quota, supplement }: CoverageContext,
): Promise<CoveredWorkflow> {
  const total = supplement ? COVERAGE_MAX_ROUNDS + 1 : 1;
  const links: SupplementLink[] = [];
  const added: string[] = [];
  const claimed = new Map<string, readonly string[]>();
  let crew = members;
  let rounds = 0;
  onProgress?.({ stage: 'coverage', done: 0, total });
  let result = settleChecks(await checkCoverage(items, workflow, llm), items, workflow);
  while (supplement && result.checked && rounds < COVERAGE_MAX_ROUNDS && !signal?.aborted) {
    const open = new Set(result.uncovered);
    const missing = items.filter((item) => open.has(item.id) && !isCheck(item));
    if (missing.length === 0) break;
    rounds += 1;
    // What stays uncovered is listed, and a workflow with a gap is better than none.
    const outcome = await supplement(workflow, crew, missing).catch(() => undefined);
    if (!outcome || outcome.added.length === 0) break;
    crew = outcome.members;
    links.push(...outcome.links);
    for (const { id, covers } of outcome.added) {
      added.push(id);
      for (const item of covers) claimed.set(item, [...(claimed.get(item) ?? []), id]);
    }
    onProgress?.({ stage: 'coverage', done: rounds, total });
    const again = await checkCoverage(items, workflow, llm);
    result = settleChecks(again.checked ? again : resultOf(items, joined(result.map, claimed)), items, workflow);
  }
  if (added.length > 0) result = { ...result, map: settleSupplements(workflow, links, result.map, quota) };
  const left = new Set(workflow.nodes.map(({ id }) => id));
  return {
    ...result,
    items: applyCoverage(items, result),
    members: crew,
    added: added.filter((id) => left.has(id)),
    rounds,
  };
}

const joined = (map: CoverageMap, claimed: CoverageMap): CoverageMap =>
  new Map([
    ...map,
    ...[...claimed].map(([id, nodes]) => [id, [...new Set([...(map.get(id) ?? []), ...nodes])]] as const),
  ]);

/** Draws the edges of new steps, unless the workflow would no longer run with them, and gives the map as it is then. */
export function settleSupplements(
  workflow: WorkflowDefinition,
  links: readonly SupplementLink[],
  map: CoverageMap,
  quota?: number,
): CoverageMap {
  const folded = new Map<string, string>();
  mergeAdjacentSameRoleNodes(workflow, folded);
  const stepNow = (id: string) => heirOf(id, folded);
  // Edges are added in place, so the copy has to be deep.
  const before = structuredClone(workflow.nodes);
  for (const { id, from, to } of links) {
    if (!workflow.nodes.some((node) => node.id === id)) continue;
    for (const source of from.map(stepNow)) {
      for (const target of to.map(stepNow)) connectWorkflowNodes(workflow.nodes, { source, target });
    }
  }
  if (!compileCheckWorkflow(workflow, { seatCap: quota }).ok) workflow.nodes = before;
  return new Map([...map].map(([id, nodes]) => [id, [...new Set(nodes.map(stepNow))]]));
}
