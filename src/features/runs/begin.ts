// The first moments of a run that the engine has: from here on it can be found, its record says that it runs, and others hear
// of it. Its first step begins only then.

import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import type { EventBus } from '../../bridge/eventBus.ts';
import type { TelemetryClient } from '../../core/telemetry/tasks/client.ts';
import { workflowNodesSig } from '../tasks/commands/treeSummary.ts';
import type { StartedAttempt } from './start.ts';
import type { TaskRun } from './taskRun.ts';

export interface BeginningNeeds {
  readonly eventBus: Pick<EventBus, 'emit'>;
  readonly taskRecords?: Pick<TelemetryClient, 'begin' | 'list'> | undefined;
  readonly log: Pick<Log, 'warn'>;
}

export function beginRun(needs: BeginningNeeds, { notes, requirements, run, trigger }: StartedAttempt): void {
  const { earlier, request, rootTriggerMessage, startedAt, task, transcriptFrom: from } = run.prepared;
  const { autoResumes, rerunFrom, resume, said, triggerMessage } = request;
  const triggerId = resume ? earlier?.transcriptRange?.triggerId : trigger?.id;
  const beginning = {
    ...{ startedAt, rootTriggerMessage, triggerMessage },
    workflowFingerprint: workflowNodesSig(task.workflowDef?.nodes ?? []),
    transcriptRange: { from, to: from, ...(triggerId && { triggerId }) },
    ...(requirements.version !== undefined && { checklistVersion: requirements.version }),
    ...(said && { said }),
    ...(rerunFrom && { rerunOf: rerunFrom.runId }),
    ...(autoResumes !== undefined && { autoResumes }),
  };
  run.begin(beginning, trigger);
  for (const note of notes) run.note(note);
  announce(needs, run);
}

/** What others make of it never keeps a run from going on. */
function announce({ eventBus, log, taskRecords }: BeginningNeeds, run: TaskRun): void {
  const { groupSessionId: conversationId, prepared, runId, taskId, workflow } = run;
  const { requestId = runId, rerunFrom, telemetryInput } = prepared.request;
  try {
    eventBus.emit({ type: 'workflow.run.started', runId, conversationId });
  } catch (error) {
    log.warn('runOrchestrator', '运行开始的通知没有送达', { runId, error: messageOf(error) });
  }
  const scope = `task:${taskId}`;
  const source = rerunFrom && taskRecords?.list(scope, rerunFrom.runId)[0];
  taskRecords?.begin({
    ...telemetryInput,
    ...{ scope, runId, workflowId: workflow.id, requestId },
    ...(source && { retryOfRootTaskId: source.rootTaskId }),
  });
}
