// Reads a tool call once, for everything that judges it: what it is about, which of its actions a person must confirm
// in every mode, what the command rules say, and the descriptors that the approval rules are matched against.

import type { ExecPolicyRule, ExecPolicyVerdict } from '../rules/rule.ts';
import type { ToolSubject } from './subjects.ts';

export interface ToolCallAssessment {
  readonly subjects: readonly Pick<ToolSubject, 'category' | 'text'>[];
  /** Why a person must confirm the call in every mode: source texts, to be translated when shown. */
  readonly highRisk: readonly string[];
  readonly policy: ExecPolicyVerdict;
  /** Each group describes one thing that the call does, such as "Bash(rm -rf build)", in several spellings. */
  readonly descGroups: readonly (readonly string[])[];
}

export function assessToolCall(
  toolName: string,
  _toolInput: unknown,
  _rules: readonly ExecPolicyRule[] = [],
): ToolCallAssessment {
  return { subjects: [], highRisk: ['命令无法完整解析'], policy: {}, descGroups: [[`${toolName}()`]] };
}
