// The pages' only way to the main process: what they use of the object `quorvane`, and the records that it carries.

type Hear<Payload> = (callback: (payload: Payload) => void) => () => void;

export interface User {
  readonly email?: string;
  readonly phone?: string;
  readonly displayName?: string;
}

export interface CodeReply {
  readonly ok: boolean;
  /** Goes back with the code. */
  readonly requestId: string;
  readonly msg?: string;
  /** False when the code would have been of no use: nobody, or somebody already, has this address. */
  readonly delivered?: boolean;
  readonly deliveryUnknown?: boolean;
}

export interface Employee {
  readonly id: string;
  readonly name: string;
  readonly description?: string;
  readonly icon?: string;
}

export interface Conversation {
  readonly id: string;
  /** Role ids; a single chat's employee comes first. */
  readonly members: readonly string[];
  readonly title: string;
  readonly status: 'active' | 'wait_user' | 'cooling' | 'archived';
  readonly unreadCount: number;
  /** ISO 8601, UTC. */
  readonly lastMessageAt: string;
  readonly lastMessagePreview: string;
  readonly deletedRole?: { readonly name: string };
}

export interface ToolCall {
  readonly toolUseId: string;
  readonly toolName: string;
  readonly toolInput?: Readonly<Record<string, unknown>>;
  readonly status: 'pending' | 'running' | 'success' | 'error' | 'completed';
  readonly isError?: boolean;
  /** It was refused. */
  readonly denied?: true;
  readonly output?: unknown;
  /** What the call was to change. */
  readonly fileChanges?: readonly FileChange[];
  /** `output` is only a part. */
  readonly outputTruncated?: true;
}

export type Segment =
  | { readonly type: 'text'; readonly text: string }
  | { readonly type: 'tools'; readonly toolUseIds: readonly string[] };

export interface Utterance {
  readonly id: string;
  /** "user", "system", or the role id of whoever speaks. */
  readonly speakerId: string;
  readonly speakerName: string;
  readonly content: string;
  readonly kind: 'trigger' | 'interjection' | 'node' | 'system' | 'pm-summary';
  readonly timestamp: number;
  readonly toolCalls?: readonly ToolCall[];
  /** Answers that the reply offers to its question. */
  readonly options?: readonly string[];
  readonly meta?: {
    /** Something that happened in the conversation, for the record. */
    readonly timeline?: {
      readonly kind: string;
      readonly data?: { readonly approved?: boolean; readonly decider?: string; readonly path?: string };
    };
    readonly reasoning?: { readonly text: string; readonly startedAt: number; readonly endedAt: number };
    readonly segments?: readonly Segment[];
    readonly failure?: { readonly message?: string };
    readonly stopped?: boolean;
  };
}

export interface TranscriptPage {
  readonly utterances: readonly Utterance[];
  readonly hasMore: boolean;
  readonly toolOutput?: string;
}

export interface OpenedConversation extends TranscriptPage {
  /** A turn is running. */
  readonly busy: boolean;
}

export interface StreamToken {
  readonly conversationId: string;
  readonly speakerName: string;
  readonly delta: string;
  readonly segment?: number;
  /** Everything so far comes again; "start" begins it. */
  readonly replay?: 'start' | 'more';
}

export interface ToolCallsPush {
  readonly conversationId: string;
  readonly toolCalls: readonly ToolCall[];
  /** Tool-use id to the segment of the reply that shows the call. */
  readonly toolSegments?: Readonly<Record<string, number>>;
}

export interface Warning {
  readonly conversationId: string;
  readonly code: string;
  readonly message: string;
  /** What the user wrote and nobody has received. */
  readonly unsentText?: string;
}

export type RuntimeEvent = { readonly conversationId: string } & (
  | { readonly kind: 'turn-started' | 'turn-finished' | 'timeline-entry' | 'waiting-network' | 'network-restored' }
  | { readonly kind: 'reasoning'; readonly text: string }
  | {
      readonly kind: 'retry-status';
      readonly attempt: number;
      readonly maxAttempts: number;
      readonly waitSeconds: number;
    }
  | { readonly kind: 'request-closed'; readonly requestId: string }
);

export type Decision =
  | 'allow_once'
  | 'allow_session'
  | 'allow_prefix'
  | 'allow_always'
  | 'deny_continue'
  | 'deny_always'
  | 'deny_abort';

/** How much an employee may do unasked, strictest first. */
export type Mode = 'ask' | 'plan' | 'craft' | 'expert';

export interface ModeState {
  readonly mode: Mode;
  /** What the company leaves to choose from. */
  readonly allowed: readonly Mode[];
  /** The policy that says so. */
  readonly lockedBy?: string;
}

export interface FileChange {
  readonly path: string;
  readonly diff: string;
}

export interface ApprovalRequest {
  readonly id: string;
  readonly conversationId?: string;
  readonly toolName: string;
  /** The real command, path or address. */
  readonly subject: string;
  readonly reason: string;
  readonly level?: 'auto' | 'normal' | 'elevated';
  readonly justification?: string;
  readonly cwd?: string;
  readonly fileChanges?: readonly FileChange[];
  readonly reviewing?: boolean;
  readonly review?: { readonly verdict: 'allow' | 'deny'; readonly rationale: string };
  readonly suggestedPrefix?: readonly string[];
  readonly availableDecisions?: readonly Decision[];
}

/** What an agent asked; the approval gate shows it as an `ApprovalRequest` as long as it holds it. */
export interface PermissionRequest {
  readonly conversationId: string;
  readonly requestId: string;
  readonly toolName: string;
  readonly toolInput?: unknown;
  readonly description?: string;
  readonly cwd?: string;
  readonly fileChanges?: readonly FileChange[];
  readonly held?: boolean;
}

export interface Answer {
  readonly decision: Decision;
  /** Why not, for the agent. */
  readonly reason?: string;
  readonly prefix?: readonly string[];
}

export interface Outcome {
  readonly ok: boolean;
  readonly message?: string;
}

export interface ProviderStatus {
  readonly name: string;
  readonly configured: boolean;
  readonly apiKeyMasked: string;
  readonly baseUrl: string;
  readonly model?: string;
  /** Ids of the models that are known. */
  readonly models: readonly string[];
}

export interface ProviderConfig {
  readonly providers: Readonly<Record<string, ProviderStatus>>;
  readonly summary: { readonly ready: boolean; readonly activeProvider: string; readonly activeModel: string };
}

export interface ProviderSettings {
  readonly provider: string;
  readonly model: string;
  readonly baseUrl: string;
  readonly apiKey: string;
}

interface Colours {
  readonly brand?: string;
}

interface EmailProof {
  readonly email: string;
  readonly code: string;
  readonly requestId: string;
}

interface PhoneProof {
  readonly phone: string;
  readonly code: string;
}

interface Bridge {
  readonly bootLocale?: string;
  readonly brandIdentity: {
    readonly names: { readonly productName: string };
    readonly display: { readonly windowTitle: string };
    readonly logo256Url?: string;
    readonly theme?: { readonly light?: Colours; readonly dark?: Colours };
  } | null;
  readonly locale: { set(locale: string): Promise<unknown>; onChanged: Hear<string> };

  authStatus(): Promise<{ readonly authenticated: boolean; readonly user: User | null; readonly isSwitching?: true }>;
  authLogin(entered: { readonly identifier: string; readonly password: string }): Promise<unknown>;
  authEmailSendCode(email: string, purpose: 'login' | 'register' | 'reset'): Promise<CodeReply>;
  authSmsSendCode(phone: string): Promise<CodeReply>;
  authEmailCodeLogin(proof: EmailProof): Promise<unknown>;
  /** Tells of a refusal in its answer. */
  authRegister(opened: EmailProof & { readonly password: string }): Promise<{
    readonly ok: boolean;
    readonly error?: string;
  }>;
  authSmsRegister(opened: PhoneProof & { readonly password: string }): Promise<unknown>;
  authEmailResetPassword(changed: Omit<EmailProof, 'requestId'> & { readonly newPassword: string }): Promise<unknown>;
  authSmsResetPassword(changed: PhoneProof & { readonly newPassword: string }): Promise<unknown>;
  authLogout(): Promise<unknown>;
  /** Also fetches the account's keys anew. */
  authForceRefreshIdentity(): Promise<unknown>;

  modelsGetProviderConfig(): Promise<ProviderConfig>;
  modelsSaveProviderConfig(key: Omit<ProviderSettings, 'model'>): Promise<unknown>;
  modelsSetDefault(choice: Omit<ProviderSettings, 'apiKey'>): Promise<unknown>;
  modelsTestProvider(settings: ProviderSettings): Promise<Outcome>;

  expertList(): Promise<readonly Employee[]>;
  readonly conversation: {
    list(): Promise<readonly Conversation[]>;
    create(wanted: { readonly members: readonly string[] }): Promise<Conversation>;
    /** The newest lines, or what `page` asks for. */
    open(id: string, page?: { readonly beforeId?: string; readonly toolUseId?: string }): Promise<OpenedConversation>;
    /** Sends again what the running turn has brought so far. */
    resync(id: string): Promise<unknown>;
    markRead(id: string): Promise<unknown>;
    delete(id: string): Promise<unknown>;
    deleteMessage(id: string, utteranceId: string): Promise<Outcome>;
    sendMessage(message: {
      readonly id: string;
      readonly content: string;
      readonly requestId: string;
    }): Promise<unknown>;
    permissionRespond(answer: Answer & { readonly id: string; readonly requestId: string }): Promise<Outcome>;
    readonly onCreated: Hear<Conversation>;
    readonly onUpdated: Hear<Conversation | { readonly id: string; readonly deleted: true }>;
    readonly onStreamToken: Hear<StreamToken>;
    readonly onToolCalls: Hear<ToolCallsPush>;
    readonly onTyping: Hear<{ readonly conversationId: string; readonly typing: boolean }>;
    readonly onWarning: Hear<Warning>;
    readonly onPermissionRequest: Hear<PermissionRequest>;
  };
  readonly conversationRuntime: {
    rename(conversationId: string, title: string): Promise<unknown>;
    steer(addition: { readonly conversationId: string; readonly text: string }): Promise<{
      readonly accepted: boolean;
      readonly reason?: string;
    }>;
    getMode(conversationId: string): Promise<ModeState>;
    setMode(conversationId: string, mode: Mode): Promise<ModeState>;
    readonly onRuntimeEvent: Hear<RuntimeEvent>;
  };
  readonly projectInstructions: {
    /** Lets the AI have the file that was held back, as this notice in the conversation tells. */
    trust(conversationId: string, noticeId: string): Promise<unknown>;
  };
  readonly control: {
    cancel(target: { readonly kind: 'conversation'; readonly conversationId: string }): Promise<Outcome>;
  };
  readonly approvals: {
    listPending(): Promise<readonly ApprovalRequest[]>;
    respond(answer: Answer & { readonly id: string }): Promise<Outcome>;
    readonly onRequested: Hear<ApprovalRequest>;
    readonly onSettled: Hear<{ readonly id: string }>;
  };
}

export const { quorvane } = globalThis as unknown as { readonly quorvane: Bridge };
