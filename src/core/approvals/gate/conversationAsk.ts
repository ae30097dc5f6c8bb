// The permission request of a conversation's agent, as it is put to the approval gate.

import { t } from '../../../base/texts/translate.ts';
import { type ConsequenceClass, isRuntimeCatastrophic } from '../call/consequence.ts';
import { describeToolInput } from '../call/subjects.ts';
import type { ApprovalAsk, FileChange } from './ask.ts';

export interface ConversationPermission {
  readonly conversationId: string;
  /** The engine session's own id of the request. */
  readonly requestId: string;
  readonly toolName: string;
  readonly toolInput: unknown;
  readonly description?: string;
  readonly riskLevel?: string;
  readonly severity?: string;
  readonly requestKind?: string;
  readonly cwd?: string;
  readonly justification?: string;
  readonly suggestedPrefix?: readonly string[];
  readonly networkHost?: string;
  readonly availableDecisions?: readonly string[];
  readonly fileChanges?: readonly FileChange[];
  readonly subagentId?: string;
  readonly consequence?: ConsequenceClass;
}

const DANGER = /high|critical|danger|extreme|elevated/i;

export function conversationAsk(permission: ConversationPermission): ApprovalAsk {
  const { toolName, toolInput, riskLevel, severity, consequence } = permission;
  const isDangerous = DANGER.test(`${riskLevel ?? ''} ${severity === 'extreme' ? severity : ''}`);
  const stated = consequence && { cls: consequence };
  return {
    toolName,
    subject: describeToolInput(toolName, toolInput),
    level: isDangerous ? 'elevated' : 'normal',
    reason: permission.description || t('智能体请求执行需要授权的操作'),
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
