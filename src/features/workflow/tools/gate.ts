// Whether a tool that a step of a workflow names may run: nobody but this asks, since no agent stands between. The company's
// rules come first, then the mode of the run; only what the rules let run by itself does so, in every mode.

import { isRecord, type Loose, present } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { classifyConsequence } from '../../../core/approvals/call/consequence.ts';
import { describeToolInput } from '../../../core/approvals/call/subjects.ts';
import type { ApprovalAsk } from '../../../core/approvals/gate/ask.ts';
import type { ApprovalGate } from '../../../core/approvals/gate/gate.ts';
import { automationOfMode, type ConversationMode } from '../../../core/approvals/modes.ts';
import type { ApprovalEngine, ApprovalEvaluation } from '../../../core/approvals/ruleEngine.ts';
import { mustConfirmReason } from '../../../core/approvals/toolNames.ts';

export interface ToolGateNeeds {
  readonly approvalRules: Pick<ApprovalEngine, 'evaluate'>;
  readonly approvalGate: Pick<ApprovalGate, 'requestApproval'>;
}

export interface WorkflowToolCall {
  readonly toolName: string;
  readonly input: unknown;
  /** How much the run may do unasked. */
  readonly mode: ConversationMode;
  /** What the tool itself says of its calls; otherwise its name and input tell. */
  readonly access?: 'read' | 'write' | undefined;
  readonly runId?: string | undefined;
  readonly conversationId?: string | undefined;
  readonly signal?: AbortSignal | undefined;
}

export type ToolGateAnswer = { readonly allowed: true } | { readonly allowed: false; readonly reason: string };

const ALLOWED = { allowed: true } as const;
const refused = (reason: string): ToolGateAnswer => ({ allowed: false, reason });

/** May wait for a person, as long as that takes. */
export async function gateWorkflowToolCall(needs: ToolGateNeeds, call: WorkflowToolCall): Promise<ToolGateAnswer> {
  const { access, mode, signal, toolName } = call;
  const input = isRecord(call.input) ? call.input : {};
  const evaluation = evaluated(needs, toolName, input, mode);
  if (evaluation?.denied) return refused(evaluation.reason);

  const publishes = mustConfirmReason(toolName) !== undefined;
  const dataAccess = access && { access };
  const onlyReads = !publishes && classifyConsequence({ toolName, toolInput: input, dataAccess }).cls === 'read';
  const isReadOnlyMode = mode === 'ask' || mode === 'plan';
  if (isReadOnlyMode && !onlyReads) {
    return refused(t('当前是只读档，工作流里会写入或对外的步骤不执行：{p0}', { p0: toolName }));
  }
  const ask = (asked: Pick<ApprovalAsk, 'level' | 'reason' | 'consequence'>) =>
    needs.approvalGate.requestApproval({ ...askFor(call, input), ...asked }, signal);
  if (publishes) {
    const isConfirmed = await ask({
      level: 'elevated',
      reason: t('发布前需要你确认（任何档位都确认）'),
      consequence: { cls: 'external', note: 'external_confirm' },
    });
    return isConfirmed ? ALLOWED : refused(t('发布未获确认，已停在这一步'));
  }
  if (evaluation?.level === 'auto') return ALLOWED;
  // As in chats: there, too, reading needs no leave unless a rule asks for it.
  if (isReadOnlyMode && evaluation && !evaluation.policy && !evaluation.alwaysConfirm) return ALLOWED;
  const { level = 'normal', reason = '' } = evaluation ?? {};
  const isApproved = await ask({ level, reason });
  return isApproved ? ALLOWED : refused(t('审批未通过，这一步没有执行：{p0}', { p0: toolName }));
}

/** Nothing when the rules can't judge it: then a person does. */
function evaluated(
  { approvalRules }: ToolGateNeeds,
  toolName: string,
  input: Loose,
  mode: ConversationMode,
): ApprovalEvaluation | undefined {
  try {
    return approvalRules.evaluate(toolName, input, { level: automationOfMode(mode) });
  } catch {
    return undefined;
  }
}

const askFor = ({ conversationId, runId, toolName }: WorkflowToolCall, callInput: Loose) => ({
  toolName,
  callInput,
  subject: describeToolInput(toolName, callInput),
  source: 'tool-call' as const,
  ...present({ runId, conversationId }),
});
