// What the hooks of an agent are told about a tool call: whether it may run. What is forbidden always counts; a person is
// asked only where the hook says that it can wait for one. Whatever fails is a no.

import { audit } from '../../../base/log/auditTrail.ts';
import { isRecord, type Loose, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { describeToolInput } from '../call/subjects.ts';
import type { ApprovalAsk } from '../gate/ask.ts';
import type { Foreseen } from '../gate/gate.ts';
import type { Outcome } from '../gate/prepare.ts';
import { connectorToolParts } from '../toolNames.ts';

export interface HookAnswer {
  readonly approved: boolean;
  readonly reason?: string;
}

export interface ToolPolicyNeeds {
  /** How the approval gate would judge the call, with its scripts and the company's policy. */
  readonly foresee: (ask: ApprovalAsk) => Promise<Foreseen>;
  /** Puts the call to it. */
  readonly ask: (ask: ApprovalAsk, signal?: AbortSignal) => Promise<boolean>;
  /**
   * Optional: without it, a request that names only a session keeps just the session id.
   */
  readonly resolveConversationId?: (sessionId: string) => string | undefined;
}

/** Where the call comes from, as far as the hook says so. */
interface Caller {
  readonly conversationId?: string;
  readonly sessionId?: string;
  readonly cwd?: string;
}

/**
 * A function, so the text is looked up at each use and not once when the module loads.
 */
const USUAL_REASON = () => t('智能体请求执行需要授权的操作');

/** `kind` tells what is asked: "tool-policy", "connector-approval" or "permission-request". */
export function decideHookRequest(request: Loose, needs: ToolPolicyNeeds, signal?: AbortSignal): Promise<HookAnswer> {
  if (request.kind === 'tool-policy') return decideToolPolicy(request, needs, signal);
  const toolName = text(request.toolName);
  const isConnectors = request.kind === 'connector-approval';
  // An unknown kind or a missing tool name is refused without troubling a person.
  if (toolName === '' || (!isConnectors && request.kind !== 'permission-request')) return Promise.resolve(refused());
  const input = record(request.input);
  // A name that doesn't split into connector and tool yields two empty texts, so the `connector`
  // member below still has its shape.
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

/**
 * First the gate foresees the outcome, then a refusal ends the matter, and only then does it count
 * whether the hook can wait. A person is asked only for a dangerous call or one that a rule wants
 * confirmed.
 */
export async function decideToolPolicy(
  request: Loose,
  needs: ToolPolicyNeeds,
  signal?: AbortSignal,
): Promise<HookAnswer> {
  const toolName = text(request.toolName);
  const input = isRecord(request.input) ? request.input : {};
  const caller = callerOf(request, needs);
  let call: ApprovalAsk;
  let foreseen: Foreseen;
  // The description stands inside the `try` too, so an error there or in the judgement becomes a
  // refusal and doesn't reach the hook as a failure.
  try {
    const subject = describeToolInput(toolName, input);
    call = { toolName, subject, callInput: input, level: 'normal', reason: USUAL_REASON(), ...caller };
    foreseen = await needs.foresee(call);
  } catch {
    return { approved: false, reason: t('命令策略判定失败，已拦截本次调用') };
  }
  const { refusal, isDangerous, askingRule: rule } = foreseen;
  // Comes before the look at `request.ask`, so a hook that can't wait is also told no: `git push`
  // under a forbidding rule fails either way.
  if (refusal) {
    auditRefusal(call, refusal);
    return { approved: false, reason: refusal.reason };
  }
  // Only the value true counts as able to wait. Without it a call such as `npm ci` under a
  // `prompt` rule is approved here, with no question put.
  if (request.ask !== true || !(isDangerous || rule)) {
    // The approval goes into the audit trail only when the request names its hook.
    const hook = text(request.hook);
    if (hook) auditHook(call, hook);
    return { approved: true };
  }
  // Rule and danger are weighed apart: the rule sets source and reason, the danger sets the level.
  // A dangerous call that also meets a rule is `exec-policy-prompt` and `elevated`; `rm -rf docs`
  // without a rule is `tool-call` and `elevated`. A rule without a justification is named by its
  // id.
  const ask: ApprovalAsk = {
    ...call,
    level: isDangerous ? 'elevated' : 'normal',
    ...(rule && { reason: rule.justification || t('命令策略要求执行前确认（规则 {p0}）', { p0: rule.id }) }),
    source: rule ? 'exec-policy-prompt' : 'tool-call',
  };
  return answerOf(needs.ask(ask, signal));
}

/**
 * The request's own conversation id wins; the session is resolved only when that is empty. Empty
 * values are left out altogether, so `??` in the audit functions can fall back from conversation
 * to session.
 */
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

/**
 * A question that fails, for instance because the gate rejects, counts as a refusal.
 */
const answerOf = async (asked: Promise<boolean>): Promise<HookAnswer> =>
  (await asked.catch(() => false)) ? { approved: true } : refused();

const refused = (): HookAnswer => ({ approved: false, reason: t('审批未通过，已拦截本次调用') });

/** A hook has answered in the person's place. */
function auditHook({ conversationId, sessionId, subject, toolName }: ApprovalAsk, hook: string): void {
  const entry = { actor: 'hook', action: 'approval.decision', result: 'allow', source: 'agent-hook' } as const;
  audit({ ...entry, subject, reason: `${toolName} · ${hook}`, sessionId: conversationId ?? sessionId });
}

/**
 * The refusal's own source goes into the entry when it has one; otherwise `agent-hook` stands
 * there.
 */
function auditRefusal(call: ApprovalAsk, { reason: why, source = 'agent-hook' }: Outcome): void {
  const { toolName, subject, conversationId, sessionId } = call;
  const reason = `${toolName} · ${why}`;
  const entry = { actor: 'policy', action: 'approval.decision', result: 'deny', source } as const;
  audit({ ...entry, subject, reason, sessionId: conversationId ?? sessionId });
}
