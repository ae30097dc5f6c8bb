// A run as pages show it: each of its steps, what it asks people, and what it has made.

import { number, text } from '../../../base/loose.ts';
import type { BrokenWrite, OwnRun } from '../../../bridge/requests/ownWorkflows.ts';
import { isOver } from '../engine/run.ts';
import { SIDE_EFFECT_SCOPE } from '../turns/sideEffectStore.ts';
import { askAgain } from './answers.ts';
import { artifactsOf } from './artifacts.ts';
import { folderOf, isDryRun, requestOf } from './attempts.ts';
import type { OwnWorkflows } from './ownWorkflows.ts';
import { unmasked } from './results.ts';
import { summaryOf } from './runMemory.ts';

export async function viewOf(own: OwnWorkflows, runId: string): Promise<OwnRun | null> {
  await askAgain(own, runId);
  const run = await own.run(runId);
  if (!run) return null;
  const variables = run.checkpoint?.variables ?? {};
  const dry = isDryRun(variables);
  const folder = dry ? undefined : await folderOf(own.needs, run);
  return {
    ...summaryOf(run),
    ...{ error: run.error, folder, request: requestOf(variables), isDryRun: dry },
    files: dry ? [] : await artifactsOf(own.needs, run, own.store.get(run.workflowId), folder),
    brokenWrites: isOver(run) && run.status !== 'success' ? await brokenWritesOf(own, run.workflowId) : [],
    cards: own.confirmations.cardsOf(run.id),
    // Last, since employees go on writing: what came meanwhile would be missing.
    steps: await unmasked(own.needs, runId, own.steps.of(run)),
  };
}

/** What the workflow's runs began to write outside and never ended. */
async function brokenWritesOf({ engine, needs }: OwnWorkflows, workflowId: string): Promise<readonly BrokenWrite[]> {
  const atWork = new Set<string>(engine.getActiveRuns().map(({ id }) => id));
  const effects = await needs.memoryRepository.listSummaries(SIDE_EFFECT_SCOPE);
  return effects.flatMap(({ key: effectKey, metadata = {}, updatedAt }) => {
    const { businessKey, nodeId, runId, status } = metadata;
    const isBroken = status === 'started' && metadata.workflowId === workflowId && !atWork.has(text(runId));
    const at = number(metadata.updatedAt, updatedAt);
    return isBroken ? [{ effectKey, nodeId: text(nodeId), businessKey: text(businessKey), updatedAt: at }] : [];
  });
}
