// What the desktop and its agent say to each other: frames, capability words, variables, addresses and limits. Types
// and constants only; both sides read them here, so that neither can misspell what the other expects.

import type { Loose } from '../src/base/loose.ts';
import { i18nKey } from '../src/base/texts/translate.ts';

export const PROTOCOL_VERSION = '1';

/** What this agent supports. The same list stands in "ready", in the health answer and in stream headers. */
export const CAPABILITIES = [
  'approval_decisions_v2',
  'approval_policy',
  'context_sections',
  'goal_turns',
  'history_restore',
  'stream_keepalive',
  'turn_ids',
  'turn_interruption_record',
] as const;

export interface ToolRow {
  readonly toolset: 'file' | 'terminal' | 'data_query' | 'skills' | 'connectors' | 'collaboration';
  /** The strongest thing that a call does: read or change files here, run programs, or act on the world outside. */
  readonly does: 'reads' | 'writes' | 'runs' | 'sends';
  /**
   * Every input, and what it names. Each path, address and command is judged before a call runs. The first input that a
   * call has stands beside the tool's name.
   */
  readonly inputs: Readonly<Record<string, 'path' | 'address' | 'command' | 'other'>>;
  /** What people call it: a source text, whose translations lie in `pages/texts`. */
  readonly title: string;
  /** One of the pages' icons. */
  readonly icon: 'edit' | 'file' | 'folder' | 'search' | 'terminal' | 'tool';
}

/** The agent's own tools. Whoever offers, judges or shows a call reads here what it does. */
export const TOOLS = {
  read_file: {
    toolset: 'file',
    does: 'reads',
    inputs: { path: 'path', offset: 'other', limit: 'other', column: 'other' },
    title: i18nKey('读文件'),
    icon: 'file',
  },
  write_file: {
    toolset: 'file',
    does: 'writes',
    inputs: { path: 'path', content: 'other' },
    title: i18nKey('写文件'),
    icon: 'edit',
  },
  edit_file: {
    toolset: 'file',
    does: 'writes',
    inputs: { path: 'path', old_text: 'other', new_text: 'other', replace_all: 'other' },
    title: i18nKey('改文件'),
    icon: 'edit',
  },
  list_directory: {
    toolset: 'file',
    does: 'reads',
    inputs: { path: 'path' },
    title: i18nKey('列目录'),
    icon: 'folder',
  },
  search_files: {
    toolset: 'file',
    does: 'reads',
    inputs: { pattern: 'other', files: 'other', path: 'path' },
    title: i18nKey('搜索文件'),
    icon: 'search',
  },
  terminal: {
    toolset: 'terminal',
    does: 'runs',
    inputs: { command: 'command', cwd: 'path', timeout: 'other', outside_sandbox: 'other' },
    title: i18nKey('运行命令'),
    icon: 'terminal',
  },
  db_query: {
    toolset: 'data_query',
    does: 'reads',
    inputs: { source: 'other', sql: 'other' },
    title: i18nKey('查企业数据库'),
    icon: 'search',
  },
  skills_list: {
    toolset: 'skills',
    does: 'reads',
    inputs: { category: 'other' },
    title: i18nKey('列出技能'),
    icon: 'folder',
  },
  skills_search: {
    toolset: 'skills',
    does: 'reads',
    inputs: { query: 'other' },
    title: i18nKey('查找技能'),
    icon: 'search',
  },
  skill_view: {
    toolset: 'skills',
    does: 'reads',
    inputs: { name: 'other', file: 'other' },
    title: i18nKey('阅读技能'),
    icon: 'file',
  },
  tool_search: {
    toolset: 'connectors',
    does: 'reads',
    inputs: { query: 'other', connector: 'other' },
    title: i18nKey('查找连接器的工具'),
    icon: 'search',
  },
  select_tools: {
    toolset: 'connectors',
    does: 'reads',
    inputs: { names: 'other' },
    title: i18nKey('选用连接器的工具'),
    icon: 'tool',
  },
  // The board is the helpers' own: a note there changes nothing of the user's.
  board_read: {
    toolset: 'collaboration',
    does: 'reads',
    inputs: {},
    title: i18nKey('看团队白板'),
    icon: 'search',
  },
  board_write: {
    toolset: 'collaboration',
    does: 'reads',
    inputs: { topic: 'other', note: 'other' },
    title: i18nKey('记到团队白板'),
    icon: 'edit',
  },
} as const satisfies Readonly<Record<string, ToolRow>>;
export type ToolName = keyof typeof TOOLS;

/** The same rows for names from outside: tools of connectors and of other agents have none. */
export const TOOL_ROWS: ReadonlyMap<string, ToolRow> = new Map(Object.entries(TOOLS));

/** How a model is told to think, as its declaration names it; without a name it takes an effort word. */
export type ThinkingFormat = 'enable_thinking' | 'thinking';

/** As `--toolsets`: a completion without any tool. */
export const NO_TOOLS = '__plain_completion_no_tools__';

export const TURN_KINDS = ['user', 'goal_continue', 'steer_followup'] as const;
export type TurnKind = (typeof TURN_KINDS)[number];

export const FAILURE_KINDS = [
  'context_limit',
  'quota_exhausted',
  'server_overloaded',
  'unauthorized',
  'budget_exceeded',
  'network',
  'policy_blocked',
  'model_not_found',
  'incomplete',
  'other',
] as const;
export type FailureKind = (typeof FAILURE_KINDS)[number];

/** In "full_auto" the agent asks as in "rule_based": the desktop answers at once, unless a person must decide. */
export type ApprovalMode = 'read_only' | 'rule_based' | 'full_auto';
export type Consequence = 'read' | 'local_write' | 'external' | 'destructive';

/** States and their details in "stateChange". */
export type WireState =
  | 'idle'
  | 'thinking'
  | 'calling_tool'
  | 'waiting_for_permission'
  | 'waiting_for_consent'
  | 'error'
  | 'closed';
export const WAITING_NETWORK_DETAIL = 'waiting_network';
export const NETWORK_RESTORED_DETAIL = 'network_restored';
/** The model service has the request and hasn't begun with it: it has too much to do. Comes again and again. */
export const QUEUED_DETAIL = 'queued';

/** Codes of "warning" and "error" that the desktop acts on. */
export const CODES = {
  approvalTimeout: 'approval_timeout',
  combinationReduced: 'combination_reduced',
  contentWithheld: 'content_withheld',
  /** The agent lacks code of its own. A turn goes on without it where it can. */
  filesDamaged: 'files_damaged',
  historyRestoreEmpty: 'history_restore_empty',
  historyRestoreRequired: 'history_restore_required',
  networkWaitExhausted: 'network_wait_exhausted',
  steerNoActiveTurn: 'steer_no_active_turn',
  steerNotApplied: 'steer_not_applied',
  toolsUnsupported: 'MODEL_TOOLS_UNSUPPORTED',
} as const;

/** So begins the result of a call that somebody has refused; the reason follows, if there is one. */
export const deniedResult = (by: 'the user' | 'a hook'): string => `Permission denied by ${by}. Nothing was done.`;
export const DENIED_RESULT = /^Permission denied by (?:the user|a hook)\. Nothing was done\.\s*/;

export const INTERRUPTED_TOOL_RESULT_TEXT =
  '[interrupted] This tool call was interrupted before it produced a result (the user stopped the turn). Treat the step as not completed; call the tool again if it is still needed.';

/** Of a call without a result: it may have done its work before the agent ended or the disk was full. */
export const UNKNOWN_TOOL_RESULT_TEXT =
  '[interrupted] It is not known how this tool call ended: it may have done its work. Check what came of it before you call the tool again.';

/** Stands where a company's data were kept from a model. */
export const MASKED_WORD = /\[[A-Z]+-[0-9a-f]+\]/;

export const MAX_TURN_ID = 128;
export const MAX_EXPECT_TEXT = 200_000;
export const MAX_STEER_CHARS = 8000;
export const MAX_FAILURE_MESSAGE = 2000;
export const MAX_FILE_CHANGE_DIFF = 65_536;
export const TOOL_OUTPUT_DELTA_MAX_CHARS = 16_384;

/** What one turn used. Input counts what came from the provider's cache, but not what was written to it. */
export interface Usage {
  readonly input_tokens: number;
  readonly output_tokens: number;
  readonly cache_read_tokens?: number;
  readonly cache_write_tokens?: number;
  readonly reasoning_tokens?: number;
  readonly model_calls?: number;
}

/** What calls to one model used. */
export interface Spent extends Usage {
  readonly model: string;
}

export interface ContextUsage {
  readonly used_tokens: number;
  readonly window_tokens: number;
  readonly compact_threshold_tokens?: number;
}

export interface TurnFailure {
  readonly kind: FailureKind;
  readonly status?: number;
  readonly retry_after_s?: number;
  readonly message: string;
  /** Only for "context_limit". */
  readonly compactable?: boolean;
}

export interface ToolUseFrame {
  readonly type: 'toolUse';
  readonly turn_id: string;
  readonly tool_use_id: string;
  readonly tool_name: string;
  readonly tool_input: Loose;
  readonly consequence?: Consequence;
  readonly toolset?: string;
}

export interface PermissionRequestFrame {
  readonly type: 'permissionRequest';
  readonly turn_id: string;
  readonly request_id: string;
  readonly tool_name: string;
  readonly tool_input: Loose;
  readonly reason: string;
  readonly consequence?: Consequence;
  readonly cwd?: string;
  readonly file_changes?: readonly { readonly path: string; readonly diff: string }[];
  /** The desktop offers those of them that the call can have. */
  readonly available_decisions: readonly string[];
}

export interface CompleteFrame {
  readonly type: 'complete';
  readonly turn_id: string;
  readonly completed: boolean;
  readonly partial?: boolean;
  /** Absent when the turn simply finished. */
  readonly exit_reason?:
    | 'interrupted'
    | 'max_iterations_reached'
    | 'tool_budget_exhausted'
    | 'tool_loop_halt'
    | 'partial'
    | 'error';
  readonly failure?: TurnFailure;
  /**
   * The model refuses a request without this limit for its reply: as `max_output_tokens`, later turns with the same model
   * save themselves the refusal.
   */
  readonly needed_output_tokens?: number;
  readonly final_message: string;
  /** The agent may go on with turns of its own; the state "idle" tells when it is done. */
  readonly more?: true;
  readonly stats: { readonly duration_ms: number; readonly model_calls: number };
  readonly usage: Usage & {
    readonly context?: ContextUsage;
    /** What further models took, which have prices of their own. The counts beside it hold that too. */
    readonly others?: readonly Spent[];
  };
}

/** One line each on the agent's standard output. */
export type AgentFrame =
  | {
      readonly type: 'ready';
      readonly agent_version: string;
      readonly protocol_version: string;
      readonly session_id: string;
      readonly capabilities: readonly string[];
      /** Whether there is a sandbox is told by the service, since finding out takes a while. */
      readonly caps: { readonly steer: boolean };
    }
  | { readonly type: 'heartbeat'; readonly phase: 'init' | 'running' }
  | { readonly type: 'turnStarted'; readonly turn_id: string; readonly turn_kind: TurnKind }
  | { readonly type: 'token'; readonly turn_id: string; readonly text: string }
  | { readonly type: 'reasoning'; readonly turn_id: string; readonly text: string }
  | ToolUseFrame
  | {
      readonly type: 'toolResult';
      readonly turn_id: string;
      readonly tool_use_id: string;
      readonly output: string;
      readonly is_error: boolean;
    }
  | {
      readonly type: 'toolOutputDelta';
      readonly turn_id: string;
      readonly tool_use_id: string;
      readonly stream: 'stdout' | 'stderr';
      readonly text: string;
      readonly seq: number;
    }
  | PermissionRequestFrame
  | { readonly type: 'stateChange'; readonly turn_id?: string; readonly state: WireState; readonly detail?: string }
  | {
      readonly type: 'retryStatus';
      readonly turn_id: string;
      readonly attempt: number;
      readonly max_attempts: number;
      readonly wait_seconds: number;
      readonly reason_kind: string;
    }
  | {
      readonly type: 'warning';
      readonly turn_id?: string;
      readonly code: string;
      readonly message: string;
      /** For the places in the message, which stands in the reader's language before they are filled. */
      readonly values?: Readonly<Record<string, string>>;
      readonly text?: string;
      readonly request_id?: string;
      readonly waited_seconds?: number;
    }
  /** Older messages are about to become a summary. */
  | { readonly type: 'contextCompacting'; readonly turn_id: string }
  /** They are one now. */
  | {
      readonly type: 'contextCompacted';
      readonly turn_id: string;
      readonly before_tokens: number;
      readonly after_tokens: number;
      readonly dropped_messages: number;
    }
  | { readonly type: 'steerApplied' | 'steerRequeued'; readonly turn_id: string; readonly text: string }
  /** A call to a model between two turns; what turns took stands in their "complete". */
  | ({ readonly type: 'spent' } & Spent)
  | CompleteFrame
  | {
      readonly type: 'error';
      readonly turn_id?: string;
      readonly code: string;
      readonly message: string;
      readonly recoverable: boolean;
    };

/** What the desktop has of a turn whose agent is gone. */
export interface TurnSoFar {
  /** The reply since the last of these calls. */
  readonly text: string;
  /** Ids of the tool calls that it knows. */
  readonly calls: readonly string[];
  /** Of those, the ones whose result it has. */
  readonly results: readonly string[];
  /** What the person added and the agent said to have read. */
  readonly steers?: readonly string[];
}

/** A user's turn. Fields beyond the message are sent only to an agent that declares their capability. */
export interface TurnFrame {
  readonly type: 'turn';
  readonly session_id?: string;
  readonly message: string;
  /** Another process began this turn and is gone: it goes on from here. */
  readonly so_far?: TurnSoFar;
  /** The agent makes one when it is absent; "turnStarted" tells it. */
  readonly turn_id?: string;
  readonly reasoning_effort?: string;
  readonly max_iterations?: number;
  /** Of each reply, thoughts included. */
  readonly max_output_tokens?: number;
  /** What the desktop can show: turns of the agent's own only with "goal_turns". */
  readonly client_capabilities?: readonly string[];
  readonly disabled_tools?: readonly string[];
  readonly host_tools?: readonly Loose[];
  readonly context_sections?: readonly { readonly id: string; readonly content: string; readonly version: string }[];
  readonly approval_policy?: { readonly mode: ApprovalMode };
  readonly blocked_capabilities?: readonly ('write' | 'exec')[];
  readonly sandbox_mode?: string;
  readonly writable_roots?: readonly string[];
}

/** One line each on the agent's standard input. */
export type DesktopFrame =
  | TurnFrame
  | { readonly type: 'cancel'; readonly reason?: string }
  | { readonly type: 'steer'; readonly session_id?: string; readonly text: string }
  /** Takes a "steer" back that no turn has read yet; the answer is the warning `steerNotApplied`. */
  | { readonly type: 'unsteer'; readonly session_id?: string; readonly text: string }
  | {
      readonly type: 'control_response';
      readonly request_id: string;
      readonly behavior: 'allow' | 'deny';
      /** For agents that decide by themselves; this one asks about every call. */
      readonly remember_for_session?: true;
      /** "deny_abort": the turn ends there. */
      readonly decision?: string;
      readonly prefix?: readonly string[];
      readonly reason?: string;
    }
  /** Without an answer the person declined. */
  | { readonly type: 'clarify_response'; readonly request_id: string; readonly answer?: string }
  | {
      readonly type: 'elicitation_response';
      readonly request_id: string;
      readonly action: 'accept' | 'decline' | 'cancel';
      readonly content?: Loose;
    }
  | {
      readonly type: 'subagent_control';
      readonly action: 'stop' | 'steer' | 'wait' | 'list';
      readonly subagent_id?: string;
      readonly text?: string;
    }
  | { readonly type: 'host_tool_result'; readonly call_id: string; readonly ok: boolean; readonly content: unknown }
  /** The session's model answers to a new key from now on, also in the turn that runs. */
  | { readonly type: 'model_key'; readonly api_key: string; readonly replaces: string }
  | { readonly type: 'close' };

/** The first line that a worker of the service gets: for whom it works from then on, as `chat` learns it at its start. */
export interface WorkerStart {
  readonly args: readonly string[];
  readonly env: Readonly<Record<string, string>>;
  readonly folder?: string;
}

/** What only the service says, in the stream of a turn. Each frame there has its place as `stream_seq`, from 1 on. */
export type StreamFrame =
  | AgentFrame
  /** Frames after the wanted place are no longer there. */
  | { readonly type: 'streamGap' }
  /** The turn's agent is gone, with this at the end of its error output. */
  | {
      readonly type: 'agentExit';
      readonly code: number | null;
      readonly signal: string | null;
      readonly error_output: string;
    };

/**
 * Work that helpers share: each shard goes through all stages, one agent after the other, side by side with other shards.
 * The run's agents are called `pipeline[i<shard>][s<stage>]`, both counted from 0.
 */
export interface DynamicProgram {
  readonly title: string;
  readonly goal: string;
  readonly stages: readonly DynamicStage[];
}

export interface DynamicStage {
  readonly type: 'agent';
  /** What the helper is called, and who it is. */
  readonly role: string;
  readonly persona: string;
  /** `[NO_TOOLS]` for none. */
  readonly toolsets: readonly string[];
  readonly model?: string;
  /** What each agent is asked; its shard's `data` follow, then what the stage before it gave. */
  readonly prompt: string;
  /** A JSON schema of the result. Without it the result is the reply's text. */
  readonly schema?: Loose;
  /** The board on which the helpers of all shards tell each other what they found out. */
  readonly board?: string;
}

/** Body of a POST to `workflowRun`: it is answered by a `DynamicReport` once nothing more will be done. */
export interface DynamicOrder {
  /** Chosen by whoever asks. What helpers finish is kept under this name. */
  readonly run_id: string;
  readonly ast: DynamicProgram;
  readonly vars: { readonly shards: readonly { readonly label: string; readonly data: unknown }[] };
  readonly guardrails: DynamicGuardrails;
  /** Earlier runs of the same shards, the newest first: the first of which something is kept counts. */
  readonly resume_from: readonly string[];
  /** What helpers may do in their turns. */
  readonly turn: Omit<TurnFrame, 'type' | 'message' | 'so_far' | 'turn_id'>;
  /** Which model the helpers talk to, as `chat` learns it; otherwise the one of the settings. */
  readonly args?: readonly string[];
  /** Where they work, and their variables. */
  readonly folder: string;
  readonly env: Readonly<Record<string, string | undefined>>;
}

/** For whom `delegate` and `collab run` work: the option `--for` names a file with it. */
export interface WorksFor {
  /** Under this name the desktop knows who asks. */
  readonly asks_as: string;
  readonly turn: DynamicOrder['turn'];
}

export interface DynamicGuardrails {
  /** Agents at once. */
  readonly max_concurrency: number;
  readonly max_agents: number;
  /** Of all agents together. */
  readonly token_ceiling: number;
  readonly timeout_seconds: number;
}

/** Why a run ended before all was done. */
export type DynamicLimit = 'BudgetExhausted' | 'AgentCapExceeded' | 'RunTimeout' | 'RunCancelled';

/** Also the answer to a GET of `workflowStatus`, while it runs and for a while after. */
export interface DynamicReport {
  readonly run_id: string;
  readonly status: 'running' | 'cancelling' | 'cancelled' | 'guardrail_stopped' | 'completed';
  readonly guardrail_hit?: DynamicLimit;
  readonly agents: readonly DynamicAgent[];
  /** How many results came from earlier runs. */
  readonly replayed: number;
  /** A result for each shard, only once all is done. */
  readonly vars?: { readonly shard_results: readonly DynamicResult[] };
  /** A helper without a result may have done something outside: another attempt might do it twice. */
  readonly retry_blocked?: true;
}

export interface DynamicAgent {
  readonly label: string;
  /** "cached": an earlier run did it, and paid for it. */
  readonly status: 'running' | 'completed' | 'cached' | 'failed' | 'interrupted';
  readonly tokens: { readonly input: number; readonly output: number };
  /** Seconds since 1970. */
  readonly started_at: number;
  readonly duration_seconds: number;
  /** The tool that it uses at the moment. */
  readonly activity?: string;
}

/** With a schema `parsed` holds what the reply says. */
export type DynamicResult =
  | { readonly ok: true; readonly output: string; readonly parsed?: unknown }
  | { readonly ok: false; readonly error: string };

/** Answers a GET of `workflowJournal`. */
export interface DynamicJournal {
  readonly journal: readonly { readonly result: DynamicResult & { readonly label: string } }[];
}

/** Keys of a board's notes that come from whoever leads the helpers: each of them hears it while it works. */
export const LEAD_NOTE = 'lead:';

/** Variables that the desktop sets for the agent's processes. */
export const ENVIRONMENT = {
  home: 'QUORVANE_HOME',
  /** Bearer token of the service. */
  serviceToken: 'QUORVANE_API_TOKEN',
  /** The session's own model key; `--brain-api-key-env` names it. */
  sessionApiKey: 'QUORVANE_SESSION_API_KEY',
  toolsets: 'QUORVANE_TOOLSETS',
  bridgeUrl: 'QUORVANE_BRIDGE_URL',
  bridgeToken: 'QUORVANE_BRIDGE_TOKEN',
  desktopPid: 'QUORVANE_DESKTOP_PID',
  /** The application's own data, which commands in the sandbox don't see. */
  dataFolder: 'QUORVANE_DATA_FOLDER',
  /** Names of the variables that hold keys, with commas between them: commands get none of them. */
  keyVariables: 'QUORVANE_KEY_VARIABLES',
  /** Seconds that a permission request waits for a person; without it the agent's own limit holds. */
  approvalTimeout: 'QUORVANE_APPROVAL_TIMEOUT',
  /** "1": the service keeps a worker ready for whoever comes next. */
  warmSpare: 'QUORVANE_WARM_SPARE',
  computerUseStrict: 'QUORVANE_COMPUTER_USE_STRICT',
  region: 'QUORVANE_REGION',
  /** "1": the agent reaches only the company's own network and these hosts, with commas between them. */
  offline: 'QUORVANE_OFFLINE',
  offlineAllowHosts: 'QUORVANE_OFFLINE_ALLOW_HOSTS',
  /** A file that gets a line for each request that was refused. */
  offlineEgressLog: 'QUORVANE_OFFLINE_EGRESS_LOG',
  /** "1": databases on this computer may be used. */
  allowsLocalDatabases: 'QUORVANE_DB_ALLOW_LOOPBACK',
  /** Address of the list of what the vendor publishes for the model on the user's computer. */
  localModelFeed: 'QUORVANE_LOCAL_MODEL_FEED',
  /** JSON: variables that only the programs of connectors get, as the package guard wants it. One that is null goes. */
  connectorGuard: 'QUORVANE_CONNECTOR_GUARD',
  imProxyUrl: 'QUORVANE_IM_PROXY_URL',
  imProxyToken: 'QUORVANE_IM_PROXY_TOKEN',
} as const;

/** In the agent's home: what the desktop keeps there for hooks. */
export const DESKTOP_HOOKS = 'desktop-hooks';
/** In the agent's home: where the desktop answers agents that have no session with it. */
export const DESKTOP_DOOR = [DESKTOP_HOOKS, 'bridge.json'] as const;

/** When the agent asks the programs in `hooks` of its settings. They may stop what is about to happen. */
export type HookMoment = 'pre_tool_call' | 'post_tool_call' | 'permission_request' | 'subagent_start' | 'subagent_stop';

/** `hooks` of the settings has a list of these for each moment. */
export interface HookEntry {
  /** For the system's shell. */
  readonly command: string;
  /** A regular expression for the tool's whole name. */
  readonly matcher?: string;
  /** Seconds. */
  readonly timeout?: number;
}

/** On the hook's standard input, as JSON. */
export interface HookQuestion {
  readonly toolName?: string;
  readonly toolInput?: Loose;
  readonly toolOutput?: string;
  readonly isError?: boolean;
  readonly task?: string;
  readonly result?: string;
  readonly sessionId: string;
  readonly cwd: string;
}

/** On its standard output, as JSON; nothing when it has nothing to say. */
export interface HookAnswer {
  readonly decision?: 'allow' | 'deny';
  readonly reason?: string;
  /** Who said yes by his own word. */
  readonly allowedBy?: string;
  /** Before a call: what the tool gets instead. */
  readonly input?: Loose;
  /** Before a call: its result, which is known already. */
  readonly output?: string;
  /** For the model. */
  readonly contexts?: readonly { readonly name: string; readonly text: string }[];
}

/** In the commands of the desktop's own hooks. When one of them can't answer, that is a no. */
export const DESKTOP_HOOK_MARK = 'quorvane-desktop-hook';

/** In the agent's home: `ApprovedHooks`. Others don't run unless `QUORVANE_ACCEPT_HOOKS` is "1". */
export const APPROVED_HOOKS = 'shell-hooks-allowlist.json';

export interface ApprovedHooks {
  readonly approvals: readonly {
    readonly event: string;
    readonly command: string;
    readonly approved_at: string;
    readonly script_mtime_at_approval: null;
  }[];
}

/** Each stored secret of a connector stands in the agent's environment, under a name that begins so. */
export const CONNECTOR_SECRET_PREFIX = 'QUORVANE_SECRET_';

/**
 * A connector, in `mcp_servers` of the agent's settings by its id: a program (`command`) or an address (`url`, which goes
 * first). `${NAME}` in all texts but the address stands for a variable of the agent's environment.
 */
export interface ConnectorEntry {
  readonly command?: string;
  readonly args?: readonly string[];
  readonly env?: Readonly<Record<string, string>>;
  readonly url?: string;
  readonly headers?: Readonly<Record<string, string>>;
  /** People sign in on a page of the service. */
  readonly auth?: 'oauth';
  /** For services where applications can't register by themselves. */
  readonly oauth?: { readonly client_id?: string; readonly client_secret?: string; readonly scope?: string };
  readonly enabled?: boolean;
  /** Seconds for a call, and for the start. */
  readonly timeout?: number;
  readonly connect_timeout?: number;
  /** By the tools' own names. */
  readonly tools?: { readonly include?: readonly string[]; readonly exclude?: readonly string[] };
}

/** In the agent's home: the way to the company's data. Passwords and keys in them are sealed (`src/base/localSeal`). */
export const COMPANY_DATA_FILES = { databases: 'databases.json', erp: 'erp.json' } as const;

/** In the agent's home: what it leaves there about its connectors. */
export const CONNECTOR_FILES = {
  /** `ParkedConnectors`. */
  parked: 'mcp-parked.json',
  /** A folder. `<id>.json` is what a sign-in gave (`ConnectorSignIn`), `<id>.login.json` its open page (`ConnectorLoginPage`). */
  signIns: 'mcp-tokens',
  /** A folder. `<id>.json` holds the tools that a connector had at its last start. */
  tools: 'mcp-tools',
} as const;

/** Connectors that failed again and again: the agent leaves them alone until then. Times are seconds since 1970. */
export interface ParkedConnectors {
  readonly version: 1;
  readonly servers: Readonly<
    Record<
      string,
      {
        /** "exhausted": the program ended at each start. */
        readonly kind: 'exhausted' | 'failed';
        readonly reason: string;
        readonly error_type: string;
        readonly count: number;
        readonly until: number;
      }
    >
  >;
}

export interface ConnectorSignIn {
  readonly access_token: string;
  readonly refresh_token?: string;
  /** Seconds since 1970, or seconds from the file's last change on. */
  readonly expires_at?: number;
  readonly expires_in?: number;
}

export interface ConnectorLoginPage {
  readonly url: string;
  readonly expires_at: number;
  /** Of the agent that waits for the answer. */
  readonly pid: number;
}

/**
 * Sessions whose ids begin like this ask a single question, and are forgotten with its answer. Their histories lie in a
 * folder of their own: the desktop empties it when it starts, since a killed agent leaves its history behind.
 */
export const SINGLE_QUESTIONS = { idPrefix: 'oneshot-', folder: 'questions' } as const;

/** In the agent's home. The desktop keeps a JSON file there for each policy that there is. */
export const POLICY_FOLDER = 'desktop-policy';
/** Their names, without ".json". */
export const POLICY_FILES = [
  'exec-policy',
  'requirements',
  'preauthorized',
  'data-source-grants',
] as const satisfies readonly (keyof PolicyDocuments)[];

export interface PolicyDocuments {
  /** Rules for commands. A stricter decision always wins. */
  readonly 'exec-policy': {
    readonly version: 1;
    readonly rules: readonly {
      readonly id: string;
      /** The first words of a command; a list stands for any of its words. */
      readonly pattern: readonly (string | readonly string[])[];
      readonly decision: 'allow' | 'prompt' | 'forbidden';
      readonly justification?: string;
      readonly source: 'enterprise' | 'local';
    }[];
    readonly ignore_local_rules: boolean;
    /** How long a question waits for a person. */
    readonly approval_timeout_seconds?: number;
  };
  /** What the company demands. */
  readonly requirements: {
    readonly version: 1;
    readonly source?: string;
    /** For the agent alone. */
    readonly agent?: Loose;
    readonly instructions?: string;
    /** False closes a gate. */
    readonly admin_gates?: Readonly<Record<string, boolean>>;
    readonly allowed_modes?: readonly ApprovalMode[];
    readonly hooks_managed_only?: boolean;
    readonly read_only_subpaths?: { readonly patterns: readonly string[]; readonly on_match: 'ask' | 'deny' };
  };
  /** What may be done where nobody can be asked: patterns like those of approval rules. */
  readonly preauthorized: { readonly version: 1; readonly entries: readonly string[] };
  /** Whose data may be read, and by which models. */
  readonly 'data-source-grants': {
    readonly version: 1;
    /** What the user may have read; "*" stands for all, as does its absence. */
    readonly allowed?: readonly string[];
    /** Sources whose data only the company's own models may see. */
    readonly no_egress?: readonly string[];
    /** Where those answer, besides this computer. */
    readonly private_hosts?: readonly string[];
  };
}

/**
 * The small model that runs on the user's own computer: `get cerebellum <one of these> --json` prints lines with
 * `progress`, then its answer. Behind "--download" and "--start" stands a model's id, behind "--upgrade" perhaps a version.
 */
export const LOCAL_MODEL_COMMAND = ['get', 'cerebellum'] as const;
export type LocalModelOption =
  | '--status'
  | '--models'
  | '--download'
  | '--upgrade'
  | '--rollback'
  | '--uninstall'
  | '--start'
  | '--stop'
  /** Beside the first two: ask the vendor what is new. */
  | '--refresh';

/** In the agent's home: all that belongs to it. */
export const LOCAL_MODEL_FOLDER = ['runtimes', 'cerebellum'] as const;
/** In that folder: the server that runs, as `LocalModelServer`. */
export const LOCAL_MODEL_SERVER = 'router-server.json';

export interface LocalModelServer {
  readonly pid: number;
  readonly port: number;
  /** It speaks the OpenAI form there. */
  readonly base_url: string;
  readonly model_id: string;
  readonly model_path: string;
  /** Seconds since 1970. */
  readonly started_at: number;
}

export interface LocalModelFailure {
  readonly ok: false;
  /** A source text, with what fills it. */
  readonly error: string;
  readonly values?: Readonly<Record<string, string>>;
  /** This agent has no program that runs models: whoever asked may have one. */
  readonly code?: 'engine_missing';
}

/** Versions are empty where there is none. */
export interface LocalModelStatus {
  readonly ok: true;
  readonly version: string;
  readonly previous_version: string;
  readonly latest_version: string;
  readonly running: boolean;
  readonly model_id?: string;
  readonly base_url?: string;
}

export interface LocalModelList {
  readonly ok: true;
  readonly models: readonly {
    readonly id: string;
    readonly name: string;
    readonly path: string;
    /** In bytes. */
    readonly size: number;
    readonly downloaded: boolean;
    readonly context_size: number;
  }[];
}

/** In bytes. */
export interface LocalModelProgress {
  readonly id: string;
  readonly done: number;
  readonly total: number;
}

/** Paths that the agent calls on the desktop's loopback servers. */
export const DESKTOP_PATHS = {
  imTurn: '/im/turn',
  imCancel: '/im/cancel',
  decideHook: '/decide',
  toolCache: '/tool-cache',
  browserAction: '/browser/action',
  computerUse: '/computer-use',
  media: '/media',
} as const;

/** Paths of the agent's own service. */
export const SERVICE_PATHS = {
  health: '/v1/health',
  pool: '/v1/pool/status',
  completions: '/v1/chat/completions',
  providers: '/v1/models/providers',
  combinations: '/v1/models/combinations',
  moa: '/v1/models/moa',
  activeModel: '/v1/models/active',
  auxiliaryModels: '/v1/models/auxiliary',
  /** Below it the chat program's id. */
  platforms: '/v1/platform',
  /** A turn; below it, by the session's id, what acts on one session. */
  conversation: '/v1/chat/conversation',
  approval: '/v1/cap/approval/resolve',
  workflowRun: '/v1/workflows/dynamic/run',
  /** Below these three the run's id. */
  workflowStatus: '/v1/workflows/dynamic/status',
  workflowJournal: '/v1/workflows/dynamic/journal',
  workflowCancel: '/v1/workflows/dynamic/cancel',
  /** Below it the board's name. */
  boards: '/v1/boards',
  databases: '/v1/db',
  erp: '/v1/erp',
  masking: '/v1/data_masking',
  chatProviders: '/v1/chat/providers',
  modelCatalog: '/v1/models/catalog',
  skillIndex: '/v1/skills/index',
  toolsets: '/v1/toolsets/status',
  toolDirectory: '/v1/cap/tool_search/directory',
  sandboxPolicy: '/v1/cap/sandbox/policy',
  /** What would start as a connector: nothing is installed. */
  connectorPlan: '/v1/mcp/plan',
  locale: '/v1/locale/set',
} as const;

/** Code of the refusal when the agent has no texts in the language that it is told. */
export const LOCALE_UNSUPPORTED = 'locale_unsupported';

/** The agent tries what it can do beside talking. Its error output says where that ended. */
export const SMOKE_COMMAND = '--__capability-smoke';
export const NO_TEXT_RECOGNITION = '打包 OCR 工具未返回预期中英文识别结果';

/**
 * What the agent is to forget: the body of a POST to `{conversation}/{id}/messages/delete`. Both sides name a turn by the
 * id of its "turn" and "turnStarted" frames. `user_turn` counts turns from 0, for those from before they had ids.
 */
export interface ForgetRequest {
  readonly turn_id?: string;
  readonly user_turn?: number;
  /**
   * "turn": the person's message and all that followed from it; "assistant": only what followed; "text": `text`, wherever
   * it stands in the person's messages, be it as an addition to a running turn or as history that was handed over later.
   * With `turn_id` only there.
   */
  readonly part: 'turn' | 'assistant' | 'text';
  readonly text?: string;
  /** Nothing is forgotten unless the turn's message ends with it; of a longer one, its first `MAX_EXPECT_TEXT` characters. */
  readonly expect_text?: string;
}

/** After "not_found" the agent holds nothing of it under this name; after "mismatch" the turn's message is another one. */
export type ForgetReply =
  | { readonly ok: false; readonly reason: 'not_found' | 'mismatch' }
  | {
      readonly ok: true;
      /** `turn_ids` names the turns whose own message went or was shortened. */
      readonly forgotten: { readonly messages: number; readonly turn_ids: readonly string[] };
    };
