// Command rules: what AI employees may run unasked, must ask about, or never run.

import type { CommandDecision } from '../vocabulary/approvals.ts';

export interface CommandRuleRequests {
  EXEC_POLICY_GET: { gets: ExecPolicyState };
  /** When something is wrong with the rules, none is saved: `errors` of the answer says what. */
  EXEC_POLICY_SET: {
    asks: { readonly localRules: readonly ExecPolicyRule[]; readonly autoReview: boolean };
    gets: ExecPolicyState;
  };
  EXEC_POLICY_APPEND_PREFIX: { asks: ExecPolicyAppendPrefixRequest; gets: ExecPolicyAppendPrefixResult };
  EXEC_POLICY_PROJECT_GET: { asks: { readonly workingDirectory: string }; gets: ProjectExecPolicyDto };
  /** `contentHash` is that of the content which the person was shown. */
  EXEC_POLICY_PROJECT_TRUST: {
    asks: { readonly path: string; readonly contentHash: string };
    gets: { readonly ok: boolean; readonly message?: string };
  };
}

/** One word of a command, or the words that may stand in its place. */
export type PatternElement = string | readonly string[];

export interface ExecPolicyRule {
  readonly id: string;
  /** The program, then the words after it. */
  readonly pattern: readonly PatternElement[];
  readonly decision: CommandDecision;
  /** Shown to the user, and written into refusals. */
  readonly justification?: string;
  /** Commands that the rule must match, checked when it is saved. */
  readonly match?: readonly string[];
  /**
   * Of a rule that came from a person's yes: digests of the scripts that the commands ran then. It allows commands only as
   * long as they run the same.
   */
  readonly scripts?: readonly string[];
}

export interface ExecPolicyState {
  /** In force everywhere: the company's, then the user's own. */
  readonly rules: readonly ExecPolicyRule[];
  /** Sentences for people. */
  readonly errors: readonly string[];
  /** A model looks at what waits for a person's yes. */
  readonly autoReview: boolean;
  readonly autoReviewLocked?: true;
  /** These only where a company decides something. */
  readonly localRules?: readonly ExecPolicyRule[];
  readonly enterpriseRules?: readonly ExecPolicyRule[];
  readonly ignoreLocalRules?: boolean;
  readonly rulesLocked?: boolean;
  /** How long an agent waits for a person's answer. */
  readonly approvalTimeoutSeconds?: number;
  readonly approvalTimeoutLocked?: boolean;
  /** Changes with `rules`. */
  readonly version: string;
}

export interface ExecPolicyAppendPrefixRequest {
  readonly prefix: readonly string[];
  /** Which the rule must match. */
  readonly command: string;
  readonly toolName?: string;
  readonly conversationId?: string;
}

export interface ExecPolicyAppendPrefixResult {
  readonly ok: boolean;
  /** There was such a rule already. */
  readonly duplicate?: true;
  readonly rule?: ExecPolicyRule;
  readonly code?: string;
  readonly message?: string;
}

/** The rules that a project brings along. They count once somebody has trusted exactly this content. */
export interface ProjectExecPolicyDto {
  readonly path: string | null;
  readonly contentHash: string | null;
  readonly trusted: boolean;
  readonly rules: readonly ExecPolicyRule[];
  readonly errors: readonly string[];
}
