// Where and when a process applies, and whether it says so properly.

import { list, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { isDay } from '../definition/adapt.ts';
import { allSteps, type ProcessDefinition } from '../definition/definition.ts';
import { isInForce, ruleRefsIn, todayInUtc } from './rules.ts';

/**
 * One thing that a definition says wrongly; the code names the kind of fault, the message is for
 * people.
 */
export interface ProcessIssue {
  readonly code: string;
  readonly message: string;
}

/**
 * Checks the form only: "SA" passes, "sa" and "SAU" don't, and whether such a country exists isn't
 * asked.
 */
const isCountry = (code: unknown): boolean => /^[A-Z]{2}$/.test(text(code));
const says = (value: unknown): boolean => text(value).trim() !== '';

/**
 * Collects all issues instead of stopping at the first; an empty list means that nothing was
 * found. Fields left out are no issue here, except that a rule used in a step must be declared.
 */
export function validateRegionFields(definition: ProcessDefinition): ProcessIssue[] {
  const { jurisdiction, effectiveFrom, effectiveTo, regulationRefs, review, ruleRefs } = definition;
  const issues: ProcessIssue[] = [];
  const add = (code: string, message: string) => issues.push({ code, message });
  // Leaving the field out is fine, but an empty list is an issue, although processApplies treats
  // both as no limit.
  if (jurisdiction !== undefined && !(list(jurisdiction).length > 0 && list(jurisdiction).every(isCountry))) {
    add('jurisdiction', t('适用地区要写两位国家码（如 SA、AE、CN）'));
  }
  // The name of the field serves as the code of its issue.
  for (const [code, day] of Object.entries({ effectiveFrom, effectiveTo })) {
    if (day !== undefined && !isDay(text(day))) add(code, t('生效日期要写成 YYYY-MM-DD：{p0}', { p0: String(day) }));
  }
  // Days written as YYYY-MM-DD sort as texts in the order of time. The same day for both is
  // allowed: the process then applies for one day.
  if (effectiveFrom && effectiveTo && effectiveTo < effectiveFrom) {
    add('effective', t('失效日期不能早于生效日期'));
  }
  for (const { issuer, title, language } of list(regulationRefs).map(record)) {
    // One issue for each reference, however many of its three parts are missing or blank.
    if (![issuer, title, language].every(says)) add('regulation_ref', t('法规出处要写发布机构、文件名和原文语言'));
  }
  if (review !== undefined && !isReviewed(review)) add('review', t('审核记录要写审核人、身份和审核日期'));
  for (const { id, goal } of allSteps(definition)) {
    for (const ref of ruleRefsIn(text(goal))) {
      if (list(ruleRefs).includes(ref)) continue;
      add('rule_ref', t('步骤 {p0} 引用了没在 ruleRefs 里声明的规则：{p1}', { p0: id, p1: ref }));
    }
  }
  return issues;
}

/**
 * Blank names don't count, and the day must be a proper one. Validation and isRegionAuthoritative
 * share this, so a review that raises an issue never makes a process authoritative.
 */
function isReviewed(review: unknown): boolean {
  const { reviewer, role, reviewedAt } = record(review);
  return says(reviewer) && says(role) && isDay(text(reviewedAt));
}

/** A process of certain countries applies only where the company does business in one of them. */
export function processApplies(
  definition: Pick<ProcessDefinition, 'jurisdiction' | 'effectiveFrom' | 'effectiveTo'>,
  { today = todayInUtc(), regions = [] }: { readonly today?: string; readonly regions?: readonly string[] } = {},
): boolean {
  // The days come first: outside them a process applies nowhere, even one without countries.
  if (!isInForce(definition, today)) return false;
  const { jurisdiction = [] } = definition;
  // A company whose regions aren't given has none, so a process with countries doesn't apply to
  // it.
  return jurisdiction.length === 0 || jurisdiction.some((region) => regions.includes(region));
}

/** A local expert looked at the process. */
export const isRegionAuthoritative = ({ review }: Pick<ProcessDefinition, 'review'>): boolean => isReviewed(review);
