// One chat with everything that its turns need, real but for the agent, which plays scripts.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { silentLog } from '../../../../base/log/log.ts';
import { AccountScope } from '../../../../core/accounts/accountScope.ts';
import { noCompany } from '../../../../core/accounts/companyRules.ts';
import { ApprovalGate } from '../../../../core/approvals/gate/gate.ts';
import { removeInputFiles } from '../../../../core/models/calls/inputFiles.ts';
import { brainsOfRoles } from '../../../../core/models/settings/roleBrain.ts';
import { ComingTurns } from '../../context/comingTurns.ts';
import { ConversationHooks } from '../../context/hooks.ts';
import type { ForgetInputFiles } from '../../context/workingFolder.ts';
import { ConversationStore } from '../../conversationStore.ts';
import { resolveRoleById } from '../../roles/resolveRole.ts';
import { OutputCaps } from '../../settings/outputCap.ts';
import { RuntimeState } from '../../settings/runtimeState.ts';
import { TranscriptStore } from '../../transcripts/transcriptStore.ts';
import { UnreadBadge } from '../../unreadBadge.ts';
import { GroupSessionStore } from '../group/memberSessions.ts';
import { conversationOrchestrator, type OrchestratorNeeds } from '../orchestrator.ts';
import { type Script, ScriptedSession } from './scriptedSession.ts';

/**
 * One parent folder for the whole process, so that a single removal at the end clears the files of
 * every chat opened here.
 */
const devices = mkdtempSync(join(tmpdir(), 'chats-'));
// Removal has to be synchronous, as Node runs no further asynchronous work once the exit event
// fires. With force, a folder that is already gone raises no error.
process.once('exit', () => rmSync(devices, { recursive: true, force: true }));

export const openChat = (...scripts: readonly Script[]) => openChatWith({}, ...scripts);

/** `given` takes the place of what chats have as a rule. */
export async function openChatWith(given: Partial<OrchestratorNeeds>, ...scripts: readonly Script[]) {
  // A folder of its own for each chat keeps the stores of two chats in one test file apart.
  const folder = mkdtempSync(join(devices, 'device-'));
  const scope = new AccountScope(folder);
  const needs = { scope, company: noCompany, log: silentLog };
  const transcripts = new TranscriptStore(needs);
  const conversations = new ConversationStore({ ...needs, transcripts, badge: new UnreadBadge(() => {}) });
  // The scripts are used up across the whole chat, one for each message: with two scripts, the
  // second message plays the second one.
  const agent = new ScriptedSession(scripts);
  const gate = new ApprovalGate();
  const hooks = new ConversationHooks(silentLog);
  // What the caller gave is spread last and so replaces the default of the same name as a whole; a
  // given gate, for example, is used instead of the one made above. The returned object still
  // reads from the local stores, so a test that replaces those must look into its own.
  const turns = conversationOrchestrator({
    conversations,
    transcripts,
    gate,
    hooks,
    comingTurns: new ComingTurns(),
    outputCaps: new OutputCaps(),
    runtimeState: new RuntimeState(needs),
    runtime: {},
    company: noCompany,
    // The loader finds no role, whatever the id, so the result rests on what resolveRoleById does
    // without an installed role.
    resolveRoleById: (roleId) => resolveRoleById({ roleLoader: { get: () => undefined }, log: silentLog }, roleId),
    ensureRolesInstalled: async () => {},
    resolveBrainForRole: brainsOfRoles({ appConfig: {}, agentHome: () => folder }),
    // Create and get hand out the same session, so the scripts left over, the messages sent and
    // the last stats carry on from turn to turn.
    resolveSessionProvider: () => ({
      engineId: agent.engineId,
      create: () => agent,
      get: () => agent,
      close: () => agent.close(),
      cancel: () => agent.cancel(),
    }),
    // The working directory is also the folder of the account scope, and the one that
    // forgetInputFiles below clears.
    resolveConversationWorkingDirectory: async () => folder,
    memberSessions: new GroupSessionStore(scope),
    log: silentLog,
    ...given,
  });
  // Created first because the id is needed for the session reference. With both equal, the
  // transcript is found under the conversation's id.
  const { id } = await conversations.create({ kind: 'single', members: [] });
  const conversation = await conversations.update(id, { sessionRef: id });
  return {
    ...turns,
    id,
    agent,
    scope,
    forgetInputFiles: async (...meant: Parameters<ForgetInputFiles>) => removeInputFiles(folder, ...meant),
    send: (content: string) => turns.orchestrator.sendUserMessage(id, content),
    // Reads the store at each call, so it shows the status of that moment and not the one at
    // opening.
    status: async () => (await conversations.get(id))?.status,
    /** Who said what. */
    lines: () => transcripts.getTranscript(id).map(({ speakerId, content }) => `${speakerId}: ${content}`),
    // Falls back to the id if the update gave no conversation back; undefined while the transcript
    // is empty.
    lastLine: () => transcripts.getTranscript(conversation?.sessionRef ?? id).at(-1),
  };
}
