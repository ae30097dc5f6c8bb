// Saves a workflow that somebody wrote or changed: only one that could run, and none that merely claims to be an expert team's.

import { CodedError } from '../../../base/codedError.ts';
import { isRecord, list, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { WorkflowDefinition, WorkflowNode } from '../document/definition.ts';
import { assertCompiles } from './assertCompiles.ts';
import type { OwnWorkflows } from './ownWorkflows.ts';
import { assertExpertWorkflowSource } from './provenance.ts';
import { isExpertWorkflow } from './taskConversation.ts';

export async function saveWorkflow(own: OwnWorkflows, given: unknown): Promise<WorkflowDefinition> {
  const { experts, needs, store } = own;
  const input = workflowFrom(given);
  const existing = store.get(input.id);
  assertExpertWorkflowSource({ input, existing, templates: needs.templates?.() ?? [], stored: store.all() });
  assertCompiles(input, needs.seatCap());
  const now = Date.now();
  const saved = { ...input, createdAt: input.createdAt ?? existing?.createdAt ?? now, updatedAt: now };
  const isExpert = isExpertWorkflow(input) || (existing !== undefined && isExpertWorkflow(existing));
  if (!isExpert) {
    store.put(saved);
    return saved;
  }
  // Its folder has a way of its own to be changed.
  const { workFolderId: _, ...unbound } = saved;
  const ofExperts = { ...saved, origin: { ...saved.origin, kind: 'expert-team' } };
  const bound = existing
    ? await experts.bindFolder(
        { ...unbound, origin: ofExperts.origin, workFolderId: existing.workFolderId ?? '' },
        false,
      )
    : await experts.bindFolder(ofExperts, true);
  store.put(bound);
  await experts.sync(bound);
  return bound;
}

/** The check of a workflow itself says which steps can't be read. */
function workflowFrom(given: unknown): WorkflowDefinition {
  const { id, name, nodes, origin, version, ...others } = record(given);
  if (!text(id)) throw new CodedError('WORKFLOW_ID_MISSING', t('工作流缺少 id'));
  if (!text(name).trim()) throw new CodedError('WORKFLOW_NAME_MISSING', t('请给工作流起个名字'));
  return {
    ...others,
    ...{ id: text(id), name: text(name).trim(), nodes: list(nodes) as WorkflowNode[] },
    version: typeof version === 'number' ? version : 1,
    ...(isRecord(origin) && { origin: { ...origin, kind: text(origin.kind) } }),
  };
}
