// Conversations: the list, their messages and the running turn.

import type { ConversationMode } from '../vocabulary/approvals.ts';
import type { ThinkingLevel } from '../vocabulary/thinking.ts';
import type { ApprovalAnswer, ApprovalResult, PermissionRequestPayload } from './approvals.ts';
import type { Goal } from './chatCommands.ts';
import type { ToolCallRecord, TranscriptPage, TranscriptPageRequest } from './transcripts.ts';

interface Done {
  readonly ok: true;
}
interface InConversation {
  readonly conversationId: string;
}

export interface ConversationRequests {
  CONVERSATION_LIST: { gets: readonly Conversation[] };
  /** With the general assistant when there is no member; several members make a group. */
  CONVERSATION_CREATE: {
    /** "prompt": the group writes a prompt together. */
    asks: { readonly members: readonly string[]; readonly title?: string; readonly purpose?: 'prompt' };
    gets: Conversation;
  };
  /** The newest lines, or what `page` asks for. */
  CONVERSATION_OPEN: {
    asks: InConversation & { readonly page?: Pick<TranscriptPageRequest, 'beforeId' | 'limit' | 'toolUseId'> };
    gets: OpenedConversation;
  };
  CONVERSATION_RENAME: { asks: InConversation & { readonly title: string }; gets: Conversation };
  CONVERSATION_MARK_READ: { asks: InConversation; gets: Done };
  CONVERSATION_DELETE: { asks: InConversation; gets: Done };
  /** By the conversation's id. */
  CONVERSATION_RESTORE: { asks: string; gets: Done };

  /** In titles and messages. */
  CONVERSATION_SEARCH: {
    asks: {
      readonly query: string;
      readonly limit?: number;
      readonly includeArchived?: boolean;
      /** People see at once what has been found by then. */
      readonly quick?: boolean;
    };
    gets: SearchAnswer;
  };

  /** As a Markdown document; people choose where the file goes. */
  CONVERSATION_EXPORT_MARKDOWN: {
    asks: InConversation & { readonly level?: ExportLevel; readonly target?: 'file' | 'clipboard' };
    gets: ExportAnswer;
  };

  CONVERSATION_SEND_MESSAGE: { asks: OutgoingMessage; gets: SendAnswer };
  CONVERSATION_DELETE_MESSAGE: {
    asks: InConversation & { readonly messageId: string };
    gets: { readonly ok: boolean };
  };
  /** Adds to the running turn. */
  CONVERSATION_STEER: { asks: InConversation & { readonly text: string }; gets: SteerAnswer };
  /** Sends again what the running turn has brought so far. */
  CONVERSATION_RESYNC: { asks: InConversation; gets: Done };
  /** Of a form that stands in the conversation. `content` has what was typed, by the names of the schema's properties. */
  CONVERSATION_ELICITATION_RESPOND: {
    asks: InConversation & {
      readonly requestId: string;
      readonly action: 'accept' | 'decline' | 'cancel';
      readonly content?: Readonly<Record<string, unknown>>;
    };
    gets: FormAnswer;
  };
  /** Of a question that an employee asks in the middle of a turn. `answer` is null when the user doesn't want to say. */
  CONVERSATION_CLARIFY_RESPOND: {
    asks: InConversation & {
      readonly requestId: string;
      readonly answer?: string | null;
      /** In place of `answer`, when several things were asked at once. */
      readonly answers?: readonly ClarifyItem[];
    };
    gets: { readonly ok: boolean; readonly message?: string };
  };
  /** Of the helpers that work on parts of the running turn. */
  CONVERSATION_SUBAGENT_CONTROL: {
    asks: InConversation & {
      readonly action: 'stop' | 'steer' | 'wait' | 'list';
      /** Every action but "list" needs it. */
      readonly subagentId?: string;
      /** What "steer" tells the helper. */
      readonly text?: string;
    };
    gets: SubagentAnswer;
  };
  /** `id` is the conversation's. */
  CONVERSATION_PERMISSION_RESPOND: {
    asks: ApprovalAnswer & { readonly id: string; readonly requestId: string };
    gets: ApprovalResult;
  };

  /** With `workFolderId` for a conversation that is yet to begin in that folder; null stands for the current one. */
  CONVERSATION_MODE_GET: {
    asks: InConversation & { readonly workFolderId?: string | null };
    gets: ConversationModeState;
  };
  /** Holds at once, also for a turn that runs. */
  CONVERSATION_MODE_SET: { asks: InConversation & { readonly mode: ConversationMode }; gets: ConversationModeState };

  CONVERSATION_THINKING_GET: { asks: InConversation; gets: ConversationThinkingState };
  /** Holds from the next turn on. */
  CONVERSATION_THINKING_SET: {
    asks: InConversation & { readonly level: ThinkingLevel };
    gets: ConversationThinkingState;
  };

  /** A file that is to go with a message and has no path of its own; its text is encoded in Base64. */
  INPUT_SAVE_ATTACHMENT: {
    asks: { readonly dataBase64: string; readonly name: string; readonly mimeType: string };
    gets: SavedAttachment;
  };
  /** With the system's programs, or `reveal`ed where it lies. Paths may begin at the conversation's folder; "" is that. */
  CONVERSATION_FILE_OPEN: {
    asks: InConversation & { readonly path: string; readonly reveal?: boolean };
    gets: Done;
  };

  /** Lets the AI have the file that was held back, as this notice in the conversation tells. */
  PROJECT_INSTRUCTIONS_TRUST: { asks: InConversation & { readonly noticeId: string }; gets: Done };
}

export interface ConversationPushes {
  CONVERSATION_CREATED: Conversation;
  CONVERSATION_UPDATED: Conversation | { readonly id: string; readonly deleted: true };
  CONVERSATION_STREAM_TOKEN: StreamToken;
  CONVERSATION_TOOL_CALLS: ToolCallsPush;
  CONVERSATION_TYPING: InConversation & { readonly typing: boolean; readonly speakerName: string };
  /** All lines of the user that nobody has read yet. Whoever deletes one takes it back. */
  CONVERSATION_WAITING: InConversation & { readonly messageIds: readonly string[] };
  /** The turn says nothing, but works or waits. */
  CONVERSATION_PROGRESS: InConversation & {
    readonly speakerName: string;
    readonly seconds: number;
    readonly toolName: string;
    /** For a free worker. */
    readonly queued?: true;
    readonly queuePosition?: number;
    readonly etaSeconds?: number;
  };
  CONVERSATION_WARNING: Warning;
  /** The newest version of the prompt that a group writes, and what its author says about it. */
  CONVERSATION_PROMPT_DRAFT: InConversation & { readonly draft: string; readonly note: string };
  CONVERSATION_PERMISSION_REQUEST: PermissionRequest;
  CONVERSATION_RUNTIME_EVENT: RuntimeEvent;
}

/** "active": new or at work; "wait_user": the user is asked; "cooling": idle after a turn. */
export type ConversationStatus = 'active' | 'wait_user' | 'cooling' | 'archived';

/** The chat of a messaging platform from which the conversation comes. */
export interface ConversationOrigin {
  readonly platform: string;
  readonly chatType?: string;
  readonly chatId: string;
  readonly chatName?: string;
  readonly userId?: string;
  readonly userName?: string;
  readonly gatewaySessionId: string;
}

/** Records never change: a change is a new record. Fields that other components add are kept. */
export interface Conversation {
  readonly id: string;
  readonly kind: 'single' | 'task';
  /** Role ids; a single chat's employee comes first. */
  readonly members: readonly string[];
  /** An empty list was chosen too. */
  readonly connectorIds?: readonly string[];
  /** Under which the transcript is kept; empty until the creator sets it. */
  readonly sessionRef: string;
  readonly taskId?: string;
  /** The standalone workflow that the conversation mirrors, and its current run. */
  readonly workflowId?: string;
  readonly workflowRunId?: string;
  readonly workflowRunStatus?: 'running' | 'waiting_human' | 'success' | 'failed' | 'cancelled';
  readonly title: string;
  /** The user chose the title. */
  readonly renamed?: true;
  readonly status: ConversationStatus;
  readonly unreadCount: number;
  /** ISO 8601, UTC, as `createdAt`. */
  readonly lastMessageAt: string;
  readonly lastMessagePreview: string;
  readonly createdAt: string;
  /** The page that a click opens in place of the chat. */
  readonly navigateTo?: string;
  readonly purpose?: string;
  /** A temporary fork, never listed; gone after a restart. */
  readonly ephemeral?: true;
  readonly ephemeralPurpose?: string;
  readonly origin?: ConversationOrigin;
  readonly workFolderId?: string;
  /** The employee of this single chat was deleted. */
  readonly deletedRole?: { readonly id: string; readonly name: string; readonly at: number };
}

export interface OpenedConversation extends TranscriptPage {
  readonly conversation: Conversation;
  /** A turn runs. */
  readonly busy: boolean;
  /** The user's lines that nobody has read yet, as "CONVERSATION_WAITING" tells them. */
  readonly waiting: readonly string[];
  /** They wait for somebody to fill them in. */
  readonly forms: readonly OpenForm[];
}

/** A connector asks for something, or an employee needs something to be set up. */
export interface OpenForm {
  readonly requestId: string;
  /** Who asks. */
  readonly server: string;
  readonly message: string;
  /** A JSON schema: an object of plain values. What our own forms need besides begins with "x-qv-". */
  readonly schema: Readonly<Record<string, unknown>>;
}

export interface FormAnswer {
  readonly ok: boolean;
  readonly message?: string;
  /** The form stays, for another try. */
  readonly retryable?: boolean;
}

export interface ClarifyItem {
  readonly id?: string;
  readonly question?: string;
  readonly answer?: string;
  readonly note?: string;
}

export interface SubagentAnswer {
  readonly ok: boolean;
  readonly message?: string;
  /** As the agent describes them. */
  readonly subagents?: readonly Readonly<Record<string, unknown>>[];
}

export interface SearchAnswer {
  /** Titles first, then messages, those of the newest conversations before others. */
  readonly hits: readonly SearchHit[];
  /** There may be more. */
  readonly truncated: boolean;
}

export interface SearchHit {
  readonly conversationId: string;
  /** The conversation's. */
  readonly title: string;
  readonly archived: boolean;
  readonly field: 'title' | 'message';
  /** The line in the transcript, who said it, and when. */
  readonly utteranceId?: string;
  readonly speakerName?: string;
  readonly at?: number;
  readonly snippet: string;
  /** Where the text that was found stands in the snippet; the end is excluded. */
  readonly match: readonly [start: number, end: number];
}

/** "chat": what was said; "work": also what tools got and gave, and the changed files; "thinking": the thoughts, too. */
export type ExportLevel = 'chat' | 'work' | 'thinking';

export type ExportAnswer =
  | { readonly ok: true; readonly copied: true }
  | { readonly ok: true; readonly path: string }
  | { readonly ok: false; readonly canceled: true }
  | { readonly ok: false; readonly message: string };

export interface OutgoingMessage {
  /** The conversation's. */
  readonly id: string;
  readonly content: string;
  /** The same message is sent once, however often it comes. */
  readonly requestId: string;
  readonly review?: ReviewRequest;
  /** What only the model gets to read beside the user's text. */
  readonly modelContext?: string;
  /** For this message and all later ones. */
  readonly connectorIds?: readonly string[];
  /** A question about the application itself may be answered without the employee. */
  readonly usageAnswer?: boolean;
}

export interface SavedAttachment {
  readonly filePath: string;
  readonly kind: 'image' | 'file';
  readonly sizeBytes: number;
}

export type ReviewTarget =
  | { readonly kind: 'uncommitted' }
  | { readonly kind: 'branch' | 'commit' | 'custom'; readonly value: string };

/** Code that the user wants reviewed. */
export interface ReviewRequest {
  readonly target: ReviewTarget;
  readonly cwd?: string;
}

export interface SendAnswer {
  readonly ok: true;
  /** The question was about the application itself: this built-in answer stands in the conversation, nobody was asked. */
  readonly usageAnswer?: string;
}

export interface SteerAnswer {
  readonly accepted: boolean;
  /** For people, when it was refused. */
  readonly reason?: string;
}

export interface ConversationModeState {
  /** Empty when the question was for the whole computer. */
  readonly conversationId: string;
  readonly mode: ConversationMode;
  /** Strictest first. */
  readonly allowed: readonly ConversationMode[];
  /** The company's policy that leaves no choice, or not every one. */
  readonly lockedBy?: string;
  readonly source: 'user' | 'project' | 'enterprise' | 'default';
  /** The file that set the mode. */
  readonly projectConfigPath?: string;
  /** What the user chose, even where it doesn't count. */
  readonly chosenMode?: ConversationMode;
}

export interface ConversationThinkingState {
  readonly conversationId: string;
  readonly requested: ThinkingLevel;
  /** What the model makes of it. */
  readonly effective: ThinkingLevel;
  /** What the model can do; only "off" when it can't think. */
  readonly supported: readonly ThinkingLevel[];
  readonly source: 'user' | 'project' | 'model-default' | 'task-default';
  /** The file that set the level. */
  readonly projectConfigPath?: string;
}

export interface StreamToken {
  readonly conversationId: string;
  readonly speakerName: string;
  readonly delta: string;
  /** The block of the reply that the text belongs to. */
  readonly segment?: number;
  /** Everything so far comes again; "start" begins it. */
  readonly replay?: 'start' | 'more';
}

/** Only the calls that are new or have changed. */
export interface ToolCallsPush {
  readonly conversationId: string;
  readonly speakerName: string;
  readonly toolCalls: readonly ToolCallRecord[];
  /** Tool-use id to the segment of the reply that shows the call. */
  readonly toolSegments?: Readonly<Record<string, number>>;
}

export interface Warning {
  readonly conversationId: string;
  readonly speakerName: string;
  readonly code: string;
  readonly message: string;
  /** What the user wrote and nobody has received. */
  readonly unsentText?: string;
  /** The addition that missed its turn. */
  readonly text?: string;
}

/** What an agent asked; the approval gate shows it as an `ApprovalRequest` as long as it holds it. */
export interface PermissionRequest extends PermissionRequestPayload {
  readonly conversationId: string;
  readonly speakerName: string;
  /** The gate holds it, and shows a card of its own. */
  readonly held?: boolean;
}

/** What happens in a turn beside its text. Pages pass over kinds that they don't know. */
export type RuntimeEvent = { readonly conversationId: string } & (
  | { readonly kind: 'reasoning'; readonly text: string }
  | {
      readonly kind: 'retry-status';
      readonly attempt: number;
      readonly maxAttempts: number;
      readonly waitSeconds: number;
      /** "rate_limit": the service wants a pause. */
      readonly reasonKind: string;
    }
  /** A newer one with the same id takes its place. */
  | ({ readonly kind: 'elicitation-request' } & OpenForm)
  | { readonly kind: 'request-closed'; readonly requestId: string }
  /** The next words of a tool that runs. */
  | { readonly kind: 'tool-output'; readonly toolUseId: string; readonly text: string }
  | SubagentEvent
  /** Absent: there is none any more. */
  | { readonly kind: 'goal-updated'; readonly goal?: Goal | undefined }
  | { readonly kind: PlainEvent }
);

/** A helper works on a part of the turn: its start, its steps and its end. */
export interface SubagentEvent {
  readonly kind: 'subagent';
  readonly phase: 'start' | 'progress' | 'complete';
  /** From 0. */
  readonly taskIndex: number;
  readonly subagentId?: string;
  readonly parentToolUseId?: string;
  readonly taskCount?: number;
  readonly goal?: string;
  readonly stepName?: string;
  readonly progressKind?: string;
  readonly preview?: string;
  readonly toolName?: string;
  readonly status?: 'ok' | 'error' | 'skipped';
  readonly summary?: string;
  readonly durationMs?: number;
  readonly errorMessage?: string;
  readonly model?: string;
}

/** Whoever shows more than that it happened gives the event a line of its own above, with its fields. */
type PlainEvent =
  | 'turn-started'
  | 'turn-finished'
  | 'turn-outcome'
  | 'turn-diff'
  | 'timeline-entry'
  | 'waiting-network'
  | 'network-restored'
  | 'network-wait-exhausted'
  | 'steer-applied'
  | 'steer-requeued'
  | 'steer-not-applied'
  | 'patch-preview'
  | 'deliverables'
  | 'review-result'
  | 'clarify-request'
  | 'request-timeout'
  | 'approval-required-hint'
  | 'approval-timeout'
  | 'browser-approval-revoke'
  | 'background-process'
  | 'model-rerouted'
  | 'context-usage'
  | 'context-compacting'
  | 'context-compacted'
  | 'history-restore-empty';
