// The files that runs have made. What an expert team made is kept as a list of its own, so that it is found again after a restart.

import { isRecord } from '../../../base/loose.ts';
import type { OwnRun } from '../../../bridge/requests/ownWorkflows.ts';
import { resultKey, type WorkflowDefinition } from '../document/definition.ts';
import type { WorkflowRun } from '../engine/run.ts';
import type { ArtifactSummary, OwnWorkflowsNeeds } from './needs.ts';
import { isExpertWorkflow } from './taskConversation.ts';

const SCOPE = { type: 'local', namespace: 'expert-workflow-artifacts' };

type ArtifactNeeds = Pick<OwnWorkflowsNeeds, 'artifacts' | 'memoryRepository'>;

export async function keepArtifacts(
  { artifacts, memoryRepository }: ArtifactNeeds,
  { id: key }: Pick<WorkflowRun, 'id'>,
  workflow: WorkflowDefinition | undefined,
): Promise<void> {
  if (!workflow || !isExpertWorkflow(workflow)) return;
  const { id: workflowId } = workflow;
  const value = { workflowId, summary: await artifacts.summary(key) };
  await memoryRepository.write({
    ...{ scope: SCOPE.type, namespace: SCOPE.namespace, key, value },
    metadata: { workflowId },
  });
}

/** The run's results, also of one that an earlier process did. */
export async function artifactsOf(
  needs: ArtifactNeeds,
  { checkpoint, id: runId }: Pick<WorkflowRun, 'checkpoint' | 'id'>,
  workflow: WorkflowDefinition | undefined,
  folder: string | undefined,
): Promise<OwnRun['files']> {
  const { artifacts, memoryRepository } = needs;
  if (!artifacts.hasRun(runId)) {
    const kept = (await memoryRepository.read(SCOPE, runId))?.value;
    if (isRecord(kept) && isRecord(kept.summary)) artifacts.restore(kept.summary as unknown as ArtifactSummary);
    for (const { id, type } of workflow?.nodes ?? []) {
      const result = type === 'start' || type === 'end' ? undefined : checkpoint?.variables[resultKey(id)];
      if (result !== undefined) await artifacts.recordFromResult(runId, result);
    }
  }
  if (folder) await artifacts.scanDir(runId, folder);
  return (await artifacts.summary(runId)).deliverables;
}
