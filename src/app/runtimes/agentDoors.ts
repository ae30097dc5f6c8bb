// The doors by which agents reach the application: the bridge for their tools, and the application's own tools. Both stand
// before any agent starts, since agents are told where they are. What answers behind them comes to stand later.

import { messageOf } from '../../base/errors/messageOf.ts';
import { record } from '../../base/loose.ts';
import { engineManifest } from '../../base/places/resources.ts';
import { onAppWillQuit } from '../../base/quitCleanups.ts';
import { t } from '../../base/texts/translate.ts';
import type { OneAtATime } from '../../base/workQueue.ts';
import { broadcast } from '../../bridge/pushes.ts';
import type { McpBridgeActivity } from '../../bridge/requests/connectors.ts';
import type { MemoryRepository } from '../../core/accounts/sharedMemory/memoryEntry.ts';
import { removeQuorvaneConfigMcpServer, upsertQuorvaneConfigMcpServer } from '../../core/models/agentHome/blocks.ts';
import { clearAgentParked } from '../../core/models/agentHome/parkedServers.ts';
import { listMainModelChoices, readEffectiveMainModel } from '../../core/models/mainModel/mainModel.ts';
import { type MainModelNeeds, setMainModel } from '../../core/models/mainModel/switch.ts';
import { listAiEmployees } from '../../features/agent-bridge/aiEmployees.ts';
import { AppBridgeMcpServer, type AppNeighbours } from '../../features/agent-bridge/appServer/appServer.ts';
import { WorkflowBridgeServer } from '../../features/agent-bridge/bridge.ts';
import { aggregateRealtimeTasks } from '../../features/agent-bridge/liveTasks.ts';
import { listRunnableWorkflows } from '../../features/agent-bridge/runnableWorkflows.ts';
import type { ConversationStore } from '../../features/conversations/conversationStore.ts';
import type { RoleLoader } from '../../features/conversations/roles/roleLoader.ts';
import { tasksIn } from '../../features/tasks/store/tree.ts';
import { workflowPersister } from '../../features/workflow/engine/runStore.ts';
import type { OwnWorkflowStore } from '../../features/workflow/own/workflowStore.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';
import type { Tasks } from './tasks.ts';

const APP_SERVER = 'app-bridge';

export type AgentDoors = Awaited<ReturnType<typeof openAgentDoors>>;

export async function openAgentDoors(needs: RuntimeNeeds & { readonly agentHome: () => string }) {
  const { agentHome, desktop, mainWindow, scope, settings } = needs;
  const { host, installation, log } = desktop;
  const workflowBridge = new WorkflowBridgeServer(log);
  const appServer = new AppBridgeMcpServer({
    log,
    onActivity(activity) {
      broadcast('MCP_BRIDGE_ACTIVITY', activity);
      const isLooking = mainWindow.current()?.state.focused === true;
      if (!activity.quiet && !isLooking && settings.settingsStore.get('notifications.enabled')) tell(activity);
    },
  });
  const tell = ({ summary }: McpBridgeActivity) =>
    void host.notify({ title: t('AI 员工使用了应用'), body: summary }).catch(() => {});

  onAppWillQuit('workflow-bridge', () => workflowBridge.stop());
  try {
    await workflowBridge.start();
  } catch (error) {
    log.warn('workflow-bridge', 'Tools of agents cannot reach the application', { error: messageOf(error) });
  }

  const isAgentShipped = record(engineManifest(installation)['quorvane-agent']).include !== false;
  if (isAgentShipped) {
    onAppWillQuit('mcp-bridge', () => appServer.stop());
    try {
      const { port, token } = await appServer.start();
      const publish = () => {
        try {
          upsertQuorvaneConfigMcpServer(agentHome(), APP_SERVER, `http://127.0.0.1:${port}/mcp`, token);
          clearAgentParked(agentHome(), [APP_SERVER]);
        } catch (error) {
          const message = '写 config.yaml mcp_servers 失败（IM 经 MCP 调 app 不可用，不阻塞）';
          log.warn('mcp-bridge', message, { error: messageOf(error) });
        }
      };
      publish();
      scope.onAccountKeyChange(publish);
    } catch (error) {
      log.warn('mcp-bridge', 'The own tools cannot be reached', { error: messageOf(error) });
      try {
        removeQuorvaneConfigMcpServer(agentHome(), APP_SERVER);
      } catch {
        // Agents find out by themselves that nobody answers there.
      }
    }
  }
  return { workflowBridge, appServer };
}

export interface BehindDoorsNeeds
  extends RuntimeNeeds,
    AgentDoors,
    Pick<Tasks, 'tasks'>,
    Required<Pick<AppNeighbours, 'mcpFunnel' | 'skillFunnel'>> {
  readonly mainModel: MainModelNeeds & { readonly oneAtATime: OneAtATime };
  readonly memoryRepository: MemoryRepository;
  readonly ownWorkflows: () => { readonly store: Pick<OwnWorkflowStore, 'all'> };
  readonly conversations: {
    readonly conversations: Pick<ConversationStore, 'list'>;
    readonly roleLoader: Pick<RoleLoader, 'getAll'>;
  };
}

/** Runs of tasks, the cluster, chat programs, scheduled jobs and resources answer as soon as they are handed in here. */
export function answerBehindDoors(needs: BehindDoorsNeeds): void {
  const { appServer, conversations, desktop, mainModel, mcpFunnel, memoryRepository, skillFunnel, tasks } = needs;
  const { log } = desktop;
  const listWorkspaces = () => tasks.listWorkspaces();
  const runs = workflowPersister(memoryRepository);
  const listRuns = async () => {
    const ofTasks = [...tasksIn(tasks.listWorkspaces())].map(({ task }) => [task.workflowDef?.id, task.name] as const);
    const own = needs.ownWorkflows().store.all();
    const names = new Map([...ofTasks, ...own.map(({ id, name }) => [id, name] as const)]);
    return (await runs.loadAll()).map((run) => ({ ...run, workflowName: names.get(run.workflowId) }));
  };
  appServer.workWith({
    mcpFunnel,
    skillFunnel,
    listWorkspaces,
    listTasks: () => aggregateRealtimeTasks({ listRuns }, log),
    listAiEmployees: async () =>
      listAiEmployees(await conversations.conversations.list(), conversations.roleLoader.getAll()),
    mainModel: {
      current: () => readEffectiveMainModel(mainModel),
      choices: () => listMainModelChoices(mainModel),
      set: (request) => mainModel.oneAtATime(() => setMainModel(mainModel, request)),
    },
  });
  needs.workflowBridge.route('/workflows', () => ({
    status: 200,
    body: { ok: true, workflows: listRunnableWorkflows(listWorkspaces()) },
  }));
}
