// The pages' only way to the main process: the object `quorvane`, and the records that it carries by the names that pages
// use. What it can do stands in the rows of `src/bridge/methods`, what is carried in `src/bridge/requests`.

import type { bridgeMethods } from '../src/bridge/methods/index.ts';
import type { Methods } from '../src/bridge/methods/pageMethods.ts';
import type { ListedExpert } from '../src/bridge/requests/agents.ts';

export type { CodeReply, User } from '../src/bridge/requests/account.ts';
export type { ApprovalAnswer as Answer, ApprovalRequest, FileChange } from '../src/bridge/requests/approvals.ts';
export type {
  Conversation,
  ConversationModeState as ModeState,
  OpenedConversation,
  PermissionRequest,
  RuntimeEvent,
  StreamToken,
  ToolCallsPush,
  Warning,
} from '../src/bridge/requests/conversations.ts';
export type {
  GatewayOAuthStatus as GatewayStatus,
  ProviderConfig,
  ProviderSettings,
  ProviderStatus,
} from '../src/bridge/requests/models.ts';
export type {
  Segment,
  ToolCallRecord as ToolCall,
  TranscriptPage,
  Utterance,
} from '../src/bridge/requests/transcripts.ts';
export type { ApprovalDecision as Decision, ConversationMode as Mode } from '../src/bridge/vocabulary/approvals.ts';

/** Of one who was deleted only the name is left. */
export type Employee = Pick<ListedExpert, 'id' | 'name'> & Partial<ListedExpert>;

/** How it went, with a sentence for people. */
export interface Outcome {
  readonly ok: boolean;
  readonly message?: string;
}

export const { quorvane } = globalThis as unknown as { readonly quorvane: Methods<typeof bridgeMethods> };
