// A step may ask for a tier in place of a model. These rules say, from the models' health checks, which models are good
// enough for a tier, which of them serve it, and what to tell people when one no longer is.

import { present } from '../../../base/loose.ts';
import { i18nKey, t } from '../../../base/texts/translate.ts';
import { withoutChannel } from '../catalog/modelIds.ts';

export const MODEL_TIERS = ['reasoning', 'writing', 'structured', 'economy'] as const;
export type ModelTier = (typeof MODEL_TIERS)[number];
export type EvaluationCategory = 'sql' | 'attribution' | 'writing' | 'planning' | 'intent' | 'json';

export const TIER_CATEGORIES: Readonly<Record<ModelTier, readonly EvaluationCategory[]>> = {
  reasoning: ['sql', 'attribution', 'planning', 'intent'],
  writing: ['writing'],
  structured: ['json'],
  economy: ['json', 'writing', 'intent'],
};
export const TIER_PASS_SCORE = 0.7;

const TIER_LABELS: Readonly<Record<ModelTier, string>> = {
  reasoning: i18nKey('推理'),
  writing: i18nKey('写作'),
  structured: i18nKey('结构化输出'),
  economy: i18nKey('经济'),
};

/** One health check. */
export interface ModelEvalRecord {
  readonly model: string;
  /** Milliseconds since 1970. */
  readonly at: number;
  /** From 0 to 1. */
  readonly scores: Readonly<Partial<Record<EvaluationCategory, number>>>;
  readonly latencyMs?: number;
  readonly costPer1kTokens?: number;
  readonly reason?: string;
}

export interface TierAssignment {
  readonly primary?: string;
  /** Tried once when the primary fails. */
  readonly fallback?: string;
  /** The last primary that was good enough. */
  readonly lastGood?: string;
  /** A person chose: nothing changes it by itself. */
  readonly pinned?: boolean;
  /** Milliseconds since 1970. */
  readonly changedAt?: number;
}
export type TierMapping = Readonly<Partial<Record<ModelTier, TierAssignment>>>;

export interface RegressionDecision {
  readonly action: 'keep' | 'revert';
  readonly to?: string;
  readonly reason?: string;
}

export const modelTierLabel = (tier: ModelTier): string => t(TIER_LABELS[tier]);

const latestEval = (evals: readonly ModelEvalRecord[], model: string): ModelEvalRecord | undefined =>
  evals
    .filter((record) => record.model === model)
    .reduce<ModelEvalRecord | undefined>((latest, one) => (latest && latest.at >= one.at ? latest : one), undefined);

/** The mean of what was measured for the tier; nothing when nothing was. */
function tierScore(record: ModelEvalRecord | undefined, tier: ModelTier): number | undefined {
  const scores = TIER_CATEGORIES[tier].flatMap((category) => record?.scores[category] ?? []);
  if (scores.length === 0) return undefined;
  // Of three times 0.7 the mean is a hair below 0.7, as computers count.
  return Number((scores.reduce((sum, score) => sum + score, 0) / scores.length).toFixed(6));
}

const latestScore = (evals: readonly ModelEvalRecord[], model: string, tier: ModelTier): number | undefined =>
  tierScore(latestEval(evals, model), tier);

export const modelMeetsTier = (evals: readonly ModelEvalRecord[], model: string, tier: ModelTier): boolean =>
  (latestScore(evals, model, tier) ?? 0) >= TIER_PASS_SCORE;

/** The cheapest first, and the faster one of two that cost the same. */
export function rankPassingModels(
  evals: readonly ModelEvalRecord[],
  tier: ModelTier,
  candidates?: readonly string[],
  pass = TIER_PASS_SCORE,
): string[] {
  const models = [...new Set(evals.map(({ model }) => model))].filter((model) => candidates?.includes(model) ?? true);
  return models
    .flatMap((model) => latestEval(evals, model) ?? [])
    .filter((record) => (tierScore(record, tier) ?? 0) >= pass)
    .sort((a, b) => ascending(a.costPer1kTokens, b.costPer1kTokens) || ascending(a.latencyMs, b.latencyMs))
    .map(({ model }) => model);
}

/** What wasn't measured comes last. */
const ascending = (a = Number.MAX_VALUE, b = Number.MAX_VALUE): number => a - b;

export function autoAssignTiers(
  evals: readonly ModelEvalRecord[],
  current: TierMapping,
  candidates?: readonly string[],
  now: () => number = Date.now,
): TierMapping {
  const assigned: Partial<Record<ModelTier, TierAssignment>> = { ...current };
  for (const tier of MODEL_TIERS) {
    const before = current[tier];
    const [primary, fallback] = rankPassingModels(evals, tier, candidates);
    if (before?.pinned || !primary) continue;
    const changedAt = before?.primary === primary ? before.changedAt : now();
    assigned[tier] = present({ ...before, primary, fallback, lastGood: primary, changedAt });
  }
  return assigned;
}

/** Whether a tier goes back to its last good model, because the one that serves it got worse. */
export function regressionDecision(
  tier: ModelTier,
  assignment: TierAssignment | undefined,
  evals: readonly ModelEvalRecord[],
): RegressionDecision {
  const { primary, lastGood } = assignment ?? {};
  const score = primary && latestScore(evals, primary, tier);
  if (!primary || typeof score !== 'number' || score >= TIER_PASS_SCORE) return { action: 'keep' };
  const values = { p0: withoutChannel(primary), p1: modelTierLabel(tier), p2: score.toFixed(2) };
  if (!lastGood || lastGood === primary || !modelMeetsTier(evals, lastGood, tier)) {
    return { action: 'keep', reason: t('{p0} 的 {p1}评测分降到 {p2}，但没有可退回的达标模型', values) };
  }
  const reason = t('{p0} 的 {p1}评测分降到 {p2}，退回上一个达标的 {p3}', { ...values, p3: withoutChannel(lastGood) });
  return { action: 'revert', to: lastGood, reason };
}

/** Nothing when the model is good enough. */
export function tierHealthWarning(
  tier: ModelTier,
  model: string | undefined,
  evals: readonly ModelEvalRecord[],
  mapping: TierMapping,
): string | undefined {
  if (!model) return undefined;
  const values = { p0: withoutChannel(model), p1: modelTierLabel(tier) };
  const latest = latestEval(evals, model);
  if (!latest) return t('当前模型 {p0} 还没做过{p1}体检，可能达不到这个流程的质量要求', values);
  const score = tierScore(latest, tier);
  if (score !== undefined && score >= TIER_PASS_SCORE) return undefined;
  const p2 = score?.toFixed(2) ?? '—';
  const p3 = betterModel(tier, model, evals, mapping);
  return t('当前模型 {p0} 的{p1}体检分 {p2}，可能达不到这个流程的质量要求{p3}', { ...values, p2, p3 });
}

function betterModel(tier: ModelTier, model: string, evals: readonly ModelEvalRecord[], mapping: TierMapping): string {
  const [best] = rankPassingModels(evals, tier);
  const fallback = mapping[tier]?.fallback;
  if (best) return t('，建议换成 {p0}', { p0: withoutChannel(best) });
  return fallback && fallback !== model ? t('，可以改用备用模型 {p0}', { p0: withoutChannel(fallback) }) : '';
}
