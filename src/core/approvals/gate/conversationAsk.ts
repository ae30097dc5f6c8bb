// The permission request of a conversation's agent, as it is put to the approval gate.

import { stringify } from 'yaml';
import { isRecord, type Loose, record } from '../../../base/loose.ts';
import type { PermissionRequestPayload } from '../../../bridge/requests/approvals.ts';
import { isRuntimeCatastrophic } from '../call/consequence.ts';
import { describeToolInput, extractSubjects } from '../call/subjects.ts';
import { isFileEdit, isReadOnlyToolName, isShellTool } from '../toolNames.ts';
import type { ApprovalAsk } from './ask.ts';

/** What a window is told of it, as far as the agent says so much. */
export interface ConversationPermission extends Partial<PermissionRequestPayload> {
  readonly conversationId: string;
  /** The engine session's own id of the request. */
  readonly requestId: string;
  readonly toolName: string;
  readonly toolInput: unknown;
}

const DANGER = /high|critical|danger|extreme|elevated/i;

export function conversationAsk(permission: ConversationPermission): ApprovalAsk & { readonly callInput: Loose } {
  const { toolName, riskLevel, severity, consequence } = permission;
  const isDangerous = DANGER.test(`${riskLevel ?? ''} ${severity === 'extreme' ? severity : ''}`);
  const stated = consequence && { cls: consequence };
  const callInput = inputOf(permission);
  return {
    toolName,
    subject: subjectOf(toolName, callInput),
    callInput,
    level: isDangerous ? 'elevated' : 'normal',
    reason: permission.description ?? '',
    conversationId: permission.conversationId,
    cwd: permission.cwd,
    justification: permission.justification,
    suggestedPrefix: permission.suggestedPrefix,
    networkHost: permission.networkHost,
    availableDecisions: permission.availableDecisions,
    fileChanges: permission.fileChanges,
    subagentId: permission.subagentId,
    consequence: isRuntimeCatastrophic(permission) ? { cls: 'destructive', note: 'catastrophic' } : stated,
  };
}

/** A bare command is judged like any other. */
function inputOf({ toolName, toolInput }: ConversationPermission): Loose {
  const isNamed = (toolInput ?? undefined) === undefined || isRecord(toolInput);
  return isNamed ? record(toolInput) : { [isShellTool(toolName) ? 'command' : 'input']: toolInput };
}

/** What the person sees and a grant covers: the command, path or address where that says it all, else every argument. */
function subjectOf(toolName: string, input: Loose): string {
  const isTold = isShellTool(toolName) ? hasOnlyCommands(toolName, input) : isToldByOneValue(toolName, input);
  return isTold ? describeToolInput(toolName, input) : everyArgument(input);
}

function everyArgument(input: Loose): string {
  try {
    return stringify(input, { lineWidth: 0 }).trim();
  } catch {
    return JSON.stringify(input); // nested too deep to be laid out
  }
}

/** False when there are variables or an input for the command. */
function hasOnlyCommands(toolName: string, input: Loose): boolean {
  const subjects = extractSubjects(toolName, input);
  const named = new Set(subjects.filter(({ category }) => category !== 'other').map(({ text }) => text));
  return subjects.every(({ text }) => named.has(text));
}

function isToldByOneValue(toolName: string, input: Loose): boolean {
  if (isFileEdit(toolName) || isReadOnlyToolName(toolName)) return true;
  const [value, ...others] = Object.values(input);
  return others.length === 0 && typeof value !== 'object';
}
