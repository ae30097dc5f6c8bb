// Finds the agent's session in which a step was at work when its run broke off, so that the run that takes its place goes on
// there: the agent still knows what it has done.

import type { RunTraceRecorder } from '../../../core/telemetry/traces/recorder.ts';
import type { RunTrace } from '../../../core/telemetry/traces/runTrace.ts';
import type { WorkflowDefinition } from '../document/definition.ts';
import type { RoleTurnRequest } from './turn.ts';

export interface ResumedRun {
  /** The run that this one takes the place of. */
  readonly rerunOfRunId?: string | undefined;
  /** A person's answer is what the run goes on with. */
  readonly resumeChoice?: object | undefined;
  readonly workflow: Pick<WorkflowDefinition, 'agentMode'>;
  /** Where that run kept its files. */
  readonly sourceFolder?: string | undefined;
}

export type FindInterruptedSession = (nodeId: string | undefined) => Promise<RoleTurnRequest['resume']>;

/** To be made once for each run. A step gets its session once: when it is done again, it begins anew. */
export function nodeResume(
  { runTraces }: { readonly runTraces: Pick<RunTraceRecorder, 'load'> },
  { rerunOfRunId, resumeChoice, sourceFolder, workflow }: ResumedRun,
): FindInterruptedSession {
  const found = new Set<string>();
  let source: Promise<RunTrace | undefined> | undefined;
  return async (nodeId) => {
    if (!nodeId || !rerunOfRunId || resumeChoice || workflow.agentMode === 'multi' || found.has(nodeId))
      return undefined;
    found.add(nodeId);
    source ??= runTraces.load(rerunOfRunId).catch(() => undefined);
    const sessionId = interruptedSessionOf(await source, nodeId);
    return sessionId === undefined ? undefined : { sessionId, directory: sourceFolder };
  };
}

/** Only of an agent that writes down what it does while it is at it. */
function interruptedSessionOf(trace: RunTrace | undefined, nodeId: string): string | undefined {
  const last = trace?.nodes[nodeId]?.attempts.at(-1);
  const wasStopped = last?.status === 'running' || (last?.status === 'failed' && trace?.status === 'cancelled');
  return wasStopped && last.midTurnPersist ? last.sessionId : undefined;
}
