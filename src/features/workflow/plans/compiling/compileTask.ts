// Makes a workflow of one task of a plan: its steps as they stand there, in their order.

import { randomUUID } from 'node:crypto';
import { t } from '../../../../base/texts/translate.ts';
import type { WorkflowDefinition, WorkflowNode } from '../../document/definition.ts';
import { headcountOf } from '../../document/roles.ts';
import { fitMembersToQuota } from '../../generation/members.ts';
import { ensurePmSummaryNode } from '../../generation/summaryStep.ts';
import type { ExplicitPlan } from '../reading/plan.ts';
import type { PlanTask } from '../reading/tasks.ts';
import { gateOf, gatePlaces } from './gates.ts';
import { type PlanRole, rolesOfNode, type Staffing } from './staffing.ts';
import { type Segment, segmentOf } from './steps.ts';

export interface TaskCompilation {
  readonly plan: Pick<ExplicitPlan, 'contractRoots'>;
  readonly staffing: Staffing;
  readonly catalog: readonly PlanRole[];
  /** Does what suits nobody else. */
  readonly fallbackRole: string;
  /** How many employees may work on it. */
  readonly quota: number;
}

export interface CompiledTask {
  readonly workflow: WorkflowDefinition;
  readonly members: readonly string[];
}

/**
 * Makes a segment of nodes for each planned step, links them, fits the members to the quota and
 * adds the summary step. The later stages work on the same node objects, so their order matters.
 */
export function compilePlanTask(task: PlanTask, compilation: TaskCompilation): CompiledTask {
  const { plan, staffing, catalog, fallbackRole, quota } = compilation;
  // Handed on to segmentOf and gateOf, so that ids stay unique within the workflow: arrows go by
  // id, and a second bearer would make them ambiguous.
  const taken = new Set(['start', 'end']);
  const segments = task.nodes.map((node) => {
    const roles = rolesOfNode(node, staffing, catalog, fallbackRole);
    return segmentOf(node, { taskId: task.id, roles, contractRoots: plan.contractRoots, taken });
  });
  const start: WorkflowNode = { id: 'start', type: 'start', name: t('开始'), config: {}, next: [] };
  const end: WorkflowNode = { id: 'end', type: 'end', name: t('结束'), config: {}, next: [] };
  const nodes = [start, ...linked(task, segments, start, end, taken), end];
  // Members are counted again after the fitting, since it may change who takes part. The summary
  // step comes after that count and so can't alter `members`.
  fitMembersToQuota(nodes, headcountOf({ nodes }), quota);
  const members = headcountOf({ nodes });
  ensurePmSummaryNode(nodes, Math.random);
  const now = Date.now();
  const workflow: WorkflowDefinition = {
    ...{ id: `wf_${randomUUID()}`, name: task.title, version: 1, agentMode: 'auto', nodes },
    ...{ createdAt: now, updatedAt: now },
  };
  return { workflow, members: members.length > 0 ? members : [fallbackRole] };
}

/** Steps follow each other, or those that they name. After a milestone nothing begins before it is passed. */
function linked(
  { nodes: planned, milestones, parallel }: PlanTask,
  segments: readonly Segment[],
  start: WorkflowNode,
  end: WorkflowNode,
  taken: Set<string>,
): readonly WorkflowNode[] {
  // For each milestone the place of the segment that it follows. `exits` holds the last node of
  // each segment, from which arrows lead on.
  const places = gatePlaces(segments, milestones.length);
  const exits = segments.map(({ nodes }) => nodes.at(-1) ?? nodes[0]);
  const all: WorkflowNode[] = [];
  /** What the next steps wait for at least, and the place of the first step behind it. */
  let gate = start;
  let first = 0;
  const lead = (from: readonly WorkflowNode[], to: WorkflowNode) => {
    for (const node of from) node.next.push(to.id);
  };
  for (const [at, { nodes }] of segments.entries()) {
    // A number that no step bears gives -1. That, the step itself and later ones are dropped, so
    // arrows only lead forward and can't form a circle.
    const named = (planned[at]?.dependsOn ?? []).map((num) => segments.findIndex((one) => one.num === num));
    const earlier = named.filter((place) => place >= 0 && place < at);
    // Without a usable name a step follows its neighbour, or nothing in a parallel task. For the
    // first step that gives -1, which `first` sorts out below.
    const before = earlier.length > 0 ? earlier : parallel ? [] : [at - 1];
    // Steps before `first` are already covered by the gate. If a gate stands behind place 2,
    // `first` is 3; the step at 3 has [2] before it, nothing stays open, and it follows the gate.
    const open = [...new Set(before)].filter((place) => place >= first).flatMap((place) => exits[place] ?? []);
    lead(open.length > 0 ? open : [gate], nodes[0]);
    all.push(...nodes);
    // Two milestones may share a place. For the second, `first` is already at + 1, so the slice is
    // empty and it follows the first gate.
    for (const milestone of milestones.filter((_, place) => places[place] === at)) {
      const next = gateOf(milestone, segments, taken);
      lead(looseEnds(exits.slice(first, at + 1), gate), next);
      all.push(next);
      gate = next;
      first = at + 1;
    }
  }
  // Without steps after the last gate, the gate itself leads to the end; in a task with no steps
  // at all, start does.
  lead(looseEnds(exits.slice(first), gate), end);
  return all;
}

/**
 * Looks at `next` as it is at that moment, so arrows between steps must be drawn before. A step
 * with a follower is left out, as the follower already waits for it.
 */
const looseEnds = (exits: readonly WorkflowNode[], gate: WorkflowNode): readonly WorkflowNode[] => {
  const open = exits.filter(({ next }) => next.length === 0);
  return open.length > 0 ? open : [gate];
};
