// What a process must say before others review it.

import { t } from '../../../base/texts/translate.ts';
import { MODEL_TIERS } from '../../../core/models/tiers/rules.ts';
import { type ProcessDefinition, type ProcessStep, stepTitle } from '../definition/definition.ts';
import type { ProcessIssue } from '../regions/applicability.ts';

export const MIN_GOLD_CASES = 3;

export interface AuthoringIssue extends ProcessIssue {
  readonly stepId?: string;
}

/** A case whose results are known. */
export interface GoldCase {
  readonly expectedNumbers?: readonly unknown[];
  /** Points that a model judges. */
  readonly rubric?: readonly unknown[];
}

/**
 * Gathers all issues instead of stopping at the first: faults of the definition, then those of its
 * steps in their order, then too few gold cases. An empty list means that nothing was found.
 * Without goldCases the last issue is there in any case, since 0 is below the minimum.
 */
export function checkAuthoringSpec(
  definition: ProcessDefinition,
  goldCases: readonly GoldCase[] = [],
): AuthoringIssue[] {
  const { provenance, scope, jurisdiction = [], regulationRefs = [], minSeats = 0, steps } = definition;
  // A case counts once it has at least one expected number or rubric point, so {} doesn't. Cases
  // aren't compared with each other: the same one given twice counts twice.
  const usable = goldCases.filter(
    ({ expectedNumbers = [], rubric = [] }) => expectedNumbers.length + rubric.length > 0,
  );
  const isRegional = scope === 'regional';
  const values = { p0: MIN_GOLD_CASES, p1: usable.length };
  // Messages are functions so that only those of found faults get translated. A scope that is
  // neither of the two gives the scope issue alone, as both region checks need isRegional.
  const faults: readonly (readonly [isFault: boolean, code: string, message: () => string])[] = [
    [!provenance?.source?.trim(), 'provenance', () => t('缺少出处')],
    [scope !== 'general' && !isRegional, 'scope', () => t('要选适用范围：通用，或只适用于某些地区')],
    [isRegional && jurisdiction.length === 0, 'jurisdiction', () => t('地区流程要写适用地区')],
    [isRegional && regulationRefs.length === 0, 'regulation', () => t('地区流程要写法规出处')],
    [!Number.isInteger(minSeats) || minSeats < 1, 'min_seats', () => t('要写最少岗位数')],
  ];
  return [
    ...faults.flatMap(([isFault, code, message]) => (isFault ? [{ code, message: message() }] : [])),
    ...steps.flatMap(stepIssues),
    ...(usable.length < MIN_GOLD_CASES
      ? [{ code: 'gold_cases', message: t('至少要 {p0} 个金标准用例（现在 {p1} 个）', values) }]
      : []),
  ];
}

function stepIssues(step: ProcessStep): AuthoringIssue[] {
  const { id: stepId, kind, involvesData, outputKey, outputSchema, modelTier } = step;
  const p0 = stepTitle(step);
  const issues: AuthoringIssue[] = [];
  // One of the two is enough, and an empty outputKey counts as none.
  if (involvesData && !outputKey && !outputSchema) {
    const message = t('步骤 {p0} 涉及数据，要声明产出（outputKey 或 outputSchema）', { p0 });
    issues.push({ code: 'contract', message, stepId });
  }
  // A tier left out equals none of the known ones, so it is reported just like an unknown one.
  if (kind === 'llm_call' && !MODEL_TIERS.some((tier) => tier === modelTier)) {
    const message = t('步骤 {p0} 要写最低模型档位（reasoning / writing / structured / economy）', { p0 });
    issues.push({ code: 'model_tier', message, stepId });
  }
  return issues;
}
