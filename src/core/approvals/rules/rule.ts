// A command rule: what happens to commands that begin with certain words. A stricter decision always wins.

import type { ExecPolicyRule, PatternElement } from '../../../bridge/requests/commandRules.ts';
import {
  COMMAND_DECISIONS as DECISIONS,
  type CommandDecision as ExecPolicyDecision,
} from '../../../bridge/vocabulary/approvals.ts';

export { DECISIONS, type ExecPolicyDecision, type ExecPolicyRule, type PatternElement };

export const EXEC_POLICY_LIMITS = {
  maxRules: 500,
  maxIdLength: 128,
  maxPatternLength: 32,
  maxTokenLength: 128,
  maxAlternatives: 32,
  maxJustificationLength: 1000,
  maxExamples: 20,
  maxExampleLength: 4096,
} as const;

export const STRICTNESS: Readonly<Record<ExecPolicyDecision, number>> = { allow: 1, prompt: 2, forbidden: 3 };

/** How a list of rules judges a command or a whole tool call. Without a decision no rule has a say. */
export interface ExecPolicyVerdict {
  readonly decision?: ExecPolicyDecision;
  readonly rule?: ExecPolicyRule;
  /** The part of the command that decided. */
  readonly segment?: string;
  /** With "prompt": every rule that asks, in the order met. */
  readonly promptRules?: readonly ExecPolicyRule[];
}

export const alternatives = (element: PatternElement): readonly string[] =>
  typeof element === 'string' ? [element] : element;
