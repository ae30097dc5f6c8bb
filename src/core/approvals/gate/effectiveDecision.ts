// A person's decision and what it takes effect as: whatever a request doesn't allow becomes the plain form of the same
// answer, and the person is told why.

import { userFacingError } from '../../../base/errors/userFacing.ts';
import { list } from '../../../base/loose.ts';
import { i18nKey, t } from '../../../base/texts/translate.ts';
import { APPROVAL_DECISIONS, type ApprovalDecision } from '../decisions.ts';
import type { ExecPolicyRule } from '../rules/rule.ts';
import type { CheckedAsk, ConnectorCall } from './ask.ts';
import type { Preparation } from './prepare.ts';
import type { ApprovalRequest } from './request.ts';

/** A request as its decision sees it. */
export interface Asked extends Preparation {
  readonly request: ApprovalRequest;
}

export interface PrefixRuleRequest {
  /** As it came: whoever writes the rule checks it. */
  readonly prefix: unknown;
  readonly command: string;
  readonly toolName: string;
  readonly conversationId?: string;
  readonly actor: string;
  /** The digest of the scripts that the command runs: the rule holds as long as they stay the same. */
  readonly scripts?: string;
}

export interface PrefixRuleResult {
  readonly ok: boolean;
  readonly rule?: ExecPolicyRule;
  readonly message?: string;
}

export type AppendPrefixRule = (request: PrefixRuleRequest) => PrefixRuleResult | Promise<PrefixRuleResult>;
export type AllowConnectorTool = (connector: ConnectorCall, actor: string) => unknown;

export interface EffectiveDecision {
  readonly decision: ApprovalDecision;
  /** Why it isn't the one that was asked for. */
  readonly message?: string;
  readonly prefix?: readonly string[];
}

const REMEMBERING: readonly ApprovalDecision[] = ['allow_session', 'allow_prefix', 'allow_always'];

/** Nothing when the asker named no decisions, or none that this request can have. */
export function offeredDecisions(
  { availableDecisions = [] }: CheckedAsk,
  { alwaysConfirm, userRequired, suggestedPrefix }: Preparation,
): readonly ApprovalDecision[] | undefined {
  const offered = APPROVAL_DECISIONS.filter((decision) => {
    if (!availableDecisions.includes(decision)) return false;
    if (REMEMBERING.includes(decision) && (alwaysConfirm || userRequired)) return false;
    return decision !== 'allow_prefix' || suggestedPrefix !== undefined;
  });
  return offered.length > 0 ? offered : undefined;
}

export async function resolveDecision(
  asked: Asked,
  requested: ApprovalDecision,
  prefix: unknown,
  actor: string,
  appendPrefixRule: AppendPrefixRule,
): Promise<EffectiveDecision> {
  if (requested === 'deny_always' && !asked.request.availableDecisions?.includes(requested)) {
    return { decision: 'deny_continue', message: t('这条请求不提供该选项，已按普通拒绝处理') };
  }
  if (!REMEMBERING.includes(requested)) return { decision: requested };
  const obstacle = whyOnlyOnce(asked, requested);
  if (obstacle) return { decision: 'allow_once', message: t(obstacle) };
  if (requested !== 'allow_prefix') return { decision: requested };
  return allowPrefix(asked, prefix, actor, appendPrefixRule);
}

function whyOnlyOnce(asked: Asked, requested: ApprovalDecision): string | undefined {
  const { availableDecisions, review } = asked.request;
  if (asked.alwaysConfirm) return i18nKey('这是每次都要确认的高危操作，只按「仅这次允许」处理');
  if (asked.userRequired) return i18nKey('这类操作是你设置了要逐次确认的，只按「仅这次允许」处理');
  if (review?.verdict === 'deny') return i18nKey('自动审查不建议放行，只按「仅这次允许」处理');
  const isOffered = availableDecisions ? availableDecisions.includes(requested) : requested !== 'allow_always';
  if (!isOffered || (requested === 'allow_session' && !asked.rememberable)) {
    return i18nKey('这条请求不提供该选项，只按「仅这次允许」处理');
  }
  if (requested === 'allow_prefix' && asked.command === undefined) {
    return i18nKey('只有单条命令才能设为以后都允许，已按「仅这次允许」处理');
  }
  return undefined;
}

async function allowPrefix(
  { command = '', scripts, request: { toolName, conversationId } }: Asked,
  prefix: unknown,
  actor: string,
  appendPrefixRule: AppendPrefixRule,
): Promise<EffectiveDecision> {
  const written = await tryToAppend(() =>
    appendPrefixRule({ prefix, command, toolName, conversationId, actor, scripts }),
  );
  if (!written.ok) {
    const message = t('没能设为以后都允许：{p0}。已按「仅这次允许」处理', { p0: written.message || t('保存失败') });
    return { decision: 'allow_once', message };
  }
  const isText = (word: unknown) => typeof word === 'string';
  const pattern = written.rule?.pattern ?? [];
  const words = pattern.length > 0 && pattern.every(isText) ? pattern : list(prefix).filter(isText);
  return { decision: 'allow_prefix', ...(words.length > 0 && { prefix: words }) };
}

async function tryToAppend(append: () => PrefixRuleResult | Promise<PrefixRuleResult>): Promise<PrefixRuleResult> {
  try {
    return await append();
  } catch (error) {
    return { ok: false, message: userFacingError(error, t('保存失败')) };
  }
}

/** Why the connector's tool still asks each time; nothing once it is allowed for good. */
export async function applyAlwaysAllowTool(
  { request: { connector, review }, alwaysConfirm }: Asked,
  actor: string,
  allowConnectorTool: AllowConnectorTool | undefined,
): Promise<string | undefined> {
  if (!connector) return t('这条请求不是连接器工具，无法设为以后都允许');
  if (alwaysConfirm) return t('这是每次都要确认的高危操作，不能设为以后都允许');
  if (review?.verdict === 'deny') return t('自动审查不建议放行，不能设为以后都允许');
  if (!allowConnectorTool) return t('当前版本不支持按工具记住放行');
  try {
    await allowConnectorTool(connector, actor);
    return undefined;
  } catch (error) {
    return t('没能设为以后都允许：{p0}', { p0: userFacingError(error, t('保存失败')) });
  }
}
