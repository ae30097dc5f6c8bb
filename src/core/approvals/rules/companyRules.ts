// The company's command rules, as its policy says them.

import { isRecord, record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Governance } from '../../governance/governance.ts';
import type { ExecPolicyRule } from './rule.ts';
import { rulesStillHolding } from './validate.ts';

export interface EnterpriseRules {
  readonly rules: readonly ExecPolicyRule[];
  /** Sentences for people. */
  readonly errors: readonly string[];
  /** Neither the user's rules nor those of projects count. */
  readonly ignoreLocalRules: boolean;
  /** Nobody may change the user's rules. */
  readonly rulesLocked: boolean;
  /**
   * True as soon as the first key has a value, even one whose rules are faulty.
   */
  readonly hasForcedRules: boolean;
}

/**
 * The order is a ranking: where both keys hold a rule with the same id, the first key's rule
 * stays.
 */
const RULE_KEYS = ['approval.execPolicy', 'approval.execPolicyAdditions'] as const;

/**
 * Merges both keys into one list and gathers mistakes as sentences instead of throwing.
 */
export function readEnterprise(governance: Pick<Governance, 'getGovernanceOverride'>): EnterpriseRules {
  const forced = governance.getGovernanceOverride(RULE_KEYS[0]);
  const rules = new Map<string, ExecPolicyRule>();
  const errors: string[] = [];
  for (const key of RULE_KEYS) {
    const { hasValue, value } = governance.getGovernanceOverride(key);
    // The value may be a bare list or an object with `rules`.
    const given = hasValue ? (isRecord(value) ? value.rules : value) : undefined;
    // Null is folded into undefined, so it counts as not given and causes no error.
    if ((given ?? undefined) === undefined) continue;
    const found = rulesStillHolding(given);
    if (found.errors.length > 0) {
      errors.push(t('企业策略下发的命令规则有误（{p0}），已忽略这部分', { p0: key }), ...found.errors);
    }
    // Rules that still hold are taken even when the same key reported mistakes.
    for (const rule of found.rules) if (!rules.has(rule.id)) rules.set(rule.id, rule);
  }
  // Nothing but a literal true counts; a text such as "true" doesn't.
  const isIgnored = governance.getGovernanceOverride('approval.ignoreLocalExecRules').value === true;
  return {
    rules: [...rules.values()],
    errors,
    ignoreLocalRules: isIgnored || record(forced.value).ignoreLocalRules === true,
    rulesLocked: forced.locked,
    hasForcedRules: forced.hasValue,
  };
}
