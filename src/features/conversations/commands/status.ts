// How a chat stands: its model, its mode, its folder, what it has cost so far and how full its employee's memory is.

import { number, present, record, text } from '../../../base/loose.ts';
import type { ChatStatus, ProjectConfigSummary } from '../../../bridge/requests/chatCommands.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import { knownAgentFeatures } from '../../../core/engines/worker/features.ts';
import { capabilitiesOf } from '../../../core/models/catalog/registry.ts';
import type { ResolveBrainForRole } from '../../../core/models/settings/roleBrain.ts';
import type { ResolveConversationWorkingDirectory } from '../context/workingFolder.ts';
import { transcriptRefOf } from '../conversation.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { ProjectConfig } from '../settings/projectConfig.ts';
import type { RuntimeState } from '../settings/runtimeState.ts';
import type { TranscriptStore } from '../transcripts/transcriptStore.ts';
import type { Utterance } from '../transcripts/utterance.ts';
import type { RunningTurns } from '../turns/runningTurns.ts';
import type { ConversationEvents } from '../turns/windows/conversationEvents.ts';
import { existing } from './conversations.ts';

/**
 * Everything is read through these; the status itself changes no setting of the conversation.
 */
export interface StatusNeeds {
  readonly conversations: Pick<ConversationStore, 'get'>;
  readonly transcripts: Pick<TranscriptStore, 'getTranscript' | 'readTranscript'>;
  readonly runtimeState: Pick<RuntimeState, 'getConversationModeState' | 'getThinkingState'>;
  readonly events: Pick<ConversationEvents, 'track'>;
  readonly turns: Pick<RunningTurns, 'of'>;
  readonly resolveBrainForRole: ResolveBrainForRole;
  readonly resolveConversationWorkingDirectory: ResolveConversationWorkingDirectory;
  readonly readProjectConfig: (workingDirectory: string) => ProjectConfig | undefined;
  readonly isSandboxEnabled: () => boolean;
}

/**
 * Bounds how many problems of the project configuration are passed on to the page.
 */
const MAX_ISSUES = 20;

/**
 * Gathers the stored conversation, its transcript, the runtime state and the running turn into one
 * answer.
 */
export async function statusOf(needs: StatusNeeds, payload: Sent<'CONVERSATION_STATUS'>): Promise<ChatStatus> {
  const { conversations, events, runtimeState, transcripts, turns } = needs;
  const conversation = existing(await conversations.get(text(payload.conversationId)));
  const { id: conversationId, members } = conversation;
  const transcriptRef = transcriptRefOf(conversation);
  // Must be awaited before getTranscript below, which is used without waiting and needs the
  // transcript to have been read.
  await transcripts.readTranscript(transcriptRef);
  // A folder that can't be resolved doesn't spoil the whole status; it is shown as empty.
  const workingDirectory = await needs.resolveConversationWorkingDirectory(conversationId).catch(() => '');
  // The first member decides the model.
  const { model: chosen, provider } = needs.resolveBrainForRole(members[0] ?? '');
  const { context, goal = null, reroutedTo } = events.track(conversationId);
  const config = needs.readProjectConfig(workingDirectory);
  // The model shown is the one the conversation was rerouted to, if there is one, while the
  // thinking state goes by the chosen model. Agent capabilities come from the session of the
  // running turn, and without one from the features known in general.
  return present<ChatStatus>({
    conversationId,
    model: reroutedTo?.to ?? chosen,
    provider,
    thinking: runtimeState.getThinkingState(conversationId, capabilitiesOf(chosen, provider)),
    mode: runtimeState.getConversationModeState(conversationId),
    workingDirectory,
    usage: usageIn(transcripts.getTranscript(transcriptRef)),
    context,
    goal,
    agentCapabilities: turns.of(conversationId)?.session?.getKnownAgentCapabilities() ?? knownAgentFeatures(),
    sandboxEnabled: needs.isSandboxEnabled(),
    projectConfig: config && summaryOf(config),
  });
}

/**
 * Utterances without usage are passed over. With turns of 100 and 250 tokens the last turn shows
 * 250 and the session 350; with no usage at all the turn is undefined and the session 0.
 */
function usageIn(utterances: readonly Utterance[]): ChatStatus['usage'] {
  const turns = utterances.flatMap(({ meta }) => (meta?.usage ? [tokensIn(meta.usage)] : []));
  return present({ turnTokens: turns.at(-1), sessionTokens: turns.reduce((sum, tokens) => sum + tokens, 0) });
}

/**
 * Tokens read and written count alike. The usage comes as unknown, so its fields go through record
 * and number before they are added.
 */
function tokensIn(usage: unknown): number {
  const { tokensIn: read, tokensOut: written } = record(usage);
  return number(read) + number(written);
}

/**
 * Of the layers only the paths are passed on, in their order. With 25 issues the first 20 are
 * kept.
 */
const summaryOf = (config: ProjectConfig): ProjectConfigSummary => {
  const { permissionMode, thinking, model, hooksCount, issues, layers } = config;
  const said = { permissionMode, thinking, model, hooksCount };
  return present<ProjectConfigSummary>({
    ...said,
    paths: layers.map(({ path }) => path),
    issues: issues.slice(0, MAX_ISSUES),
  });
};
