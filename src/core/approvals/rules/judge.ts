// What a list of rules says about a command, or about all commands of a tool call. The strictest rule wins; a command is
// only allowed when rules allow every part of it.

import { analyzeCommand, type CommandAnalysis, type CommandSegment } from '../command/analyze.ts';
import { normalizeProgram } from '../command/normalize.ts';
import { allowSegmentMatches, commandAllowEligible, programsOf, segmentMatches } from './match.ts';
import { alternatives, type ExecPolicyRule, type ExecPolicyVerdict, STRICTNESS } from './rule.ts';

const strictness = (verdict: ExecPolicyVerdict) => (verdict.decision ? STRICTNESS[verdict.decision] : 0);

/** The places of a list's rules by the program that they name: all others needn't be looked at. */
const indexes = new WeakMap<readonly ExecPolicyRule[], ReadonlyMap<string, readonly number[]>>();

/**
 * The index is kept per array object, not per content. A list must not change once it has been
 * judged by, or its places go stale; a new array with the same rules is indexed afresh.
 */
function indexOf(rules: readonly ExecPolicyRule[]): ReadonlyMap<string, readonly number[]> {
  const known = indexes.get(rules);
  if (known) return known;
  const index = new Map<string, number[]>();
  for (const [at, { pattern }] of rules.entries()) {
    for (const program of new Set(alternatives(pattern[0] ?? '').map(normalizeProgram))) {
      const places = index.get(program);
      if (places) places.push(at);
      else index.set(program, [at]);
    }
  }
  indexes.set(rules, index);
  return index;
}

/** In the order of the list. */
function rulesAbout(segment: CommandSegment, rules: readonly ExecPolicyRule[]): readonly ExecPolicyRule[] {
  const index = indexOf(rules);
  // A segment can be read as several programs, and one rule may name more than one of them, so the
  // set keeps each place once. Sorting then restores list order, which decides between equally
  // strict rules.
  const places = new Set([...programsOf(segment)].flatMap((program) => index.get(program) ?? []));
  return [...places].sort((a, b) => a - b).flatMap((at) => rules[at] ?? []);
}

/** `scripts`: the digest of what the command runs, by which rules that allow only that know it. */
export function evaluateExecPolicy(
  command: string,
  rules: readonly ExecPolicyRule[],
  analysis: CommandAnalysis = analyzeCommand(command),
  scripts?: string,
): ExecPolicyVerdict {
  if (rules.length === 0) return {};
  const mayAllow = commandAllowEligible(command, analysis);
  const promptRules = new Set<ExecPolicyRule>();
  let strictest: ExecPolicyVerdict = {};
  let allowed: ExecPolicyVerdict | undefined;
  let isAllowed = mayAllow;
  for (const segment of analysis.segments) {
    let best: ExecPolicyVerdict = {};
    for (const rule of rulesAbout(segment, rules)) {
      const { decision } = rule;
      // An allow rule needs the whole command to be eligible, the scripts to be known to it and an
      // exact match. Rules that ask or forbid apply on the looser match alone.
      const applies =
        decision === 'allow'
          ? mayAllow && isAsThen(rule, scripts) && allowSegmentMatches(rule, segment)
          : segmentMatches(rule, segment);
      if (!applies) continue;
      if (decision === 'prompt') promptRules.add(rule);
      // Only a stricter decision replaces the best one, so among equals the earliest rule in the
      // list is named.
      if (STRICTNESS[decision] > strictness(best)) best = { decision, rule, segment: segment.text };
    }
    // Fragments can't grant or block an allowance, though rules that ask or forbid still count for
    // them. With only "git status" allowed, "git status && ls" leaves the second segment without a
    // rule, so the result is no decision.
    if (segment.source !== 'fragment') {
      if (best.decision === 'allow') allowed ??= best;
      else isAllowed = false;
    }
    if (best.decision !== 'allow' && strictness(best) > strictness(strictest)) strictest = best;
  }
  if (strictest.decision === 'prompt') return { ...strictest, promptRules: [...promptRules] };
  return strictest.decision ? strictest : (isAllowed && allowed) || {};
}

/**
 * A rule without a script list holds for any scripts; one with a list never applies when no digest
 * is given.
 */
const isAsThen = (rule: ExecPolicyRule, scripts: string | undefined): boolean =>
  rule.scripts === undefined || (scripts !== undefined && rule.scripts.includes(scripts));

export interface JudgedSubject {
  readonly category: string;
  readonly text: string;
  readonly analysis?: CommandAnalysis;
}

export function policyFor(
  subjects: readonly JudgedSubject[],
  rules: readonly ExecPolicyRule[],
  scripts?: string,
): ExecPolicyVerdict {
  if (rules.length === 0) return {};
  const verdicts: ExecPolicyVerdict[] = [];
  for (const { category, text, analysis } of subjects) {
    if (category !== 'command') continue;
    const verdict = evaluateExecPolicy(text, rules, analysis, scripts);
    if (verdict.decision === 'forbidden') return verdict;
    verdicts.push(verdict);
  }
  const prompt = verdicts.find(({ decision }) => decision === 'prompt');
  // The first asking command supplies the rule and segment, while the asking rules of all commands
  // are gathered without repeats.
  if (prompt) return { ...prompt, promptRules: [...new Set(verdicts.flatMap((verdict) => verdict.promptRules ?? []))] };
  // Without any command subject the first verdict is undefined, so the result is no decision
  // rather than an allowance.
  return (verdicts.every(({ decision }) => decision === 'allow') && verdicts[0]) || {};
}
