// What people do with a chat beside talking: branch it, take turns back, give it a goal, run commands in its folder, and see
// how it stands.

import type { Conversation, ConversationModeState, ConversationThinkingState } from './conversations.ts';

interface InConversation {
  readonly conversationId: string;
}

export interface ChatCommandRequests {
  /** A new chat with what was said before one of the user's messages (`utteranceId`), or with all of it. */
  CONVERSATION_FORK: {
    asks: InConversation & {
      readonly utteranceId?: string;
      /** In place of `utteranceId`: how many of the user's turns it keeps. */
      readonly beforeUserTurn?: number;
      /** Never listed, and gone after a restart. */
      readonly ephemeral?: boolean;
    };
    gets: Conversation;
  };
  /** Takes the user's last turns back, with all that was said in them. What they did to files stays. */
  CONVERSATION_ROLLBACK: {
    asks: InConversation & {
      readonly turns: number;
      /** The message with which they begin: refused when the chat has gone on since the user saw it. */
      readonly from?: string;
    };
    gets: RollbackAnswer;
  };
  CONVERSATION_LINEAGE_GET: { asks: InConversation; gets: ConversationLineage };

  CONVERSATION_GOAL_GET: { asks: InConversation; gets: GoalAnswer };
  /** The employee goes on by itself after its turns until it has reached the goal. */
  CONVERSATION_GOAL_SET: {
    asks: InConversation & { readonly objective: string; readonly tokenBudget?: number; readonly maxTurns?: number };
    gets: GoalAnswer;
  };
  CONVERSATION_GOAL_CONTROL: {
    asks: InConversation & {
      readonly action: 'pause' | 'resume' | 'clear' | 'add-subgoal';
      /** Of the subgoal. */
      readonly text?: string;
    };
    gets: GoalAnswer;
  };

  CONVERSATION_STATUS: { asks: InConversation; gets: ChatStatus };
  /** Puts a summary in the place of what was said earlier, as far as the employee remembers it. */
  CONVERSATION_COMPACT: { asks: InConversation & { readonly focus?: string }; gets: CompactAnswer };
  /** Sums the conversation up for somebody who comes back to it. */
  CONVERSATION_RECAP: { asks: InConversation; gets: RecapAnswer };

  /** A command of the user's own in the chat's folder. The employee learns of it with the next message. */
  CONVERSATION_RUN_COMMAND: {
    asks: InConversation & { readonly command: string; readonly timeoutMs?: number };
    gets: UserCommandResult;
  };
  /** What has changed in the chat's folder since the last commit. */
  CONVERSATION_GIT_DIFF: { asks: InConversation; gets: GitDiffAnswer };

  /** Whether the employee works in a copy of the folder's repository. */
  CONVERSATION_WORKTREE_GET: { asks: InConversation; gets: WorktreeState };
  /** Holds from the next turn on. */
  CONVERSATION_WORKTREE_SET: { asks: InConversation & { readonly enabled: boolean }; gets: WorktreeState };

  /** The computer on which the chat's turns run. */
  CONVERSATION_EXEC_TARGET_GET: { asks: InConversation; gets: ExecTargetState };
  /** "local" is this computer, anything else the id of another one. Holds from the next turn on. */
  CONVERSATION_EXEC_TARGET_SET: { asks: InConversation & { readonly target: string }; gets: ExecTargetState };
}

export interface RollbackAnswer {
  readonly ok: true;
  readonly turns: number;
  /** Paths of files that these turns have changed. */
  readonly changedFiles: readonly string[];
}

export interface ForkLink {
  /** The other conversation. */
  readonly conversationId: string;
  readonly title: string;
  /** How many of the user's turns the fork kept. */
  readonly beforeUserTurn: number;
  /** Milliseconds since 1970. */
  readonly at: number;
}

export interface Rollback {
  readonly at: number;
  readonly turns: number;
  /** Paths of files that these turns had changed. */
  readonly changedFiles: readonly string[];
}

export interface ConversationLineage {
  readonly conversationId: string;
  readonly forkedFrom?: ForkLink;
  /** Oldest first, as the rollbacks. */
  readonly forks: readonly ForkLink[];
  readonly rollbacks: readonly Rollback[];
}

/** What an employee works towards over several turns. */
export interface Goal {
  readonly objective: string;
  readonly status: 'active' | 'paused' | 'blocked' | 'usage_limited' | 'budget_limited' | 'complete';
  readonly subgoals: readonly { readonly text: string; readonly done: boolean }[];
  readonly turnsUsed: number;
  readonly maxTurns?: number;
  readonly tokensUsed: number;
  readonly tokenBudget?: number;
  readonly timeUsedSeconds: number;
  readonly updatedAt: number;
  readonly pausedReason?: string;
}

export interface GoalAnswer {
  readonly conversationId: string;
  readonly goal: Goal | null;
}

/** How full the employee's memory of the chat is. */
export interface ContextUsage {
  readonly usedTokens: number;
  readonly windowTokens: number;
  readonly compactThresholdTokens?: number;
}

export interface ChatStatus {
  readonly conversationId: string;
  readonly model: string;
  readonly provider: string;
  readonly thinking: ConversationThinkingState;
  readonly mode: ConversationModeState;
  readonly workingDirectory: string;
  readonly usage: { readonly turnTokens?: number; readonly sessionTokens: number };
  readonly context?: ContextUsage;
  readonly goal: Goal | null;
  readonly agentCapabilities?: readonly string[];
  /** Commands run in a sandbox. */
  readonly sandboxEnabled?: boolean;
  readonly projectConfig?: ProjectConfigSummary;
}

/** What files of the project say about work in it. */
export interface ProjectConfigSummary {
  readonly permissionMode?: string;
  readonly thinking?: string;
  readonly model?: string;
  readonly hooksCount: number;
  readonly paths: readonly string[];
  /** Each begins with the file's path. */
  readonly issues: readonly string[];
}

export interface CompactAnswer {
  readonly ok: boolean;
  readonly message: string;
  /** It comes later: when the turn has ended, or at its next step. */
  readonly deferred?: true;
  readonly afterTurn?: true;
}

export type RecapAnswer =
  | { readonly ok: true; readonly summary: string }
  | { readonly ok: false; readonly message: string };

export interface UserCommandResult {
  /** It has ended by itself, without an error. */
  readonly ok: boolean;
  /** Null when a signal ended it; absent when it didn't end, or never ran. */
  readonly exitCode?: number | null;
  /** Both of its streams, as they came; secrets are masked. */
  readonly output?: string;
  /** The middle is missing. */
  readonly truncated?: boolean;
  readonly durationMs?: number;
  /** Why it didn't work. */
  readonly message?: string;
}

export interface WorktreeState {
  readonly conversationId: string;
  readonly enabled: boolean;
  /** The next turn's agent can be told. */
  readonly supported: boolean;
}

export interface ExecTargetState {
  readonly conversationId: string;
  readonly target: string;
  readonly clusterAvailable: boolean;
  /** The other computers that can be chosen. */
  readonly nodes: readonly ExecTargetNode[];
  /** Only chats with one employee have a choice. */
  readonly supported: boolean;
}

export interface ExecTargetNode {
  readonly nodeId: string;
  readonly label: string;
  readonly host: string;
  readonly status: 'online' | 'busy' | 'offline';
}

export interface GitDiffFile {
  readonly path: string;
  readonly diff: string;
  /** Numbers of lines. */
  readonly added: number;
  readonly removed: number;
  readonly binary: boolean;
  /** Git doesn't know the file yet. */
  readonly untracked?: true;
  /** `diff` is only its beginning. */
  readonly clipped?: true;
}

export type GitDiffAnswer =
  | {
      readonly ok: true;
      /** False: the folder belongs to no repository. */
      readonly isRepository: boolean;
      readonly files: readonly GitDiffFile[];
      /** There are more. */
      readonly truncated: boolean;
    }
  | { readonly ok: false; readonly message: string };
