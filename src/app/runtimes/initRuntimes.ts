// Builds everything that runs as long as the application does, in this order: each gets what stands before it. They end
// with the application, by the cleanups that they registered.

import { followActivity } from './activity.ts';
import { prepareAgentHome } from './agentHome.ts';
import { openApprovals } from './approvals.ts';
import { openConversations } from './conversations.ts';
import { openEngines } from './engines.ts';
import { openModelCalls } from './modelCalls.ts';
import { openModelSettings } from './modelSettings.ts';
import { openModels } from './models.ts';
import { openNotifications } from './notifications.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';
import { startRuntimeService } from './runtimeService.ts';
import { runtimeSteps } from './runtimeSteps.ts';
import { openTelemetry } from './telemetry.ts';
import { openWindowServices } from './windowServices.ts';

export type RuntimeContext = Awaited<ReturnType<typeof initRuntimes>>;

export async function initRuntimes(needs: RuntimeNeeds) {
  const { required, optional } = runtimeSteps(needs.desktop.log);
  openWindowServices(needs);
  const agentHome = await required('智能体目录', () => prepareAgentHome(needs));
  const approvals = await required('审批', () => openApprovals(needs));
  const engines = await required('引擎', () => openEngines({ ...needs, agentHome }));
  const yelvoApiProc = await optional('运行时服务', () => startRuntimeService({ ...needs, ...engines, agentHome }));
  const models = await required('模型', () => openModels({ ...needs, agentHome, yelvoApiProc }));
  const modelSettings = await required('模型设置', () =>
    openModelSettings({ ...needs, ...models, ...engines, agentHome, yelvoApiProc }),
  );
  const notifications = openNotifications(needs);
  const telemetry = openTelemetry(needs);
  const conversations = await required('对话', () =>
    openConversations({
      ...needs,
      ...engines,
      ...models,
      ...modelSettings,
      ...notifications,
      ...telemetry,
      approvals,
      yelvoApiProc,
    }),
  );
  const activity = followActivity({ ...needs, ...conversations });
  const modelCalls = openModelCalls({ ...needs, ...models, ...conversations, ...telemetry });
  return {
    agentHome,
    activity,
    conversations,
    modelCalls,
    approvals,
    yelvoApiProc,
    ...models,
    ...engines,
    ...modelSettings,
  };
}
