// Builds everything that runs as long as the application does, in this order: each gets what stands before it. They end
// with the application, by the cleanups that they registered.

import { RoutingEvents } from '../../features/skills/routing/events.ts';
import { registerTaskSettingsHandlers } from '../../features/tasks/runFiles/register.ts';
import { followActivity } from './activity.ts';
import { answerBehindDoors, openAgentDoors } from './agentDoors.ts';
import { prepareAgentHome } from './agentHome.ts';
import { keepAgentPolicy } from './agentPolicy.ts';
import { openApprovalBridges } from './approvalBridges.ts';
import { openApprovals } from './approvals.ts';
import { answerChatCommands } from './chatCommands.ts';
import { answerCompanyData, openCompanyData } from './companyData.ts';
import { openCompanyPolicy } from './companyPolicy.ts';
import { openLocalComponents } from './components.ts';
import { openConnectorMarket } from './connectorMarket.ts';
import { answerConnectors, openConnectors } from './connectors.ts';
import { openConversations } from './conversations.ts';
import { openCouncil } from './council.ts';
import { openDocumentReading } from './documentReading.ts';
import { openEngineCommands } from './engineCommands.ts';
import { openEngines } from './engines.ts';
import { openHelpers } from './helpers.ts';
import { openHooks } from './hooks.ts';
import { openIntentRouting } from './intentRouting.ts';
import { resumeInterruptedRuns } from './interruptedRuns.ts';
import { openKnowledge } from './knowledge.ts';
import { openLocalModel } from './localModel.ts';
import { answerMachineQuestions } from './machine.ts';
import { openMemory } from './memory.ts';
import { openMigration } from './migration.ts';
import { openModelCalls } from './modelCalls.ts';
import { openModelChoices } from './modelChoices.ts';
import { openModelSettings } from './modelSettings.ts';
import { openModels } from './models.ts';
import { openModelChecks, openModelTiers } from './modelTiers.ts';
import { openNotifications } from './notifications.ts';
import { openOperations } from './operations.ts';
import { openOwnWorkflows } from './ownWorkflows.ts';
import { openPluginBundles } from './plugins.ts';
import { openProjectManager } from './projectManager.ts';
import { openPromptStudio } from './promptStudio.ts';
import { openEngineRepair } from './repair.ts';
import { openResources } from './resources.ts';
import { answerRunExport } from './runExport.ts';
import { openRuns } from './runs.ts';
import { openRunTraces } from './runTraces.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';
import { startRuntimeService } from './runtimeService.ts';
import { runtimeSteps } from './runtimeSteps.ts';
import { openSetUp, openSetUpCards } from './setUp.ts';
import { openSharedMemory } from './sharedMemory.ts';
import { openSkillFinding } from './skillFinding.ts';
import { openSkills } from './skills.ts';
import { answerTaskCommands } from './taskCommands.ts';
import { openTaskRecords } from './taskRecords.ts';
import { answerTaskRequirements } from './taskRequirements.ts';
import { openTasks } from './tasks.ts';
import { answerTaskTransfer } from './taskTransfer.ts';
import { openTeam } from './team.ts';
import { openTelemetry } from './telemetry.ts';
import { nameTextRecognition } from './textRecognition.ts';
import { openTranslation } from './translation.ts';
import { openTurnHints } from './turnHints.ts';
import { answerUsageQuota } from './usageQuota.ts';
import { followWakeUps } from './wakeUp.ts';
import { openWindowServices } from './windowServices.ts';
import { openWorkflows } from './workflows.ts';

/**
 * Derived from what `initRuntimes` returns, so adding or removing a member there changes this type
 * for everyone who uses it.
 */
export type RuntimeContext = Awaited<ReturnType<typeof initRuntimes>>;

/**
 * The order of the statements is the order of dependencies, so a step can't be moved above the one
 * whose result it takes. Where two parts need each other, the earlier one is opened with a
 * function that is filled in later: `applyConnectorsBy`, `followTeam`, `readBy`, `hintBy` and
 * `setUpBy`. In the spread arguments a later object wins if two have a member of the same name.
 */
export async function initRuntimes(needs: RuntimeNeeds) {
  const { required, optional } = runtimeSteps(needs.desktop.log);
  openWindowServices(needs);
  answerMachineQuestions(needs);
  // What comes back is a function that tells the folder, not the folder itself. It is handed on in
  // that form.
  const agentHome = await required('智能体目录', () => prepareAgentHome(needs));
  nameTextRecognition({ ...needs, agentHome });
  // Before approvals and engines: the engines put `connectorGuard` and `connectorSecrets` into the
  // agents' variables.
  const connections = openConnectors({ ...needs, agentHome });
  // Must stand before the engines, whose variables carry the address of `workflowBridge`. What
  // answers behind these doors is connected near the end, in `answerBehindDoors`. The call isn't
  // wrapped in a named step, so a rejection here ends `initRuntimes` directly.
  const agentDoors = await openAgentDoors({ ...needs, agentHome });
  // The engines read the approval timeout from `execPolicy`, so this can't come after them.
  const approvals = await required('审批', () => openApprovals({ ...needs, ...connections }));
  const engines = await required('引擎', () =>
    openEngines({ ...needs, ...connections, ...agentDoors, agentHome, approvals }),
  );
  followWakeUps({ ...needs, ...engines });
  openCompanyPolicy({ ...needs, ...engines, agentHome, approvals });
  const companyData = openCompanyData({ ...needs, ...engines });
  // The team is opened before the model tiers exist. `followTeam` is kept and called as soon as
  // they do.
  const { followTeam } = openTeam({ ...needs, companyData });
  keepAgentPolicy({ ...needs, agentHome, approvals, companyData });
  // The application can go on without this service. Then `yelvoApiProc` is null, and each step
  // below that gets it must accept that.
  const yelvoApiProc = await optional('运行时服务', () =>
    startRuntimeService({ ...needs, ...engines, agentHome, approvals }),
  );
  const { pyPluginInstaller } = openLocalComponents({ ...needs, yelvoApiProc });
  const { loadResidency } = answerCompanyData({ ...needs, ...engines, agentHome, companyData, yelvoApiProc });
  const models = await required('模型', () => openModels({ ...needs, agentHome, yelvoApiProc }));
  const modelSettings = await required('模型设置', () =>
    openModelSettings({ ...needs, ...models, ...engines, agentHome, yelvoApiProc }),
  );
  // The connectors were opened long before the model settings, so they receive the function that
  // applies a change only now.
  connections.applyConnectorsBy(modelSettings.applyModelRuntimeChange);
  // `readyForTurn` is needed twice further down, by the conversations and by the engine commands.
  const { readyForTurn } = openLocalModel({ ...needs, ...engines, ...modelSettings, agentHome });
  const modelChoices = openModelChoices({ ...needs, ...models });
  const notifications = openNotifications(needs);
  const telemetry = openTelemetry(needs);
  const { taskRecords } = openTaskRecords(needs);
  answerUsageQuota({ ...needs, ...telemetry, yelvoApiProc });
  const { memoryRepository } = openSharedMemory(needs);
  const { runTraces } = openRunTraces({ ...needs, ...telemetry, memoryRepository });
  const tasks = await required('任务', () => openTasks({ ...needs, memoryRepository }));
  // One object for three users: conversations record the use of skills in it, and skill finding
  // and the runs get the same instance. A second one would split the events.
  const skillEvents = new RoutingEvents(needs.scope);
  // The conversations ask for hints through `askTurnHints`, but those who give hints are opened
  // after them. `hintBy` names them later.
  const { askTurnHints, hintBy } = openTurnHints();
  // This breaks a circle: conversations need document reading, that needs model calls, and model
  // calls need the conversations. `readBy` closes it once `modelCalls` exists.
  const { documentReading, readBy } = openDocumentReading(yelvoApiProc);
  // `setUpBy` is held back because the cards that it takes need the conversations, skills and
  // market, while the rest of the object already goes into the conversations.
  const { setUpBy, ...setUp } = openSetUp();
  const conversations = await required('对话', () =>
    openConversations({
      ...needs,
      ...connections,
      ...engines,
      ...models,
      ...modelSettings,
      ...modelChoices,
      ...notifications,
      ...telemetry,
      ...tasks,
      ...setUp,
      readyForTurn,
      askTurnHints,
      documentReading,
      // Wrapped in an arrow function, so that the method keeps its `skillEvents` when the
      // conversations call it.
      recordSkillToolUse: (use) => skillEvents.recordSkillToolUse(use),
      taskRecords,
      agentHome,
      approvals,
      yelvoApiProc,
    }),
  );
  openOperations({ ...needs, ...engines, ...telemetry, ...tasks, ...conversations, yelvoApiProc });
  // Watches conversations and tasks, so it comes after both. The helpers ask it whether other runs
  // are using the service, and it is returned to the caller too.
  const activity = followActivity({ ...needs, ...conversations, ...tasks });
  const modelTiers = openModelTiers({ ...needs, ...models });
  // The tiers exist now, so the team opened further up can be connected to them.
  followTeam(modelTiers);
  // Needs the conversations, which is why all that asks a model for itself stands below this
  // statement.
  const modelCalls = openModelCalls({ ...needs, ...models, ...conversations, ...telemetry, modelTiers });
  // From here on document reading can ask a model. Nothing before this may rely on it doing so.
  readBy(modelCalls);
  answerChatCommands({ ...needs, ...models, ...telemetry, ...conversations, modelCalls });
  openIntentRouting({ ...needs, ...models, modelCalls });
  openModelChecks({ ...needs, ...models, ...telemetry, modelTiers, modelCalls, yelvoApiProc });
  openApprovalBridges({ ...needs, ...engines, ...conversations, agentHome, approvals, modelCalls });
  // `conversations` is passed here as one member, elsewhere it is spread. The two forms aren't
  // interchangeable: each step declares which one it reads.
  const { coordinator } = openEngineCommands({
    ...needs,
    ...engines,
    ...models,
    ...modelSettings,
    ...modelChoices,
    ...telemetry,
    readyForTurn,
    approvals,
    conversations,
    memoryRepository,
  });
  openEngineRepair({ ...needs, ...engines, ...modelSettings, agentHome, conversations, yelvoApiProc });
  answerConnectors({ ...needs, ...models, ...connections, approvals, conversations, modelCalls });
  // Kept for `answerTaskCommands`, which can be connected only after the runs exist.
  const checklists = answerTaskRequirements({ ...needs, ...conversations, ...tasks, modelCalls });
  const skills = openSkills({ ...needs, ...engines, agentHome, conversations });
  answerTaskTransfer({ ...needs, ...connections, ...conversations, ...tasks, ...skills });
  openMigration({ ...needs, ...connections, ...conversations, agentHome });
  // `openHooks` reaches for `conversations.hooks`, so it needs the object whole. The service that
  // it returns goes to the plugin bundles next.
  const { hooks } = openHooks({ ...needs, ...engines, agentHome, conversations });
  openPluginBundles({ ...needs, ...connections, ...skills, agentHome, hooks });
  const skillFinding = openSkillFinding({ ...needs, ...skills, agentHome, skillEvents });
  const connectorMarket = openConnectorMarket({ ...needs, ...connections, ...skillFinding, ...setUp });
  const { knowledge } = openKnowledge({ ...needs, modelCalls, yelvoApiProc });
  const { chatMemory } = openMemory({ ...needs, ...conversations, ...models, modelCalls });
  // Comes after the last of its sources, `chatMemory`. From now on `askTurnHints` has somebody to
  // turn to.
  hintBy({ ...skillFinding, ...connectorMarket, chatMemory, knowledge, modelCalls });
  const setUpCards = openSetUpCards({
    ...needs,
    ...connections,
    ...skills,
    ...skillFinding,
    ...connectorMarket,
    agentHome,
    companyData,
    conversations,
    yelvoApiProc,
  });
  // Fills in the set-up that the conversations and the connector market already hold.
  setUpBy(setUpCards);
  const { projectManager } = openProjectManager({ ...needs, ...conversations, ...models, ...tasks, modelCalls });
  // `activity` and the `helperRuns` made inside are what tell a run whether it has the service to
  // itself, so this stands after `followActivity` and before the runs.
  const helpers = openHelpers({
    ...needs,
    ...conversations,
    ...engines,
    activity,
    modelCalls,
    runTraces,
    yelvoApiProc,
  });
  // Collects nearly all that was opened before, so it stands late. `runs` serves the task
  // commands, `runServices` the own workflows, and `advanceChains` the resuming at the end.
  const { advanceChains, runs, runServices } = openRuns({
    ...needs,
    ...helpers,
    ...connections,
    ...conversations,
    ...engines,
    ...models,
    ...notifications,
    ...setUpCards,
    ...skillFinding,
    ...connectorMarket,
    ...tasks,
    ...telemetry,
    agentHome,
    approvals,
    companyData,
    loadResidency,
    memoryRepository,
    modelCalls,
    modelTiers,
    projectManager,
    runTraces,
    skillEvents,
    taskRecords,
    yelvoApiProc,
  });
  registerTaskSettingsHandlers(needs.handlers, { ...connections, ...conversations, ...tasks, runTraces, runs });
  answerTaskCommands({ ...needs, ...conversations, ...tasks, ...checklists, memoryRepository, runTraces, runs });
  // Takes `runServices` from the runs just opened. `ownWorkflows` then goes to the agents' doors
  // and to the export.
  const { ownWorkflows } = openOwnWorkflows({
    ...needs,
    ...conversations,
    ...notifications,
    ...telemetry,
    ...{ memoryRepository, modelCalls, runServices, runTraces, taskRecords },
  });
  // The doors have been open since before the engines. Their answers need tasks, skills, the
  // market and own workflows, so they can be connected only here.
  answerBehindDoors({
    ...needs,
    ...agentDoors,
    ...modelSettings,
    ...tasks,
    ...skillFinding,
    ...connectorMarket,
    conversations,
    memoryRepository,
    ownWorkflows,
  });
  openResources({
    ...needs,
    ...agentDoors,
    ...connections,
    ...models,
    ...modelSettings,
    ...skills,
    ...telemetry,
    agentHome,
    conversations,
    pyPluginInstaller,
    yelvoApiProc,
  });
  openWorkflows({ ...needs, ...conversations, ...tasks, companyData, modelCalls, modelTiers, yelvoApiProc });
  answerRunExport({ ...needs, ...connections, ...tasks, agentHome, ownWorkflows, runTraces });
  openPromptStudio({ ...needs, modelCalls });
  openCouncil({ ...needs, ...models, ...telemetry, modelCalls });
  openTranslation({ ...needs, ...models, modelCalls, loadResidency });
  // Not awaited, as it may wait up to a minute for the service and then rests, which would hold up
  // the start. It runs up to its first wait at once, so its listener for the computer's waking is
  // attached before this function returns.
  void resumeInterruptedRuns({ ...needs, ...conversations, ...models, ...tasks, advanceChains, runs });
  // Only a part of what was opened is handed out. The rest lives on through its handlers,
  // listeners and registered cleanups. Of the model choices just `codingModel` is passed on.
  return {
    agentHome,
    activity,
    coordinator,
    conversations,
    modelCalls,
    approvals,
    memoryRepository,
    runTraces,
    tasks,
    yelvoApiProc,
    ...models,
    ...engines,
    ...modelSettings,
    codingModel: modelChoices.codingModel,
  };
}
