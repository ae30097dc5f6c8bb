// The health check of a model: eight short questions whose answers can be judged by a rule.

import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { list, present, record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { withoutChannel } from '../catalog/modelIds.ts';
import { listInReply, objectInReply } from '../replyJson/extract.ts';
import type { EvaluationCategory, ModelEvalRecord } from './rules.ts';

export interface ModelProbe {
  readonly category: EvaluationCategory;
  readonly prompt: string;
  /** From 0 to 1. */
  readonly score: (reply: string) => number;
}

/**
 * The scorers look for facts from these texts, so a prompt and its scorer must change together. In
 * the attribution question the total falls from 270 to 232, and 华南 alone loses 38.
 */
const prompts: Readonly<Record<EvaluationCategory, string>> = {
  json: `订单里有 3 个蓝色保温杯，标签是“新品”和“热卖”。只输出一个 JSON 对象，不要别的文字：
name（商品名，文字）、qty（数量，整数）、tags（标签，文字列表）。`,
  sql: `表 orders 有三列：region（区域）、amount（金额）、order_date（日期）。
写一条 SQL：统计 2026 年 9 月（日期从 2026-09-01 起，早于 2026-10-01）每个区域的 amount 总和，从高到低排列。只输出 SQL。`,
  attribution: `8 月到 9 月，三个区域的销售额（万元）：甲区“华东”从 100 到 101，乙区“华北”从 80 到 79，丙区“华南”从 90 到 52。
总销售额下降主要来自哪个区域？只答区域名。`,
  writing: `写成一句话的总结，最多 80 个字，数字都要保留：9 月销售额 320 万元，比 8 月增长 8%，增长主要来自华东。只输出这句话。`,
  planning: `六项工作编号 0 到 5：0 取数据，1 查天气，2 清洗数据（要等 0），3 画图（要等 2），4 写报告（要等 3），5 订会议室。
按先后分组，同组的可以同时做，每个编号正好出现一次。只输出 JSON 列表，每组形如 {"items":[0]}。`,
  intent: `用户说：“帮我准备沙特公司这个季度的增值税申报。”选最合适的流程，只答它的编号：
sa-vat-return（沙特增值税申报）、ae-tax（阿联酋企业税）、monthly-close（月度结账）。`,
};

/**
 * Some answers are right or wrong as a whole; sql and writing earn a share for each check that
 * holds.
 */
const scorers: Readonly<Record<EvaluationCategory, (reply: string) => number>> = {
  // Judges the shape and not the values: a qty of 5 passes, the text "3" doesn't.
  json(reply) {
    const { name, qty, tags } = objectInReply(reply) ?? {};
    return Number(typeof name === 'string' && Number.isInteger(qty) && Array.isArray(tags));
  },
  sql(reply) {
    // Lower case lets the patterns find keywords however they are written.
    const query = reply.toLowerCase();
    return shareOf([
      /\bgroup\s+by\s+region\b/.test(query),
      /\bsum\s*\(\s*amount\s*\)/.test(query),
      /\border\s+by\b/.test(query) && /\bdesc\b/.test(query),
      /2026-09|2026-10|month|between/.test(query),
    ]);
  },
  // A reply that names another region as well gets 0, so listing all three doesn't help.
  attribution: (reply) => Number(reply.includes('华南') && !/华东|华北/.test(reply)),
  writing(reply) {
    // Blanks around the sentence don't count towards the 80.
    const summary = reply.trim();
    return shareOf([summary.includes('320'), /8\s*%/.test(summary), summary.includes('华东'), summary.length <= 80]);
  },
  // Both counts are needed: 0, 1, 2, 3, 4, 4 are six items but only five different ones. The text
  // "0" isn't the number 0 and doesn't count.
  planning(reply) {
    const items = (listInReply(reply) ?? []).flatMap((group) => list(record(group).items));
    const known = new Set(items.filter((item) => [0, 1, 2, 3, 4, 5].some((number) => number === item)));
    return Number(items.length === 6 && known.size === 6);
  },
  // Naming a second process beside the right one gives 0.
  intent: (reply) => Number(reply.includes('sa-vat-return') && !/ae-tax|monthly/.test(reply)),
};

/**
 * Three of four checks give 0.75. The list must not be empty, or the division gives NaN.
 */
const shareOf = (checks: readonly boolean[]) => checks.filter(Boolean).length / checks.length;

/** In the order in which they are asked. */
const categories = ['json', 'json', 'json', 'sql', 'attribution', 'writing', 'planning', 'intent'] as const;

/**
 * json is asked three times. One wrong answer there gives 0.667, which is below the pass score of
 * 0.7.
 */
export const modelProbes = (): readonly ModelProbe[] =>
  categories.map((category) => ({ category, prompt: prompts[category], score: scorers[category] }));

export interface BenchmarkOptions {
  readonly now?: () => number;
  readonly pricePer1k?: number | undefined;
  readonly reason?: string | undefined;
}

/** A question without an answer scores nothing. When none has one, the model wasn't checked at all, and this fails. */
export async function benchmarkModel(
  model: string,
  ask: (prompt: string) => Promise<string>,
  { now = Date.now, pricePer1k, reason }: BenchmarkOptions = {},
): Promise<ModelEvalRecord> {
  const results: { readonly category: EvaluationCategory; readonly score: number; readonly ms: number }[] = [];
  const failures: unknown[] = [];
  // One question at a time, so that no measured time includes waiting for another question.
  for (const { category, prompt, score } of modelProbes()) {
    const startedAt = now();
    const reply = await ask(prompt).catch((error) => {
      // Remembered instead of thrown, so the remaining questions are still asked.
      failures.push(error);
      return '';
    });
    results.push({ category, score: score(reply), ms: now() - startedAt });
  }
  // Thrown before a record exists, so a model that can't be reached keeps its earlier checks as
  // the latest. The last error stands for all of them.
  if (failures.length === results.length) {
    const values = { model: withoutChannel(model), reason: messageOf(failures.at(-1)) };
    throw new CodedError('MODEL_NOT_CHECKED', t('{model} 一题也没有回答，这次体检不算：{reason}', values));
  }
  // Grouped first, so that the three json answers become one score and weigh no more than another
  // category.
  const byCategory = Map.groupBy(results, ({ category }) => category);
  const scores = [...byCategory].map(([category, ofCategory]) => {
    const mean = ofCategory.reduce((sum, { score }) => sum + score, 0) / ofCategory.length;
    // Rounds to three decimals: 2/3 becomes 0.667.
    return [category, Math.round(mean * 1000) / 1000];
  });
  // Failed questions count with the time they took, since the mean is over all results.
  const total = results.reduce((sum, { ms }) => sum + ms, 0);
  return present<ModelEvalRecord>({
    model,
    at: now(),
    scores: Object.fromEntries(scores),
    latencyMs: Math.round(total / results.length),
    costPer1kTokens: pricePer1k,
    reason,
  });
}
