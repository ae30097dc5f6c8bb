// Rules of regions: a tax rate, a deadline. Steps cite them as `[[rule:id]]`, so that a new rate is written down once. A rule
// has versions, each with the days on which it is in force.

import type { ProcessDefinition } from '../definition/definition.ts';
import { ruleValueText } from './display.ts';

export interface RegionRule {
  readonly id: string;
  /** Another value is another version. */
  readonly version: string;
  /** A country, as two capital letters. */
  readonly jurisdiction: string;
  /** First and last day, as "2026-01-31". */
  readonly effectiveFrom: string;
  readonly effectiveTo?: string;
  readonly label: string;
  readonly value: string | number | readonly string[];
  readonly unit?: string;
  readonly source: RuleSource;
  /** By locale. */
  readonly translations?: Readonly<Record<string, { readonly label?: string; readonly value?: string }>>;
}

export interface RuleSource {
  readonly issuer: string;
  readonly title: string;
  readonly clause?: string;
  /** Two letters: that of `originalText`, the title as the issuer wrote it. */
  readonly language?: string;
  readonly originalText?: string;
  /** The title by locale. */
  readonly translations?: Readonly<Record<string, string>>;
}

export interface RuleContext {
  /** Such as "2026-01-31"; the current day in UTC when absent. */
  readonly today?: string;
  /** Countries; all of them when absent. */
  readonly jurisdiction?: readonly string[];
}

const RULE_REF = /\[\[rule:([A-Za-z][\w.-]{0,63})\]\]/g;
const EXPIRES_SOON_DAYS = 30;
const DAY_MS = 86_400_000;

export const todayInUtc = (): string => new Date().toISOString().slice(0, 10);

/** Ids of the rules that a text cites. */
export const ruleRefsIn = (text: string): string[] => [...text.matchAll(RULE_REF)].map(([, id = '']) => id);

/** The rule's version in force; of several the highest. */
export function resolveRule(
  rules: readonly RegionRule[],
  id: string,
  { today = todayInUtc(), jurisdiction }: RuleContext = {},
): RegionRule | undefined {
  return rules
    .filter((rule) => rule.id === id && isInForce(rule, today))
    .filter((rule) => !jurisdiction || jurisdiction.includes(rule.jurisdiction))
    .toSorted((one, other) => compareVersions(other.version, one.version))[0];
}

export const isInForce = (
  { effectiveFrom, effectiveTo }: Partial<Pick<RegionRule, 'effectiveFrom' | 'effectiveTo'>>,
  today: string,
): boolean => !(effectiveFrom && effectiveFrom > today) && !(effectiveTo && effectiveTo < today);

/** "10" comes after "9". */
const compareVersions = new Intl.Collator('en', { numeric: true }).compare;

export interface FilledText {
  readonly text: string;
  /** The version of each rule that was filled in, by its id. */
  readonly used: Readonly<Record<string, string>>;
  /** Ids without a rule in force: their references stay as they are written. */
  readonly missing: readonly string[];
}

/** Of several countries each gets its own value: a company may work in more than one. */
export function fillRuleRefs(
  text: string,
  rules: readonly RegionRule[],
  context: RuleContext & { readonly locale?: string } = {},
): FilledText {
  const used = new Map<string, string>();
  const missing = new Set<string>();
  const filled = text.replace(RULE_REF, (written, id: string) => {
    const rule = resolveRule(rules, id, context);
    if (!rule) {
      missing.add(id);
      return written;
    }
    used.set(id, rule.version);
    const { jurisdiction: countries = [], locale } = context;
    if (countries.length < 2) return ruleValueText(rule, locale);
    const ofEach = countries.flatMap(
      (country) => resolveRule(rules, id, { ...context, jurisdiction: [country] }) ?? [],
    );
    return ofEach.map((one) => `${one.jurisdiction}: ${ruleValueText(one, locale)}`).join('；');
  });
  return { text: filled, used: Object.fromEntries(used), missing: [...missing] };
}

/** The rules that a process cites and that are no longer in force where it applies. */
export const expiredRuleRefs = (
  { ruleRefs = [], jurisdiction }: Pick<ProcessDefinition, 'ruleRefs' | 'jurisdiction'>,
  rules: readonly RegionRule[],
  today = todayInUtc(),
): string[] => {
  const context = { today, ...(jurisdiction?.length && { jurisdiction }) };
  return ruleRefs.filter((id) => !resolveRule(rules, id, context));
};

export interface ExpiringRule {
  readonly rule: RegionRule;
  readonly expired: boolean;
  /** Negative once it has expired. */
  readonly daysLeft: number;
}

/** Those that end soon or have ended, without a version that follows. The most urgent come first. */
export function expiringRules(
  rules: readonly RegionRule[],
  { today = todayInUtc(), days = EXPIRES_SOON_DAYS }: { readonly today?: string; readonly days?: number } = {},
): ExpiringRule[] {
  return rules
    .flatMap((rule) => {
      const { id, effectiveTo: end, jurisdiction } = rule;
      if (!end) return [];
      const isFollowed = rules.some(
        (other) => other.id === id && other.jurisdiction === jurisdiction && other.effectiveFrom > end,
      );
      const daysLeft = Math.round((Date.parse(end) - Date.parse(today)) / DAY_MS);
      return isFollowed || !(daysLeft <= days) ? [] : [{ rule, expired: daysLeft < 0, daysLeft }];
    })
    .toSorted((one, other) => one.daysLeft - other.daysLeft);
}
