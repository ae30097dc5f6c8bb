// Tells people that helpers share a step, and how they come along: it may take minutes until their employee says something.

import { t } from '../../base/texts/translate.ts';
import { nameOf, type WorkflowNode } from '../workflow/document/definition.ts';
import type { ScaleOutReport } from '../workflow/scale-out/report.ts';
import type { TaskRun } from './taskRun.ts';

export function tellSharing(run: TaskRun | undefined, node: WorkflowNode, report: ScaleOutReport): void {
  const { batch, done = 0, helpers, phase, shards = 0, shardStates } = report;
  if (!run || helpers === undefined) return;
  const about = { nodeId: node.id, nodeName: nameOf(node) };
  const parts = shardStates?.map(({ activity, label, status }) => ({ label, status, ...(activity && { activity }) }));
  run.emit({ kind: 'node-shared', ...about, sharing: { helpers, shards, done, ...(parts && { parts }) } });
  if (phase !== 'batch_start' || batch !== 1) return;
  const values = { node: about.nodeName, shards, helpers, n: helpers };
  run.note(t('「{node}」分成 {shards} 份，由 {helpers} 名分身同时做', values), node.id);
}
