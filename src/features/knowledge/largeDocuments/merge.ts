// Puts the findings of all segments together, each with its place. What is too long for one message is condensed by a model,
// part by part.

import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import type { ReadingRequest } from '../../conversations/turns/message/largeDocuments.ts';
import { formatCitation } from './citations.ts';
import { nothingRelevant } from './findings.ts';
import type { SegmentResult } from './readSegment.ts';

/**
 * Applies to small budgets: three quarters of 9000 would be 6750, so batches of 8000 are used
 * instead.
 */
const SMALLEST_BATCH = 8000;
const BATCH_SHARE = 0.75;
const MAX_GOAL = 1500;
/** Between two blocks. */
const GAP = '\n\n';
const SYSTEM_PROMPT =
  '[task:document-merge]\n你是文档汇总归并子代理。请把多段提取结果去重并精炼合并，必须完整保留每条结论的页码/章节出处和 [未核实数字] 标记，严禁编造新数字或删掉关键数据。';

export function formatSegmentFindingsBlock({ segment, ...result }: SegmentResult): string {
  const heading = `### [${segment.index + 1}/${segment.total}] ${formatCitation(segment)}`;
  return [heading, ...linesOf({ segment, ...result })].join('\n');
}

function linesOf({ error, findings, relevant, segment, status, summary }: SegmentResult): readonly string[] {
  if (status === 'error') {
    return [`- ${t('本段读取失败（{error}），未能核对该段内容。', { error: error || t('未知原因') })}`];
  }
  // Skipped segments end up here too, and their summary says that they were cancelled.
  if (!relevant || findings.length === 0) return [`- ${summary || nothingRelevant()}`];
  // Each finding has its own citation, so its place stays with it when a model later merges the
  // lines of several segments.
  return findings.map(({ page, point, quote, unverifiedNumbers }) => {
    const quoted = quote ? ` — 「${quote}」` : '';
    const nums = unverifiedNumbers.join(', ');
    const doubt = nums ? ` ${t('[未核实数字：{nums}]', { nums })}` : '';
    return `- (${formatCitation(segment, page)}) ${point}${quoted}${doubt}`;
  });
}

/** Nothing gets lost where the model fails: its part is cut instead. */
export async function reduceFindingsIfNeeded(
  blocks: readonly string[],
  budget: number,
  { llm, signal, userGoal }: Pick<ReadingRequest, 'llm' | 'signal' | 'userGoal'>,
): Promise<string> {
  const whole = blocks.join(GAP);
  if (whole.length <= budget) return whole;
  // Whole blocks are grouped, so a heading stays with its findings.
  const batches = batchesOf(blocks, Math.max(SMALLEST_BATCH, Math.floor(budget * BATCH_SHARE)));
  const condensed: string[] = [];
  for (const [at, batch] of batches.entries()) {
    // After a stop the remaining batches are left out, and what is condensed so far is returned.
    if (signal.aborted) break;
    const prompt = [
      `用户目标：\n${headOf(userGoal, MAX_GOAL)}`,
      `以下为第 ${at + 1}/${batches.length} 批分段提取结果，请精炼合并（保留全部出处与核心数字）：`,
      batch,
    ].join(GAP);
    // A failed call becomes an empty reply, so that the next line treats both alike.
    const reply = await llm({ prompt, systemPrompt: SYSTEM_PROMPT, signal }).catch(() => '');
    // The fallback is the batch's equal share of the budget, so one failed batch doesn't use up
    // the room of the others.
    condensed.push(reply.trim() || headOf(batch, Math.floor(budget / batches.length)));
  }
  const joined = condensed.join(GAP);
  // Condensed parts can still be too long together. The cut stops 200 characters short of the
  // budget to leave room for the gap and the ellipsis.
  return joined.length <= budget ? joined : `${headOf(joined, budget - 200)}${GAP}…`;
}

/**
 * Fills batches in order and never splits a block; one that is longer than the size gets a batch
 * to itself.
 */
function batchesOf(blocks: readonly string[], size: number): readonly string[] {
  const batches: string[][] = [];
  let length = 0;
  for (const block of blocks) {
    const last = batches.at(-1);
    if (last && length + block.length <= size) last.push(block);
    else {
      batches.push([block]);
      length = 0;
    }
    // The gap behind each block is counted, so the length matches what join will produce when
    // another block follows.
    length += block.length + GAP.length;
  }
  return batches.map((batch) => batch.join(GAP));
}
