// Hands people what helps to understand a run of a workflow.

import { join } from 'node:path';
import { codeVersion } from '../../base/places/resources.ts';
import { configuredSecretValues } from '../../core/telemetry/configuredSecrets.ts';
import { connectorSecretVariables } from '../../features/connectors/connectorSecrets.ts';
import type { TaskStore } from '../../features/tasks/store/taskStore.ts';
import { tasksIn } from '../../features/tasks/store/tree.ts';
import { type RunExportNeeds, registerRunExport } from '../../features/workflow/own/exportRun.ts';
import type { OwnWorkflowStore } from '../../features/workflow/own/workflowStore.ts';
import type { Connectors } from './connectors.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface RunExportRuntimeNeeds
  extends Pick<RuntimeNeeds, 'desktop' | 'handlers' | 'settings'>,
    Pick<Connectors, 'connectorSecrets'>,
    Pick<RunExportNeeds, 'runTraces'> {
  readonly agentHome: () => string;
  readonly tasks: Pick<TaskStore, 'listWorkspaces'>;
  /**
   * A function, so the store is fetched at each search and needn't be there when the handler is
   * registered.
   */
  readonly ownWorkflows: () => { readonly store: Pick<OwnWorkflowStore, 'get'> };
}

/**
 * Reads nothing by itself: workflows and secrets are passed as functions and looked up when they
 * are asked for.
 */
export function answerRunExport(needs: RunExportRuntimeNeeds): void {
  const { agentHome, connectorSecrets, desktop, handlers, ownWorkflows, runTraces, settings, tasks } = needs;
  const { installation, log } = desktop;
  registerRunExport(handlers, {
    ...{ log, runTraces },
    logFiles: ['app.1.log', 'app.log'].map((name) => join(installation.userDataDir, 'logs', name)),
    meta: { appVersion: codeVersion(installation), platform: process.platform },
    // The account's own workflows come first; only if the store has none by this id are the tasks
    // of all workspaces searched. The first match ends the search, and without a match the result
    // is undefined.
    findWorkflow: (workflowId) =>
      ownWorkflows().store.get(workflowId) ??
      [...tasksIn(tasks.listWorkspaces())].find(({ task }) => task.workflowDef?.id === workflowId)?.task.workflowDef,
    // Collected at each call, so a key or connector secret that was set after the start is among
    // them. `agentHome()` is asked anew for the same reason.
    secrets: () =>
      configuredSecretValues({
        agentHome: agentHome(),
        appConfig: settings.appConfig,
        stored: () => connectorSecretVariables(connectorSecrets),
      }),
  });
}
