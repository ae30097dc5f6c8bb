// Scores the runs of a process against cases whose results are known: numbers that must come out, and points that a model
// judges. A new version must not score lower than the one before.

import { finiteNumber, jsonIn, record } from '../../../base/loose.ts';
import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import { listInReply } from '../../../core/models/replyJson/extract.ts';
import { toNumber } from '../../workflow/contract/values.ts';
import { externalDataRule, wrapExternalData } from '../../workflow/outsideData.ts';

const NUMBER_WEIGHT = 0.7;
const RUBRIC_WEIGHT = 0.3;
const DEFAULT_SLACK = 0.02;
const MAX_REASON_CHARS = 300;
/** The trace that binary fractions leave in sums and differences. */
const ROUNDING = 1e-9;

export interface ExpectedNumber {
  /** Such as `node_sum_data.rows[0].amount`. */
  readonly path: string;
  readonly value: number;
  readonly tolerance?: number;
}

export interface NumberCheck extends ExpectedNumber {
  readonly ok: boolean;
  readonly actual?: number;
}

export interface RubricScore {
  readonly item: string;
  /** From 0 to 1. */
  readonly score: number;
  readonly reason?: string;
}

/** A part is null when the case has nothing of its kind. */
export interface CaseScore {
  readonly numberScore: number | null;
  readonly rubricScore: number | null;
  readonly score: number;
}

/** The value at the path among a run's variables. A text on the way is read as JSON. */
export function getPath(variables: unknown, path: string): unknown {
  const names = path
    .replace(/\[(\d+)\]/g, '.$1')
    .split('.')
    .filter((name) => name !== '');
  return names.reduce<unknown>((holder, name) => {
    const value = typeof holder === 'string' ? jsonIn(holder) : holder;
    const isHolder = typeof value === 'object' && value !== null;
    return isHolder && Object.hasOwn(value, name) ? (value as Record<string, unknown>)[name] : undefined;
  }, variables);
}

export const compareNumbers = (variables: unknown, expected: readonly ExpectedNumber[]): NumberCheck[] =>
  expected.map((one) => {
    const actual = toNumber(getPath(variables, one.path));
    if (actual === undefined) return { ...one, ok: false };
    return { ...one, ok: Math.abs(actual - one.value) <= (one.tolerance ?? 0) + ROUNDING, actual };
  });

export const buildRubricPrompt = (output: string, rubric: readonly string[]): string =>
  [
    t('请按下面的评分项逐条评审这份产出。'),
    t('只回答一个 JSON 数组，顺序与评分项一致，每项写成 {p0}，score 取 0 到 1。', {
      p0: '{"score": 0.8, "reason": "…"}',
    }),
    '',
    ...rubric.map((item, index) => `${index + 1}. ${item}`),
    '',
    externalDataRule(),
    wrapExternalData(output, 'output'),
  ].join('\n');

/** One score for each item; an item that the judge didn't score counts 0. */
export function parseRubricJudgement(reply: string, rubric: readonly string[]): RubricScore[] {
  const judged = listInReply(reply) ?? [];
  return rubric.map((item, index) => {
    const { score: given, reason } = record(judged[index]);
    const score = finiteNumber(given);
    if (score === undefined) return { item, score: 0, reason: t('评审结果解析不了') };
    const clamped = Math.min(1, Math.max(0, score));
    return { item, score: clamped, ...(reason ? { reason: headOf(String(reason), MAX_REASON_CHARS) } : {}) };
  });
}

export function scoreCase(
  numbers: readonly Pick<NumberCheck, 'ok'>[],
  rubric: readonly Pick<RubricScore, 'score'>[],
): CaseScore {
  const numberScore = mean(numbers.map(({ ok }) => (ok ? 1 : 0)));
  const rubricScore = mean(rubric.map(({ score }) => score));
  const score =
    numberScore !== null && rubricScore !== null
      ? NUMBER_WEIGHT * numberScore + RUBRIC_WEIGHT * rubricScore
      : (numberScore ?? rubricScore ?? 0);
  return { numberScore, rubricScore, score: rounded(score) };
}

/** The score of a version. */
export const aggregateQuality = (cases: readonly Pick<CaseScore, 'score'>[]): number =>
  rounded(mean(cases.map(({ score }) => score)) ?? 0);

/** Whether a new version may take the place of the one before. */
export function qualityGate(
  candidate: number | undefined,
  base: number | undefined,
  slack = DEFAULT_SLACK,
): { readonly ok: boolean; readonly reason?: string } {
  if (base === undefined) return { ok: true };
  const p0 = base.toFixed(3);
  if (candidate === undefined) {
    return { ok: false, reason: t('上一版有质量评估分数（{p0}），这一版还没跑质量评估', { p0 }) };
  }
  if (candidate + slack + ROUNDING >= base) return { ok: true };
  return { ok: false, reason: t('质量评估分数 {p0}，比上一版 {p1} 低', { p0: candidate.toFixed(3), p1: p0 }) };
}

const mean = (values: readonly number[]): number | null =>
  values.length > 0 ? values.reduce((sum, value) => sum + value, 0) / values.length : null;

const rounded = (score: number): number => Math.round((score + ROUNDING) * 1000) / 1000;
