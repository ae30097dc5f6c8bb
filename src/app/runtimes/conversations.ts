// Conversations with AI employees: their records on disk, the turns that answer them, and what pages may ask of them.

import { homedir } from 'node:os';
import { messageOf } from '../../base/errors/messageOf.ts';
import { isPathInside } from '../../base/files/insideRoot.ts';
import { onAppWillQuit } from '../../base/quitCleanups.ts';
import { isOwnData } from '../../core/approvals/call/ownData.ts';
import { automationOfMode } from '../../core/approvals/modes.ts';
import { refuseHeldData } from '../../core/company-data/heldData.ts';
import { PanelSessions } from '../../core/engines/panelSessions.ts';
import { agentSessionReset } from '../../core/engines/worker/sessionReset.ts';
import { otherAgentHomes } from '../../core/models/agentHome/location.ts';
import { type AgentModelEditNeeds, noteAgentModelEdit } from '../../core/models/mainModel/agentModelEdit.ts';
import { readModelSettings } from '../../core/models/settings/modelSettings.ts';
import type { ResolveBrainForRole } from '../../core/models/settings/roleBrain.ts';
import { contentTranslationsDir, deleteConversationTranslations } from '../../core/models/translation/service.ts';
import type { YelvoApiProc } from '../../core/runtime/service.ts';
import type { TelemetryClient } from '../../core/telemetry/tasks/client.ts';
import type { TokenTracker } from '../../core/telemetry/usage/tracker.ts';
import { AgentMemory } from '../../features/conversations/commands/agentMemory.ts';
import {
  type ConversationNeeds,
  deleteChat,
  deleteConversation,
} from '../../features/conversations/commands/conversations.ts';
import { registerFileHandlers } from '../../features/conversations/commands/files.ts';
import { registerConversationHandlers } from '../../features/conversations/commands/register.ts';
import { cleanupPurgedEphemeral } from '../../features/conversations/commands/traces.ts';
import { answerUsageQuestion } from '../../features/conversations/commands/usage/answer.ts';
import { tellHeldBack } from '../../features/conversations/context/heldBack.ts';
import {
  inputFilesForgetter,
  rememberedFolders,
  workingFolderResolver,
} from '../../features/conversations/context/workingFolder.ts';
import type { Conversation } from '../../features/conversations/conversation.ts';
import { ConversationStore } from '../../features/conversations/conversationStore.ts';
import { conversationFilesPurger } from '../../features/conversations/deletion/conversationFiles.ts';
import { registerExperts } from '../../features/conversations/roles/expertCommands.ts';
import {
  ensureRolesInstalled,
  type RoleInstallNeeds,
  resolveRoleById,
} from '../../features/conversations/roles/resolveRole.ts';
import { validateConnectorIds } from '../../features/conversations/settings/chosenConnectors.ts';
import { ProjectConfigs } from '../../features/conversations/settings/projectConfig.ts';
import { superTaskChats } from '../../features/conversations/taskConversations.ts';
import type { TasksAtWork } from '../../features/conversations/tasksAtWork.ts';
import { TranscriptStore } from '../../features/conversations/transcripts/transcriptStore.ts';
import type { GroupLead } from '../../features/conversations/turns/group/groupTurns.ts';
import { PmNoteStore } from '../../features/conversations/turns/group/managerNotes.ts';
import { GroupSessionStore } from '../../features/conversations/turns/group/memberSessions.ts';
import { MemoryDeletions } from '../../features/conversations/turns/message/memoryDeletions.ts';
import { conversationOrchestrator } from '../../features/conversations/turns/orchestrator.ts';
import { attachedFiles } from '../../features/conversations/turns/questions/attachedFiles.ts';
import type { ConnectorSetup, SkillSetup } from '../../features/conversations/turns/questions/setUp.ts';
import type { ToolReportNeeds } from '../../features/conversations/turns/reply/toolReports.ts';
import type { SingleTurnNeeds } from '../../features/conversations/turns/singleTurn.ts';
import type { UnreadBadge } from '../../features/conversations/unreadBadge.ts';
import { migrateLegacyConversations } from '../../features/migration/oldConversations.ts';
import type { NotificationCenter } from '../../features/notifications/notificationCenter.ts';
import { registerWorkFolderHandlers, type WorkFolderNeeds } from '../../features/work-folders/register.ts';
import { WorkFolderStore } from '../../features/work-folders/workFolderStore.ts';
import type { openApprovals } from './approvals.ts';
import type { Connectors } from './connectors.ts';
import { repairConversations } from './conversationRepairs.ts';
import type { openEngines } from './engines.ts';
import { openRoles } from './roles.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';
import type { Tasks } from './tasks.ts';
import { openTurnContext } from './turnContext.ts';
import { openWorkFolders } from './workFolders.ts';

/**
 * Most of these come straight from what other openers return, so those have to run first. Parts
 * that start later aren't listed; they come in through the functions that openConversations
 * returns.
 */
export interface ConversationsNeeds
  extends RuntimeNeeds,
    Pick<Connectors, 'connectors'>,
    Pick<Tasks, 'tasks' | 'textsOfTasks' | 'workspaceTasks'>,
    Awaited<ReturnType<typeof openEngines>> {
  readonly agentHome: () => string;
  readonly approvals: ReturnType<typeof openApprovals>;
  readonly badge: UnreadBadge;
  readonly notificationCenter: NotificationCenter;
  readonly mainModel: AgentModelEditNeeds;
  readonly resolveBrainForRole: ResolveBrainForRole;
  readonly readyForTurn: (provider: string) => Promise<void>;
  readonly resolveSessionMoa: SingleTurnNeeds['resolveSessionMoa'];
  readonly forgetSessionMoa: (conversationId: string) => void;
  readonly yelvoApiProc: YelvoApiProc | null;
  /**
   * Absent when nobody counts tokens.
   */
  readonly tokenTracker?: Pick<TokenTracker, 'record'>;
  readonly taskRecords: TelemetryClient | undefined;
  readonly askTurnHints: SingleTurnNeeds['askTurnHints'];
  readonly documentReading: SingleTurnNeeds['documentReading'];
  readonly connectorSetup: ConnectorSetup;
  readonly skillSetup: SkillSetup;
  readonly recordSkillToolUse: ToolReportNeeds['recordSkillToolUse'];
}

/**
 * Builds the stores, then the turns that work on them, then the approval gate, the deletions and
 * the handlers that use both. Several parts refer to each other in a circle; arrows that are
 * called later and variables that are filled later break it. It doesn't wait for the tidying of
 * the last run.
 */
export async function openConversations(needs: ConversationsNeeds) {
  const { account, approvals, badge, desktop, engineRegistry, handlers, mainModel, scope, settings, yelvoApiProc } =
    needs;
  const { connectors, residency, textsOfTasks, workspaceTasks } = needs;
  const { host, log } = desktop;
  const { gate, chosenMode } = approvals;
  const transcripts = new TranscriptStore({ scope, log });
  const workFolders = new WorkFolderStore({ scope, log });
  const conversations = new ConversationStore({ scope, transcripts, badge, log, workFolders, tasks: workspaceTasks });
  const roleLoader = openRoles(needs);
  // Empty until installRolesFrom fills it. Until then installRoles works without a package hub.
  let roleMarket: Pick<RoleInstallNeeds, 'packageHub'> = {};
  // This and the next variables hold a harmless default until the returned setters replace it.
  // Whoever uses them must read them at the call, through an arrow or a getter; a copy taken now
  // would keep the default for good.
  let forgetRemembered: (conversationId: string) => void = () => {};
  let deleteTask: (taskId: string) => Promise<unknown> = async () => {};
  let workflowTaskActions: WorkFolderNeeds['workflowTaskActions'];
  /** People may be quicker than the start. */
  const createsGroups = Promise.withResolvers<NonNullable<ConversationNeeds['createGroup']>>();
  let tasksAtWork: TasksAtWork | undefined;
  let groupLead: GroupLead | undefined;
  const memberSessions = new GroupSessionStore(scope);
  const notes = new PmNoteStore(scope);
  const memoryDeletions = new MemoryDeletions(scope);
  // roleMarket is spread at each call, so a hub that came after the start is used as well.
  const installRoles = (roleIds: readonly string[]) =>
    ensureRolesInstalled({ roleLoader, log, ...roleMarket }, roleIds);
  const accountFolder = openWorkFolders(needs);
  const projectConfigs = new ProjectConfigs({ homeDir: homedir() });
  const isSuperTaskChat = (chat: Conversation) => superTaskChats(workspaceTasks)(chat);
  const places = { conversations, workFolders, isSuperTaskChat, defaultFolder: () => accountFolder.workDir() };
  // The resolver is wrapped so that it also remembers its answers: lastFolderOf gives the folder
  // last found for a chat without resolving again.
  const { lastFolderOf, resolveConversationWorkingDirectory } = rememberedFolders(workingFolderResolver(places));
  const turnContext = openTurnContext({
    ...needs,
    beganAt: (id) => conversations.beganAt(id),
    projectSettings: (id) => projectConfigs.readProjectConfig(lastFolderOf(id) ?? ''),
    // `turns` is declared further down. This may only be called once a turn is running, when it
    // has long been set; nobody waits for the telling.
    onInstructionsHeldBack: (conversationId, files) => void tellHeldBack(turns, conversationId, files),
  });
  const { instructions, runtimeState } = turnContext;
  const agentMemory = new AgentMemory({
    conversations,
    transcripts,
    runtimeState,
    runtime: { yelvoApiProc },
    // Also reads `turns` late, since agentMemory and the turns need each other and one has to come
    // first.
    isBusy: (id) => turns.turns.isBusy(id),
    eraseSession: agentSessionReset(yelvoApiProc, log),
    endSession(id) {
      // The own engine's agents read what the service has stored.
      const others = engineRegistry.getAll().filter(({ engineId }) => engineId !== 'quorvane-agent');
      // Ends the chat's session in the other engines only, so that they have to begin again from
      // what the chat now holds.
      for (const engine of others) engine.closeSession(id);
    },
    isAtWork: (id) => {
      // A message that is being prepared for another engine needs the session that it was given.
      const { engineId = 'quorvane-agent', sessionId = id } = turns.turns.of(id)?.session ?? {};
      // Another engine's turn counts as work by itself, even before its agent is active. Example:
      // a chat without a turn falls back to the own engine and its own id, so the answer is true
      // only if some engine has an active turn under that id.
      return (
        engineId !== 'quorvane-agent' ||
        engineRegistry.getAll().some((engine) => engine.getSession(sessionId)?.hasActiveTurn() === true)
      );
    },
    log,
  });

  // Takes the same places as the resolver above, so both agree on where a chat's files lie.
  const forgetInputFiles = inputFilesForgetter(places);
  // The two spreads come first and the named fields after them, so what is made here wins over a
  // field of the same name in needs or turnContext.
  const turns = conversationOrchestrator({
    ...needs,
    ...turnContext,
    conversations,
    transcripts,
    gate,
    runtime: { yelvoApiProc },
    company: settings.company,
    // The residency policy is read at each check, so a change holds from the next call to a model
    // on.
    refuseHeldData: (calls, model) => refuseHeldData(calls, residency.readResidencyPolicy(), model),
    noteAgentModelEdit: (...edit) => noteAgentModelEdit(mainModel, ...edit),
    resolveRoleById: (roleId) => resolveRoleById({ roleLoader, log }, roleId),
    ensureRolesInstalled: installRoles,
    resolveConversationWorkingDirectory,
    settleMemory: agentMemory.settle,
    // Before tasksRunBy was called, or when the task doesn't take the words, this gives false, and
    // the message is treated like one in an ordinary chat.
    hearInTaskChat: async (taskId, words) => (await tasksAtWork?.hearInChat(taskId, words)) ?? false,
    cancelTaskRun: async (taskId) => tasksAtWork?.cancelRunOfTask(taskId),
    memberSessions,
    memoryDeletions,
    // A getter, because the lead is only known after groupsLedBy.
    groupLead: () => groupLead,
    otherHomes: () => otherAgentHomes(scope),
    log,
  });
  const { orchestrator, saveRunningReplies } = turns;
  // Has to follow the creation of the turns: refusing a call stops a turn, and the files people
  // gave are found through them.
  gate.configureApprovalGate({
    // A chat's agent has its id.
    abortTurn: ({ conversationId, sessionId }) => stopTurn(conversationId ?? sessionId),
    // Files the user attached, less those that belong to the application itself.
    givenFiles: ({ conversationId, sessionId }) =>
      attachedFiles(turns, conversationId ?? sessionId ?? '').filter(isUsersFile),
    // Without a conversation there is no mode of its own, so the mode chosen for the whole
    // application counts.
    conversationMode: ({ conversationId }) =>
      conversationId ? runtimeState.getConversationModeState(conversationId).mode : chosenMode.mode(),
  });
  // What was allowed for the whole chat was allowed in the mode of that moment.
  runtimeState.onConversationModeChange((conversationId, mode) => {
    // Only a change to a strict mode clears the grants. Between the other modes they stay, so
    // people aren't asked again for what they allowed.
    if (automationOfMode(mode) === 'strict') gate.clearSessionApprovalMemory(conversationId);
  });
  // Replies that are still being written exist only in part on disk. They are saved here, on
  // quitting, and below before an account changes or is reset.
  onAppWillQuit('conversation-turns', saveRunningReplies);
  onAppWillQuit('transcript-store-flush', () => transcripts.stop());
  // Before and not after: the scope still points to the account that the replies belong to. Saved
  // later, they would land with the next one.
  scope.beforeAccountKeyChange(saveRunningReplies);
  settings.accountResets.onAccountReset(saveRunningReplies);

  // Write-backs to the service's history can't be done while it is away. They are made up for each
  // time it reports ready, also after a restart; without a service nothing is registered.
  yelvoApiProc?.on('status', ({ status }) => {
    if (status === 'ready') void agentMemory.flushPendingHistoryWriteback();
  });
  const purgeConversationFiles = conversationFilesPurger({ scope, transcripts, furtherTexts: textsOfTasks, log });
  const traces = {
    conversations,
    transcripts,
    purgeConversationFiles,
    // The arrow looks up deleteTask at the deletion, so what deleteTasksBy sets later is used.
    // Until then a chat goes and its task stays.
    deleteTask: (taskId: string) => deleteTask(taskId),
    resetAgentSession: agentMemory.forget,
    forget: [
      // A chat's agent has its id. Once it has ended, it writes nothing more into its memory.
      (id: string) => Promise.all(engineRegistry.getAll().map((engine) => engine.getSession(id)?.closeAndWait())),
      turns.forgetConversation,
      (id: string) => runtimeState.forgetConversationRuntime(id),
      (id: string) => turnContext.lineage.forgetLineage(id),
      (id: string) => gate.clearSessionApprovalMemory(id),
      (id: string) => void needs.sessionRegistry.destroy(id),
      (id: string) => forgetInputFiles(id),
      // A group without a task has the chat's id.
      (id: string) => forgetGroup(id),
      (id: string) => forgetRemembered(id),
      needs.forgetSessionMoa,
      (id: string) => deleteConversationTranslations(id, contentTranslationsDir(scope)),
    ],
    log,
  };
  const { authState } = account;
  registerFileHandlers(handlers, { scope, system: host.system, resolveConversationWorkingDirectory });
  // turns and traces come first as spreads, then the fields that are only for pages.
  registerConversationHandlers(handlers, {
    ...turns,
    ...traces,
    forgetInputFiles,
    // Wrapped for the same reason as deleteTask: forgetRememberedBy replaces the function after
    // this object was made.
    forgetRemembered: (id) => forgetRemembered(id),
    forgetGroup,
    // A request that comes before createGroupsBy waits on the promise instead of failing. Once
    // that is resolved, later requests pass at once.
    createGroup: async (...group) => (await createsGroups.promise)(...group),
    // Without a group lead this gives undefined and nothing is caught up. A failure is only
    // logged, so entering a chat doesn't fail over a missing summary.
    catchUpOnEnter: (conversation) =>
      groupLead?.projectManager
        .catchUpOnEnter(conversation)
        .catch((error) => log.warn('pmService', '没能补上总结', { error: messageOf(error) })),
    instructions,
    runtimeState,
    authState,
    sessionRegistry: needs.sessionRegistry,
    // With an id that folder is looked up, without one the active folder. If neither is found, the
    // empty object leaves path undefined and the default folder takes its place.
    workFolderSettings: async (id) => {
      const { path = places.defaultFolder() } = (await (id ? workFolders.get(id) : workFolders.getActive())) ?? {};
      return projectConfigs.readProjectConfig(path);
    },
    tasksAtWork: () => tasksAtWork,
    yelvoApiProc,
    answerUsageQuestion: (id, question) => answerUsageQuestion(turns, id, question),
    // The usable connectors are asked for at each request, since they can be switched off or
    // withdrawn while the application runs.
    validateConversationConnectorIds: async (requested) => validateConnectorIds(requested, connectors.usableIds()),
    writeClipboard: (text) => desktop.host.system.clipboard.write({ text }),
  });
  registerExperts(handlers, {
    scope,
    roleLoader,
    conversations,
    // Settings are read anew at each call, so a role's changed model shows without a restart.
    profileOf: (roleId) => readModelSettings(settings.appConfig).roleOverrides.get(roleId),
    log,
  });
  registerWorkFolderHandlers(handlers, {
    workFolders,
    conversations,
    isSuperTaskChat,
    // A getter, so the value is taken when the property is read. A plain field would hold the
    // undefined of this moment.
    get workflowTaskActions() {
      return workflowTaskActions;
    },
    scope,
    system: host.system,
    // Deletes by the same turns and traces as the conversation handlers, so a chat removed with
    // its folder leaves as little behind as one deleted by itself.
    deleteConversation: (conversationId) => deleteConversation({ ...turns, ...traces }, { conversationId }),
    log,
  });
  // Not awaited, so the caller gets its conversations while the tidying goes on. The single catch
  // covers all its steps.
  tidyUp().catch((error) => log.warn('conversation', '启动时整理对话失败', { error: messageOf(error) }));
  return {
    ...turns,
    agentMemory,
    forgetInputFiles,
    // An arrow again: returning the variable itself would hand out the default that does nothing.
    forgetRemembered: (id: string) => forgetRemembered(id),
    instructions,
    lineage: turnContext.lineage,
    runtimeState,
    buildTurnFields: turnContext.buildTurnFields,
    resolveConversationWorkingDirectory,
    readProjectConfig: (folder: string) => projectConfigs.readProjectConfig(folder),
    workFolders,
    defaultFolder: places.defaultFolder,
    roleLoader,
    ensureRolesInstalled: installRoles,
    purgeConversationFiles,
    /** The chat alone: its task gets a new one at the next start. */
    deleteChat: (conversationId: string) => deleteChat({ ...turns, ...traces }, conversationId),
    /** Has the agent of a chat know again only what stands there. */
    correctAgentMemory: agentMemory.forget,
    /** From now on what is noted of a chat for later ones goes with it, and with each of its messages. */
    forgetRememberedBy: (forgets: typeof forgetRemembered) => {
      // Replaces the former function. The deletion steps and the handlers above call through
      // arrows and so use the new one at once.
      forgetRemembered = forgets;
    },
    notes,
    memberSessions,
    memoryDeletions,
    forgetGroup,
    /** From now on the discussions of groups are led. */
    groupsLedBy: (lead: GroupLead) => {
      // Reaches the turns and catchUpOnEnter, which both ask for the lead when they need it.
      groupLead = lead;
    },
    /** From now on several employees can be asked at once. */
    createGroupsBy: createsGroups.resolve,
    /** From now on tasks run, and people can talk with their runs. */
    tasksRunBy: (runs: TasksAtWork) => {
      // Until this is called, words in a task's chat go to the chat's own agent, and cancelling a
      // run does nothing.
      tasksAtWork = runs;
    },
    /** From now on the chat of a workflow takes it along into another work folder. */
    moveWorkflowsBy: (actions: typeof workflowTaskActions) => {
      workflowTaskActions = actions;
    },
    /** From now on a chat that is deleted takes its task along. */
    deleteTasksBy: (deletesTask: typeof deleteTask) => {
      deleteTask = deletesTask;
    },
    /** From now on employees that aren't on this device are fetched when somebody talks with them. */
    installRolesFrom: (packageHub: NonNullable<RoleInstallNeeds['packageHub']>) => {
      // The whole object is replaced, and installRoles spreads it at its next call.
      roleMarket = { packageHub };
    },
  };

  // Takes a task's id, or the chat's id for a group without a task. Clears the manager's notes,
  // then each member's session: its memory, its registry entry and its agent.
  function forgetGroup(taskId: string): void {
    notes.forget(taskId);
    // forget also gives back the ids it has dropped. They are needed here, since the store no
    // longer knows them afterwards.
    for (const sessionId of memberSessions.forget(taskId)) {
      // Not awaited, so a slow erasure for one member doesn't hold up the others.
      void agentMemory.forget(sessionId);
      needs.sessionRegistry.destroy(sessionId);
      // Each engine is asked, as it isn't known here which one a member used; those without such a
      // session give undefined and are passed over.
      const agents = engineRegistry.getAll().map((engine) => engine.getSession(sessionId));
      // One at work ends by itself.
      for (const agent of agents) if (!agent?.hasActiveTurn()) agent?.close();
    }
  }

  /** Of the application's own data only what it has saved for them. */
  function isUsersFile(path: string): boolean {
    // Two ways to count as the user's: the path isn't own data of the application, like a document
    // in the home folder, or it lies in the account's attachments/_input. Anything else under the
    // device root, such as a settings file, is left out even if it was attached.
    return !isOwnData(scope.deviceRoot(), path) || isPathInside(scope.accountPath('attachments', '_input'), path);
  }

  // Called by the gate when a refusal is to end the turn. It doesn't throw, so the refusal stands
  // even if the stopping fails.
  async function stopTurn(conversationId = ''): Promise<void> {
    try {
      // keepWorkflowRun limits the stop to this turn: a workflow that the chat belongs to isn't
      // cancelled along with it.
      await orchestrator.stop(conversationId, { keepWorkflowRun: true });
    } catch (error) {
      log.warn('approval', '拒绝并停止本轮：停回合失败', { conversationId, message: messageOf(error) });
    }
  }

  /** After the last run: chats that were only opened, turns and deletions that never ended, and temporary conversations. */
  async function tidyUp(): Promise<void> {
    const panelSessions = new PanelSessions(scope);
    // Old conversations are brought over first, so that all later steps treat them like the
    // others.
    await migrateLegacyConversations({ ...turns, scope, runtimeState, panelSessions, tasks: needs.tasks, log });
    // Unused chats go before the default one is seeded. The other way round, a fresh and still
    // empty default could be removed at once.
    await conversations.removeUnused();
    await conversations.seedDefaultIfNeeded();
    // Catches its own errors, so the clean-up below is reached even if a repair fails. An error in
    // one of the steps above, however, skips all that follow until the next start.
    await repairConversations({ ...turns, tasks: workspaceTasks, log });
    // What was purged is drained here and its traces are removed by the same steps as in a
    // deletion by hand, since a temporary conversation leaves files and sessions as well.
    await cleanupPurgedEphemeral(() => conversations.drainPurged(), traces);
  }
}
