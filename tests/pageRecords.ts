// Compiled, never run: what the main process sends has the form that pages expect, which declare it by themselves.

import type * as pages from '../pages/bridge.ts';
import type { ApprovalRequest } from '../src/core/approvals/gate/request.ts';
import type { getConfigurationSummary, providerStatuses } from '../src/core/models/settings/providerStatus.ts';
import type { Conversation } from '../src/features/conversations/conversation.ts';
import type { ListedExpert } from '../src/features/conversations/roles/expertCommands.ts';
import type { ConversationModeState } from '../src/features/conversations/settings/permissionMode.ts';
import type { Utterance } from '../src/features/conversations/transcripts/utterance.ts';
import type { ConversationRuntimeEvent } from '../src/features/conversations/turns/windows/conversationEvents.ts';

type Fits<Expected, Sent extends Expected> = Sent;
/** The data of a timeline entry depends on its kind. */
type WithoutMeta<Line> = Omit<Line, 'meta'>;

export type Sent = [
  Fits<pages.Conversation, Conversation>,
  Fits<WithoutMeta<pages.Utterance>, WithoutMeta<Utterance>>,
  Fits<pages.Employee, ListedExpert>,
  Fits<pages.ModeState, ConversationModeState>,
  Fits<pages.ApprovalRequest, ApprovalRequest>,
  Fits<pages.RuntimeEvent, Extract<ConversationRuntimeEvent, Pick<pages.RuntimeEvent, 'kind'>>>,
  Fits<pages.ProviderConfig['summary'], ReturnType<typeof getConfigurationSummary>>,
  Fits<pages.ProviderConfig['providers'], ReturnType<typeof providerStatuses>>,
];
