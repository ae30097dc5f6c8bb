// What the approval gate works with once chats and models stand: the rule engine's queue, the door for the hooks of agents, and
// the model that looks at requests beside the person.

import { messageOf } from '../../base/errors/messageOf.ts';
import { onAppWillQuit } from '../../base/quitCleanups.ts';
import { getLocale } from '../../base/texts/translate.ts';
import { bridgeEngineApprovals } from '../../core/approvals/bridges/engineQueue.ts';
import { ApprovalBridge } from '../../core/approvals/bridges/hookServer.ts';
import { decideHookRequest } from '../../core/approvals/bridges/toolPolicy.ts';
import { modelReview } from '../../core/approvals/gate/review.ts';
import { REVIEW_TASK } from '../../core/approvals/gate/reviewPrompt.ts';
import { workflowScopeOf } from '../../core/approvals/workflowScope.ts';
import type { EngineRegistry } from '../../core/engines/registry.ts';
import { type LlmNeeds, llmOnce } from '../../core/models/calls/llmOnce.ts';
import type { ResolveConversationWorkingDirectory } from '../../features/conversations/context/workingFolder.ts';
import type { ConversationStore } from '../../features/conversations/conversationStore.ts';
import { buildReviewContext } from '../../features/conversations/reviewContext.ts';
import type { RuntimeState } from '../../features/conversations/settings/runtimeState.ts';
import type { TranscriptStore } from '../../features/conversations/transcripts/transcriptStore.ts';
import type { RunningTurns } from '../../features/conversations/turns/runningTurns.ts';
import { lookupToolCache } from '../../features/runs/governance/turnHooks.ts';
import { askForAgent } from '../../features/workflow/dynamic-runs/permissions.ts';
import type { openApprovals } from './approvals.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface ApprovalBridgeNeeds extends Pick<RuntimeNeeds, 'desktop' | 'scope'> {
  readonly approvals: ReturnType<typeof openApprovals>;
  readonly agentHome: () => string;
  readonly engineRegistry: EngineRegistry;
  readonly conversations: Pick<ConversationStore, 'get'>;
  readonly transcripts: Pick<TranscriptStore, 'getTranscript'>;
  readonly runtimeState: Pick<RuntimeState, 'getConversationModeState'>;
  readonly resolveConversationWorkingDirectory: ResolveConversationWorkingDirectory;
  readonly turns: Pick<RunningTurns, 'conversationOfSession'>;
  readonly modelCalls: LlmNeeds;
}

export function openApprovalBridges(needs: ApprovalBridgeNeeds): void {
  const { approvals, conversations, engineRegistry, modelCalls, runtimeState, transcripts } = needs;
  const { engine, execPolicy, gate } = approvals;
  const sessionsOf = ({ sessionId }: { readonly sessionId?: string }) =>
    sessionId === undefined ? [] : engineRegistry.getAll().map((each) => each.getSession(sessionId));
  bridgeEngineApprovals({ gate, sessionsOf }, engine);
  const reviewSource = {
    getConversation: (id: string) => conversations.get(id),
    getTranscript: (ref: string) => transcripts.getTranscript(ref),
    getMode: (id: string) => runtimeState.getConversationModeState(id).mode,
    resolveWorkFolder: needs.resolveConversationWorkingDirectory,
  };
  gate.configureApprovalGate({
    review: modelReview({
      isAutoReviewEnabled: () => execPolicy.isAutoReviewEnabled(),
      getRules: (cwd) => execPolicy.getExecPolicyRules(cwd),
      decisionLog: (sessionKey) => gate.getSessionDecisionLog(sessionKey),
      reviewContext: (ask) => buildReviewContext(ask, reviewSource),
      reviewer: (prompt, { timeoutMs }) =>
        llmOnce(modelCalls, {
          purpose: 'approval-review',
          systemPrompt: REVIEW_TASK,
          prompt,
          timeoutMs,
          plainCompletion: true,
          responseLocale: getLocale(),
        }),
    }),
  });
  void openHookServer(needs);
}

async function openHookServer({ agentHome, approvals, desktop, scope, turns }: ApprovalBridgeNeeds): Promise<void> {
  const { gate } = approvals;
  const policy = {
    foresee: gate.foresee.bind(gate),
    ask: askForAgent(gate),
    // A chat's agent has its id, a helper the name of the run that it shares with others.
    resolveConversationId: (sessionId: string) =>
      workflowScopeOf(sessionId)?.conversationId ?? turns.conversationOfSession(sessionId) ?? sessionId,
  };
  const bridge = new ApprovalBridge(
    (request, signal) => decideHookRequest(request, policy, signal),
    async (request) => ({ output: (await lookupToolCache(request)).result }),
  );
  onAppWillQuit('approval-bridge', () => bridge.stop());
  try {
    await bridge.start();
    bridge.publish(agentHome());
    scope.onAccountKeyChange(() => bridge.publish(agentHome()));
  } catch (error) {
    desktop.log.warn('approval', 'Hooks of agents cannot ask the desktop', { error: messageOf(error) });
  }
}
