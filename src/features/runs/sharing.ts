// Tells people that helpers share a step, and how they come along: it may take minutes until their employee says something.

import { t } from '../../base/texts/translate.ts';
import { nameOf, type WorkflowNode } from '../workflow/document/definition.ts';
import { type ScaleOutReport, sharingIn } from '../workflow/scale-out/report.ts';
import type { TaskRun } from './taskRun.ts';

export function tellSharing(run: TaskRun | undefined, node: WorkflowNode, report: ScaleOutReport): void {
  if (!run) return;
  const sharing = sharingIn(report);
  const about = { nodeId: node.id, nodeName: nameOf(node) };
  run.emit({ kind: 'node-shared', ...about, sharing });
  if (report.phase !== 'batch_start' || report.batch !== 1) return;
  const { helpers, shards } = sharing;
  const values = { node: about.nodeName, shards, helpers, n: helpers };
  run.note(t('「{node}」分成 {shards} 份，由 {helpers} 名分身同时做', values), node.id);
}
