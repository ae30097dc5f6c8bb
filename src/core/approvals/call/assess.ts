// Reads a tool call once, for everything that judges it: what it is about, which of its actions a person must confirm
// in every mode, what the command rules say, and the descriptors that the approval rules are matched against.

import { analyzeCommand } from '../command/analyze.ts';
import { policyFor } from '../rules/judge.ts';
import type { ExecPolicyRule, ExecPolicyVerdict } from '../rules/rule.ts';
import { isShellTool } from '../toolNames.ts';
import { folderNamedBy } from '../workingFolder.ts';
import { collectHighRisk, OPAQUE_COMMAND_REASON } from './alwaysConfirm.ts';
import { buildAllowGroups, buildDescGroups } from './descriptors.ts';
import { readInput, type ToolSubject } from './subjects.ts';

export interface ToolCallAssessment {
  readonly subjects: readonly Pick<ToolSubject, 'category' | 'text'>[];
  /** Why a person must confirm the call in every mode: source texts, to be translated when shown. */
  readonly highRisk: readonly string[];
  readonly policy: ExecPolicyVerdict;
  /** Each group describes one thing that the call does, such as "Bash(rm -rf build)", in several spellings. */
  readonly descGroups: readonly (readonly string[])[];
  /** The same groups for what allows the call: with paths only as they lead. */
  readonly allowGroups: readonly (readonly string[])[];
}

/** `scripts`: the digest of the scripts that the call runs, where somebody has looked at them. */
export function assessToolCall(
  toolName: string,
  toolInput: unknown,
  rules: readonly ExecPolicyRule[] = [],
  scripts?: string,
): ToolCallAssessment {
  const { subjects, isComplete } = readInput(toolName, toolInput);
  const analyzed = subjects.map((subject) =>
    subject.category === 'command' ? { ...subject, analysis: analyzeCommand(subject.text) } : subject,
  );
  // Files may be named from the folder that the call starts in.
  const folder = folderNamedBy(toolInput);
  const start: ToolSubject[] = folder === undefined ? [] : [{ category: 'path', text: `${folder}/` }];
  const highRisk = collectHighRisk(toolName, [...analyzed, ...start]);
  if (!isComplete && isShellTool(toolName)) highRisk.push(OPAQUE_COMMAND_REASON);
  const descGroups = buildDescGroups(toolName, analyzed);
  const namesPaths = analyzed.some(({ category }) => category === 'path');
  return {
    subjects: subjects.map(({ category, text }) => ({ category, text })),
    highRisk: [...new Set(highRisk)],
    policy: policyFor(analyzed, rules, scripts),
    descGroups,
    allowGroups: namesPaths ? buildAllowGroups(toolName, analyzed) : descGroups,
  };
}
