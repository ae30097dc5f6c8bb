// Helpers who share the work of a workflow's step: they work on the agent's local service.

import type { LlmNeeds } from '../../core/models/calls/llmOnce.ts';
import type { YelvoApiProc } from '../../core/runtime/service.ts';
import type { AgentActivityTracker } from '../../features/activity/tracker.ts';
import { HelperRuns } from '../../features/workflow/dynamic-runs/inFlight.ts';
import { buildScaleOutExecutors, type SharingRun } from '../../features/workflow/dynamic-runs/members.ts';
import type { DynamicRunNeeds } from '../../features/workflow/dynamic-runs/needs.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface HelperRuntimeNeeds
  extends Pick<RuntimeNeeds, 'desktop'>,
    Pick<DynamicRunNeeds, 'buildTurnFields' | 'ownEngine' | 'resolveBrainForRole' | 'runtimeState' | 'runTraces'> {
  readonly activity: Pick<AgentActivityTracker, 'getStatus'>;
  readonly modelCalls: Pick<LlmNeeds, 'applyModelOverride'>;
  /**
   * Null when the service isn't running. It is still passed on, and whoever calls `service()` has
   * to deal with it.
   */
  readonly yelvoApiProc: YelvoApiProc | null;
}

/**
 * Builds one set of needs for all runs. Each call of `shareWork` gets the same `helperRuns`, which
 * is what lets `isServiceFree` compare one run with the others.
 */
export function openHelpers(needs: HelperRuntimeNeeds) {
  const { activity, desktop, modelCalls, yelvoApiProc } = needs;
  const helperRuns = new HelperRuns();
  const sharing: DynamicRunNeeds = {
    ...needs,
    helperRuns,
    applyModelOverride: modelCalls.applyModelOverride,
    service: () => yelvoApiProc,
    // Free means that nobody but this run uses the service. For run 'a', its own working session
    // and a session of 'b' in phase 'done' don't count, while a working session of 'b' or a helper
    // in flight for 'b' makes it false. With no helpers and no sessions, both checks hold and the
    // answer is true.
    isServiceFree: (runId) =>
      helperRuns.inFlight.every(({ owner }) => owner === runId) &&
      activity
        .getStatus()
        .sessions.every(({ phase, ref }) => phase === 'done' || phase === 'error' || ref.runId === runId),
    log: desktop.log,
  };
  return { helperRuns, shareWork: (run: SharingRun) => buildScaleOutExecutors(sharing, run) };
}
