// Hooks: people's own programs, which run at fixed moments of an employee's work and may stop it there.

export interface HookRequests {
  HOOKS_LIST: { gets: readonly ListedHook[] };
  /** Adds a hook, or changes the one with this id. */
  HOOKS_SAVE: { asks: Partial<HookDef>; gets: readonly ListedHook[] };
  HOOKS_DELETE: { asks: { readonly id: string }; gets: readonly ListedHook[] };
  /** The hook may run as it is now. */
  HOOKS_TRUST: { asks: { readonly id: string; readonly contentHash: string }; gets: readonly ListedHook[] };
  /** The latest first. */
  HOOKS_RUNS: { asks: { readonly limit?: number }; gets: readonly HookRun[] };
}

/** Around what an employee does: these run wherever one works. */
export const WORK_HOOK_EVENTS = [
  ...(['pre-tool-use', 'post-tool-use', 'permission-request'] as const),
  ...(['subagent-start', 'subagent-stop'] as const),
] as const;
/** Those of a chat. */
export const CHAT_HOOK_EVENTS = [
  ...(['session-start', 'user-prompt-submit', 'turn-end', 'pre-compact', 'post-compact'] as const),
  ...(['interrupt', 'session-end'] as const),
] as const;
export type WorkHookEvent = (typeof WORK_HOOK_EVENTS)[number];
export type HookEvent = WorkHookEvent | (typeof CHAT_HOOK_EVENTS)[number];

export interface HookDef {
  readonly id: string;
  readonly name: string;
  readonly event: HookEvent;
  /** A program: its name or its whole path. */
  readonly command: string;
  readonly args?: readonly string[];
  /** Names of tools, where "*" stands for anything. Absent: all tools. */
  readonly toolMatcher?: readonly string[];
  readonly timeoutMs: number;
  /** What follows when it can't say anything: "abort" counts as its no. */
  readonly onFailure: 'continue' | 'abort';
  readonly enabled: boolean;
  /** Who brought it: the user, a plugin bundle, or the company. */
  readonly source: 'user' | 'bundle' | 'managed';
}

export interface ListedHook extends HookDef {
  /** Of what would run. */
  readonly contentHash: string;
  /** Only then it runs. */
  readonly trusted: boolean;
  /** The company lets only its own hooks run. */
  readonly barred?: true;
}

/** "changed": it isn't what somebody has confirmed. The last three ran without a word. */
export type HookOutcome = 'allow' | 'context' | 'modified' | 'deny' | 'changed' | 'failed' | 'timeout';

export interface HookRun {
  readonly hookId: string;
  readonly name: string;
  readonly event: HookEvent;
  /** Milliseconds since 1970. */
  readonly startedAt: number;
  readonly durationMs: number;
  readonly outcome: HookOutcome;
  /** What it said. */
  readonly message?: string;
  readonly conversationId?: string;
  /** The agent's session. */
  readonly sessionKey?: string;
}
