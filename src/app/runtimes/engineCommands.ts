// What pages ask of engines and their sessions outside of chats, and agents that work together.

import { messageOf } from '../../base/errors/messageOf.ts';
import { type Loose, list, number, present, record, text } from '../../base/loose.ts';
import { onAppWillQuit } from '../../base/quitCleanups.ts';
import type { MemoryRepository } from '../../core/accounts/sharedMemory/memoryEntry.ts';
import { registerAgentHandlers } from '../../core/engines/commands/collaboration.ts';
import { registerEngineHandlers } from '../../core/engines/commands/engines.ts';
import { filterOutputFiles } from '../../core/engines/commands/outputFiles.ts';
import { type PanelNeeds, registerSessionHandlers } from '../../core/engines/commands/panel.ts';
import { registerSessionRegistryHandlers } from '../../core/engines/commands/sessions.ts';
import { LocalAgentCoordinator } from '../../core/engines/coordinator.ts';
import { PanelSessions } from '../../core/engines/panelSessions.ts';
import type { EndedTurn } from '../../core/engines/session.ts';
import type { YelvoApiBridge } from '../../core/models/runtimeBridge/bridge.ts';
import type { ResolveBrainForRole } from '../../core/models/settings/roleBrain.ts';
import { modelReady } from '../../core/models/settings/startupKey.ts';
import { wrapRoleForSingleChat } from '../../features/conversations/roles/rolePrompt.ts';
import { recordTokenUse, type TokenUseNeeds } from '../../features/conversations/turns/reply/tokenUse.ts';
import { adoptExistingSessions } from './adoptSessions.ts';
import type { openApprovals } from './approvals.ts';
import type { openConversations } from './conversations.ts';
import { registerRuntimeHandlers } from './downloads.ts';
import type { openEngines } from './engines.ts';
import type { openModelChoices } from './modelChoices.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface EngineCommandNeeds
  extends RuntimeNeeds,
    TokenUseNeeds,
    Pick<
      Awaited<ReturnType<typeof openEngines>>,
      'engineRegistry' | 'nodeRuntime' | 'ownEngine' | 'ruzuridaRuntime' | 'sessionRegistry'
    >,
    Pick<ReturnType<typeof openModelChoices>, 'chooseSessionMoa' | 'forgetSessionMoa' | 'resolveSessionMoa'> {
  readonly approvals: ReturnType<typeof openApprovals>;
  readonly conversations: Awaited<ReturnType<typeof openConversations>>;
  readonly memoryRepository: MemoryRepository;
  readonly modelInUse: () => string | undefined;
  readonly readyForTurn: (provider: string) => Promise<void>;
  readonly resolveBrainForRole: ResolveBrainForRole;
  readonly yelvoApiBridge: Pick<YelvoApiBridge, 'deleteConversation'>;
}

/**
 * Used when the engine's own settings give no number.
 */
const MAX_WORKERS = 8;

/**
 * Registers the handlers for engines, programs, agents, sessions and output files, then builds the
 * coordinator for agents that work together. Only the coordinator is handed back; the rest lives
 * on through the handlers and the hooks for account reset and quitting.
 */
export function openEngineCommands(needs: EngineCommandNeeds) {
  const { account, approvals, conversations: chats, desktop, engineRegistry, handlers, ownEngine, scope } = needs;
  const { memoryRepository, sessionRegistry, settings } = needs;
  const { log } = desktop;
  const { authState } = account;
  const { appConfig, userSettings } = settings;
  // Read once here, so a later change of the setting doesn't reach the agent handlers until this
  // is opened again.
  const maxWorkers = number(record(appConfig.engines?.[ownEngine.engineId]).maxWorkers, MAX_WORKERS);

  registerEngineHandlers(handlers, {
    engineRegistry,
    appConfig,
    company: settings.company,
    writeUserConfigOverrides: () => userSettings.writeUserConfigOverrides(),
    // Not waited for, so the change of engine isn't held up. `retellConversations` catches its own
    // failures, which is why dropping the promise leaves no unhandled rejection.
    onEngineChange: () => void retellConversations(needs),
    log,
  });
  const { modelInUse, tokenTracker } = needs;
  registerRuntimeHandlers(handlers, needs);
  registerAgentHandlers(handlers, {
    ownEngine,
    authState,
    maxWorkers,
    tokenTracker: tokenTracker && {
      // `||` rather than `??`, so that an empty model name also falls back to the model in use,
      // asked anew for each record. With neither, the model is an empty text. Without a tracker
      // the handlers get none.
      record: (use) => tokenTracker.record({ ...use, model: use.model || (modelInUse() ?? '') }),
    },
    log,
  });
  registerSessionRegistryHandlers(handlers, sessionRegistry);
  // Sessions belong to the account that was signed in, so the registry is emptied when it is
  // reset.
  settings.accountResets.onAccountReset(() => sessionRegistry.clear());
  const panelSessions = new PanelSessions(scope);
  // The same `PanelSessions` goes to the adoption and to the panel's handlers, so both work on one
  // set of sessions. A second instance would split them.
  adoptExistingSessions({ ...chats, ...{ appConfig, log, panelSessions, sessionRegistry } });
  registerSessionHandlers(handlers, panelNeeds(needs, panelSessions));
  // The folder is worked out from the conversation here; the page names only the conversation and
  // the paths, not the folder they are checked against.
  handlers.handle('OUTPUT_FILES_INSPECT', async ({ conversationId, paths }) => {
    const folder = await chats.resolveConversationWorkingDirectory(text(conversationId));
    const named = list(paths).map((path) => text(path));
    return filterOutputFiles(named, [folder], folder);
  });

  const countTurn = turnCounter(needs);
  // Messages and runs share this way into local memory. Each is kept whole under its own id, in a
  // namespace of its kind, with a few of its fields repeated as metadata.
  const save = (namespace: string, key: string, value: unknown, metadata: Loose) =>
    memoryRepository.write({ scope: 'local', namespace, key, value, metadata });
  const coordinator = new LocalAgentCoordinator({
    // The role's brain is resolved each time sessions are asked for, so a changed choice counts
    // from the next request.
    sessionsFor: (roleId) => chats.resolveSessionProvider(roleId, needs.resolveBrainForRole(roleId)),
    approvals: approvals.engine,
    scope,
    log,
    countTurn,
    persister: {
      saveMessage: (message) => {
        const { collabId, fromAgentId, toAgentId, type } = message;
        return save('agent-messages', message.id, message, present({ collabId, fromAgentId, toAgentId, type }));
      },
      saveCollabRun: (run) => save('collab-runs', run.id, run, { name: run.name, mode: run.mode, status: run.status }),
    },
  });
  // Quitting shuts the coordinator down, as nothing else here ends it.
  onAppWillQuit('coordinator', () => coordinator.shutdown());
  return { coordinator };
}

/** An engine that takes the place of another has heard nothing of what was said before. */
export async function retellConversations({
  conversations: { conversations, runtimeState },
  desktop: { log },
}: Pick<EngineCommandNeeds, 'conversations' | 'desktop'>): Promise<void> {
  try {
    // Short-lived conversations are included, since the new engine knows nothing of them either.
    const all = await conversations.list({ includeEphemeral: true });
    // Only marks them: the earlier talk is filled in at each conversation's next turn, so
    // conversations that nobody continues cost nothing more.
    runtimeState.markPrefillOnNextTurn(...all.map(({ id }) => id));
  } catch (error) {
    // A failure stays a warning. The engine has changed by then, and the worst that follows is a
    // missing memory of earlier turns.
    log.warn('engine', 'The new engine will not know earlier turns', { error: messageOf(error) });
  }
}

/** Also what went on outside of the chats has its price. */
const turnCounter = (needs: TokenUseNeeds) => (turn: EndedTurn) =>
  recordTokenUse(needs, turn.session.sessionId, turn, turn.session.getCompletionStats());

/**
 * Puts together what the panel's sessions need from chats, approvals, model choices and the host.
 * Most entries pass a call on; `combinationFor` and `forget` depend on the order of their steps.
 */
function panelNeeds(needs: EngineCommandNeeds, panelSessions: PanelSessions): PanelNeeds {
  const { account, approvals, conversations: chats, desktop, readyForTurn, resolveBrainForRole, scope } = needs;
  const { chooseSessionMoa, forgetSessionMoa, resolveSessionMoa, yelvoApiBridge } = needs;
  const { host, log } = desktop;
  return {
    panelSessions,
    approvals: approvals.engine,
    authState: account.authState,
    scope,
    log,
    // Here the caller brings the brain, unlike the coordinator above, which resolves it from the
    // role.
    sessionsFor: (roleId, brain) => chats.resolveSessionProvider(roleId, brain),
    roleFor: (roleId, folder) => wrapRoleForSingleChat(chats.resolveRoleById(roleId), folder),
    brainFor: resolveBrainForRole,
    readyForTurn: (brain) => modelReady(() => brain, readyForTurn),
    combinationFor: (sessionId, choice) => {
      // Stored before it is looked up, so the answer already reflects a new choice. Without one,
      // the lookup goes by what was stored earlier for this session.
      if (choice) chooseSessionMoa(sessionId, choice);
      return resolveSessionMoa(sessionId);
    },
    defaultFolder: chats.defaultFolder,
    countTurn: turnCounter(needs),
    // Clears the traces of a session in several places: its model combination, remembered
    // approvals, hooks and runtime state. A panel session has no separate conversation, so its id
    // serves as both. The agent's side comes last and isn't waited for; if that fails, the local
    // traces are already gone and only a warning is logged.
    forget: (sessionId) => {
      forgetSessionMoa(sessionId);
      approvals.gate.clearSessionApprovalMemory(sessionId);
      chats.hooks.endConversationSession({ conversationId: sessionId, sessionId });
      chats.runtimeState.forgetConversationRuntime(sessionId);
      yelvoApiBridge
        .deleteConversation(sessionId)
        .catch((error) => log.warn('session', 'The agent may remember a deleted session', { error: messageOf(error) }));
    },
    writeClipboard: (copied) => host.system.clipboard.write({ text: copied }),
  };
}
