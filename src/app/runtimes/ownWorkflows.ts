// The account's own workflows, which people keep and run again and again. Whoever signs in with another account has others.

import { messageOf } from '../../base/errors/messageOf.ts';
import { onAppWillQuit } from '../../base/quitCleanups.ts';
import { broadcast } from '../../bridge/pushes.ts';
import type { LlmNeeds } from '../../core/models/calls/llmOnce.ts';
import { ensureWorkflowWorkspace } from '../../features/tasks/runFiles/runFolder.ts';
import { askAgain } from '../../features/workflow/own/answers.ts';
import { registerOwnWorkflows } from '../../features/workflow/own/commands/register.ts';
import type { OwnWorkflowsNeeds } from '../../features/workflow/own/needs.ts';
import { OwnWorkflows } from '../../features/workflow/own/ownWorkflows.ts';
import { pruneRuns } from '../../features/workflow/own/runMemory.ts';
import { type WorkflowTaskActions, workflowTaskActions } from '../../features/workflow/own/schedules.ts';
import type { Notifications } from './notifications.ts';
import type { RunServices } from './runs.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

/** People are at work by then, and a start has enough to do. */
const TIDY_UP_AFTER_MS = 60_000;
/** Each takes one of the places for runs. The others are asked again when somebody opens them. */
const MOST_ASKED_AGAIN = 5;

export interface OwnWorkflowRuntimeNeeds
  extends RuntimeNeeds,
    Pick<
      OwnWorkflowsNeeds,
      | 'conversations'
      | 'defaultFolder'
      | 'memoryRepository'
      | 'runTraces'
      | 'placeSteps'
      | 'taskRecords'
      | 'usage'
      | 'workFolders'
    >,
    Pick<Notifications, 'notificationCenter'> {
  readonly modelCalls: LlmNeeds;
  readonly moveWorkflowsBy: (actions: Pick<WorkflowTaskActions, 'setWorkFolder'>) => void;
  readonly runServices: RunServices;
}

export function openOwnWorkflows(needs: OwnWorkflowRuntimeNeeds) {
  const { account, desktop, handlers, modelCalls: llm, notificationCenter: notices, runServices, scope } = needs;
  const { log } = desktop;
  const { followEngine, steps, ...services } = runServices;
  const open = (): OwnWorkflows => {
    const opened: OwnWorkflows = new OwnWorkflows({
      ...needs,
      ...steps(),
      ...services,
      ...{ log, notices, runTraces: needs.runTraces, runFolder: ensureWorkflowWorkspace },
      traceEngine: (engine) =>
        followEngine(engine, (workflowId) => {
          const workflowDef = opened.store.get(workflowId);
          return workflowDef && { name: workflowDef.name, workflowDef };
        }),
      emit: (event) => broadcast('WORKFLOW_EVENT', event),
    });
    return opened;
  };
  let current = open();
  const own = () => current;
  const interruptAll = () => current.interruptAll();
  onAppWillQuit('own-workflows', interruptAll);
  scope.beforeAccountKeyChange(() => void interruptAll());
  needs.settings.accountResets.onAccountReset(() => void interruptAll());
  scope.onAccountKeyChange(() => {
    current = open();
  });

  registerOwnWorkflows(handlers, { own, llm, isSignedIn: () => account.serviceAuth.getAuthState().loggedIn });
  const actions = workflowTaskActions(own);
  needs.moveWorkflowsBy(actions);

  async function tidyUp(): Promise<void> {
    if (!scope.getActiveAccountKey()) return;
    const runs = await current.runs({ limit: 500 });
    // People hear again of what still waits for them.
    const waiting = runs.filter(({ status }) => status === 'waiting_human');
    for (const { id } of waiting.slice(0, MOST_ASKED_AGAIN)) await askAgain(current, id);
    await pruneRuns({ ...needs, log });
  }
  setTimeout(
    () => void tidyUp().catch((error) => log.warn('workflow', '未能整理工作流运行', { error: messageOf(error) })),
    TIDY_UP_AFTER_MS,
  ).unref();
  return { ownWorkflows: own, workflowTaskActions: actions };
}
