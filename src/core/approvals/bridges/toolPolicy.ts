// What the hooks of an agent are told about a tool call: whether it may run. A forbidding rule always counts; a person is
// asked only where the hook says that it can wait for one. Whatever fails is a no.

import { audit } from '../../../base/log/auditTrail.ts';
import { isRecord, type Loose, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { assessToolCall, type ToolCallAssessment } from '../call/assess.ts';
import { describeToolInput } from '../call/subjects.ts';
import type { ApprovalAsk } from '../gate/ask.ts';
import { forbiddenReason } from '../ruleEngine.ts';
import type { ExecPolicyRule } from '../rules/rule.ts';
import { connectorToolParts, isShellTool } from '../toolNames.ts';

export interface HookAnswer {
  readonly approved: boolean;
  readonly reason?: string;
}

export interface ToolPolicyNeeds {
  /** The command rules in force for a working folder. */
  readonly rules: (cwd?: string) => readonly ExecPolicyRule[] | Promise<readonly ExecPolicyRule[]>;
  /** Puts the call to the approval gate. */
  readonly ask: (ask: ApprovalAsk, signal?: AbortSignal) => Promise<boolean>;
  readonly resolveConversationId?: (sessionId: string) => string | undefined;
}

/** Where the call comes from, as far as the hook says so. */
interface Caller {
  readonly conversationId?: string;
  readonly sessionId?: string;
  readonly cwd?: string;
}

const USUAL_REASON = () => t('智能体请求执行需要授权的操作');

/** `kind` tells what is asked: "tool-policy", "connector-approval" or "permission-request". */
export function decideHookRequest(request: Loose, needs: ToolPolicyNeeds, signal?: AbortSignal): Promise<HookAnswer> {
  if (request.kind === 'tool-policy') return decideToolPolicy(request, needs, signal);
  const toolName = text(request.toolName);
  const isConnectors = request.kind === 'connector-approval';
  if (toolName === '' || (!isConnectors && request.kind !== 'permission-request')) return Promise.resolve(refused());
  const input = record(request.input);
  const { connector: id = '', tool = '' } = connectorToolParts(toolName) ?? {};
  const ask: ApprovalAsk = {
    toolName,
    subject: describeToolInput(toolName, input),
    callInput: input,
    level: 'normal',
    reason: text(request.reason) || USUAL_REASON(),
    ...callerOf(request, needs),
    ...(isConnectors && { source: 'connector-ask', connector: { id, tool } }),
  };
  return answerOf(needs.ask(ask, signal));
}

export async function decideToolPolicy(
  request: Loose,
  needs: ToolPolicyNeeds,
  signal?: AbortSignal,
): Promise<HookAnswer> {
  const toolName = text(request.toolName);
  const input = isRecord(request.input) ? request.input : {};
  const caller = callerOf(request, needs);
  let call: ToolCallAssessment;
  let subject: string;
  try {
    call = assessToolCall(toolName, input, await needs.rules(caller.cwd));
    subject = describeToolInput(toolName, input);
  } catch {
    return { approved: false, reason: t('命令策略判定失败，已拦截本次调用') };
  }
  const { decision, rule } = call.policy;
  if (decision === 'forbidden') {
    const reason = forbiddenReason(rule);
    auditRefusal(toolName, subject, reason, caller);
    return { approved: false, reason };
  }
  const isDangerous = call.highRisk.length > 0;
  if (request.ask !== true || (decision !== 'prompt' && !isDangerous)) return { approved: true };
  if (decision === 'allow' && isShellTool(toolName) && !isDangerous) return { approved: true };
  const isRules = decision === 'prompt';
  const ask: ApprovalAsk = {
    toolName,
    subject,
    callInput: input,
    level: isDangerous ? 'elevated' : 'normal',
    reason: isRules
      ? rule?.justification || t('命令策略要求执行前确认（规则 {p0}）', { p0: rule?.id })
      : USUAL_REASON(),
    source: isRules ? 'exec-policy-prompt' : 'tool-call',
    ...caller,
  };
  return answerOf(needs.ask(ask, signal));
}

function callerOf({ conversationId, sessionId, cwd }: Loose, { resolveConversationId }: ToolPolicyNeeds): Caller {
  const session = text(sessionId);
  const conversation = text(conversationId) || (session && resolveConversationId?.(session)) || '';
  const folder = text(cwd).trim();
  return {
    ...(conversation && { conversationId: conversation }),
    ...(session && { sessionId: session }),
    ...(folder && { cwd: folder }),
  };
}

const answerOf = async (asked: Promise<boolean>): Promise<HookAnswer> =>
  (await asked.catch(() => false)) ? { approved: true } : refused();

const refused = (): HookAnswer => ({ approved: false, reason: t('审批未通过，已拦截本次调用') });

function auditRefusal(toolName: string, subject: string, why: string, { conversationId, sessionId }: Caller): void {
  const reason = `${toolName} · ${why}`;
  const entry = { actor: 'policy', action: 'approval.decision', result: 'deny', source: 'agent-hook' } as const;
  audit({ ...entry, subject, reason, sessionId: conversationId ?? sessionId });
}
