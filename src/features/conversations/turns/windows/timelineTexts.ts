// What the timeline's notices say.

import { t } from '../../../../base/texts/translate.ts';
import type { ApprovalDecision } from '../../../../core/approvals/decisions.ts';
import { connectorToolParts, toolTitle } from '../../../../core/approvals/toolNames.ts';
import type { ReviewResult } from '../../../../core/engines/protocol/review.ts';

/**
 * Also the border between two sentences: up to five files are named in full, from the sixth on the
 * total is told and "等" follows the first five names.
 */
const MAX_LISTED_FILES = 5;
/**
 * Characters of a reason or a command prefix that a notice shows.
 */
const MAX_DETAIL = 200;

/**
 * The locale is fixed, so the units stay K and M in whatever language the sentence is: 123,456
 * becomes 123.5K and 8000 becomes 8K.
 */
const compactTokens = new Intl.NumberFormat('en', { notation: 'compact', maximumFractionDigits: 1 });

export function compactionText({
  beforeTokens,
  afterTokens,
}: {
  readonly beforeTokens?: number;
  readonly afterTokens?: number;
}): string {
  // Zero counts as unknown, and one figure without the other says nothing, so both are left out.
  if (!beforeTokens || !afterTokens) return t('上下文已压缩，较早的内容以摘要形式保留');
  return t('上下文已压缩（{before} → {after} tokens），较早的内容以摘要形式保留', {
    before: compactTokens.format(beforeTokens),
    after: compactTokens.format(afterTokens),
  });
}

export function modelRerouteText({
  from,
  to,
  reason,
}: {
  readonly from: string;
  readonly to: string;
  readonly reason?: string;
}): string {
  // An empty `from` becomes a dash, so that the sentence has no hole.
  const values = { from: from || '—', to, reason };
  return reason
    ? t('主模型 {from} 暂时不可用（{reason}），本轮改用 {to}', values)
    : t('主模型 {from} 暂时不可用，本轮改用 {to}', values);
}

export function reviewResultText({ verdict, findings }: Pick<ReviewResult, 'verdict' | 'findings'>): string {
  const n = findings.length;
  // The verdict decides before the number does: without 'looks_good' even an empty list reads as
  // "0 个问题".
  if (verdict !== 'looks_good') return t('评审发现 {n} 个问题', { n });
  return n > 0 ? t('评审通过，另有 {n} 条建议', { n }) : t('评审通过，没有发现问题');
}

/** In the conversation from which the other one, called `title`, was made. */
export const forkedToText = (title: string, turn: number): string =>
  turn > 0
    ? t('分出了新对话《{title}》，保留了前 {turn} 轮', { title: title || t('对话'), turn, n: turn })
    : t('分出了新对话《{title}》（从头开始）', { title: title || t('对话') });

/** In the new conversation. */
export const forkedFromText = (title: string, turn: number): string =>
  turn > 0
    ? t('分叉自《{title}》，保留了前 {turn} 轮', { title: title || t('对话'), turn, n: turn })
    : t('分叉自《{title}》（从头开始）', { title: title || t('对话') });

export function rollbackText(turns: number, changedFiles: readonly string[]): string {
  const count = changedFiles.length;
  // Cut to five names for both sentences below. For the shorter one this changes nothing, as it is
  // used only up to five files.
  const values = { turns, n: turns, files: changedFiles.slice(0, MAX_LISTED_FILES).join(t('、')) };
  if (count === 0) return t('对话已回退 {turns} 轮。已写入的文件不会撤回。', values);
  return count <= MAX_LISTED_FILES
    ? t('对话已回退 {turns} 轮。被撤回的轮次改过这些文件：{files}，这些改动不会撤回。', values)
    : t('对话已回退 {turns} 轮。被撤回的轮次改过 {count} 个文件（{files} 等），这些改动不会撤回。', {
        ...values,
        count,
      });
}

export function approvalToolLabel(toolName: string): string {
  const name = toolName.trim();
  // 'mcp__github__list__issues' yields "github". A name without a connector part goes on to the
  // titles below.
  const connector = name.startsWith('mcp__') && connectorToolParts(name)?.connector;
  if (connector) return t('连接器「{p0}」的操作', { p0: connector });
  const title = toolTitle(name);
  if (title) return t(title);
  // A name with Chinese characters or white space is shown as it is, like "发布文章". A bare
  // identifier such as "mystery" would tell people nothing and becomes the general word.
  return /[\u4e00-\u9fff\s]/.test(name) ? name : t('操作');
}

export interface ApprovalNotice {
  readonly toolName: string;
  readonly approved: boolean;
  readonly decider: 'user' | 'auto';
  readonly decision?: ApprovalDecision;
  readonly prefix?: readonly string[];
  readonly reason?: string;
  readonly timedOut?: true;
}

/**
 * The order matters: a timeout is told first, whatever `decider` and `approved` say. After that
 * `approved` picks the sentence, and `decision` only refines it for a user's choice.
 */
export function approvalDecisionText(notice: ApprovalNotice): string {
  const tool = approvalToolLabel(notice.toolName);
  if (notice.timedOut) return t('等待确认「{tool}」超时，已按默认处理', { tool });
  if (notice.decider === 'user') return notice.approved ? allowedText(tool, notice) : deniedText(tool, notice);
  return notice.approved ? t('已按规则自动允许「{tool}」', { tool }) : t('已按规则自动拒绝「{tool}」', { tool });
}

function allowedText(tool: string, { decision, prefix: words = [] }: ApprovalNotice): string {
  const prefix = oneLine(words.join(' '));
  if (decision === 'allow_session') return t('你允许了「{tool}」，本对话里同类操作不再询问', { tool });
  if (decision === 'allow_always') return t('你允许了「{tool}」，以后都不再询问', { tool });
  // With no words left in the prefix there is nothing to quote, so the plain sentence at the end
  // is used.
  if (decision === 'allow_prefix' && prefix) {
    return t('你允许了「{tool}」，以后以「{prefix}」开头的命令都直接执行', { tool, prefix });
  }
  return t('你允许了「{tool}」', { tool });
}

function deniedText(tool: string, { decision, reason: given = '' }: ApprovalNotice): string {
  // A reason of white space only, such as ' \n', becomes empty here and so takes the sentences
  // without a colon.
  const reason = oneLine(given);
  const values = { tool, reason };
  if (decision === 'deny_always') {
    return reason
      ? t('你拒绝了「{tool}」，以后都直接拒绝：{reason}', values)
      : t('你拒绝了「{tool}」，以后都直接拒绝', values);
  }
  if (decision === 'deny_abort') {
    return reason ? t('你拒绝了「{tool}」并停止了本轮：{reason}', values) : t('你拒绝了「{tool}」并停止了本轮', values);
  }
  return reason ? t('你拒绝了「{tool}」：{reason}', values) : t('你拒绝了「{tool}」', values);
}

/**
 * White space is folded before the cut, so that line breaks and indentation don't use up the 200
 * characters.
 */
const oneLine = (text: string): string => text.replace(/\s+/g, ' ').trim().slice(0, MAX_DETAIL);
