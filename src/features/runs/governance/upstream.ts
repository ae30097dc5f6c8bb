// What a step has to know of the steps before it whose results aren't what they should be.

import { literally } from '../../../base/literally.ts';
import { isRecord, record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { NodeVerdict } from '../../../bridge/requests/taskRuns.ts';
import { nameOf, type WorkflowNode } from '../../workflow/document/definition.ts';
import { graphOf } from '../../workflow/document/graph.ts';
import { isGovernedNode } from './governed.ts';
import type { RunGovernance } from './runGovernance.ts';

const DOUBTFUL: ReadonlySet<NodeVerdict['status']> = new Set(['skipped', 'accepted_by_human', 'failed_advisory']);

export interface DoubtfulStep {
  readonly node: WorkflowNode;
  readonly status: NodeVerdict['status'];
  /** What it lacks. */
  readonly note: string;
}

/** Among those right before this one. */
export const upstreamOf = ({ needs, state }: RunGovernance, { id }: WorkflowNode): readonly DoubtfulStep[] =>
  graphOf(needs.workflow.nodes)
    .predecessorsOf(id)
    .filter(isGovernedNode)
    .flatMap((node) => {
      const verdict = state.verdicts[node.id];
      if (!verdict || !DOUBTFUL.has(verdict.status)) return [];
      return [{ node, status: verdict.status, note: verdict.missing.join('；') }];
    });

export const upstreamNotes = (steps: readonly DoubtfulStep[]): ReadonlyMap<string, string> =>
  new Map(
    steps.map(({ node, note, status }) => {
      if (status === 'skipped') return [node.id, t('这一步被跳过，没有结果。{note}', { note })];
      return [node.id, note && t('还缺：{p0}', { p0: note })];
    }),
  );

/** Steps of a written plan name those that they build on, by number or name. Of others nobody can tell. */
export function needsUpstream({ config = {} }: WorkflowNode, upstream: WorkflowNode): boolean {
  if (!isRecord(config.plan)) return false;
  const said = [config.goal, config.prompt, JSON.stringify(config.requires)].filter(Boolean).join('\n');
  const ref = String(record(upstream.config?.plan).ref ?? '');
  const isNumbered = ref !== '' && new RegExp(`(?<![\\d.])${literally(ref)}(?!\\.?\\d)`).test(said);
  return isNumbered || said.includes(nameOf(upstream));
}
