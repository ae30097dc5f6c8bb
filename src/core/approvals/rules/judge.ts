// What a list of rules says about a command, or about all commands of a tool call. The strictest rule wins; a command is
// only allowed when rules allow every part of it.

import { analyzeCommand, type CommandAnalysis } from '../command/analyze.ts';
import { allowSegmentMatches, commandAllowEligible, segmentMatches } from './match.ts';
import { type ExecPolicyRule, type ExecPolicyVerdict, STRICTNESS } from './rule.ts';

const strictness = (verdict: ExecPolicyVerdict) => (verdict.decision ? STRICTNESS[verdict.decision] : 0);

export function evaluateExecPolicy(
  command: string,
  rules: readonly ExecPolicyRule[],
  analysis: CommandAnalysis = analyzeCommand(command),
): ExecPolicyVerdict {
  if (rules.length === 0) return {};
  const mayAllow = commandAllowEligible(command, analysis);
  const promptRules = new Set<ExecPolicyRule>();
  let strictest: ExecPolicyVerdict = {};
  let allowed: ExecPolicyVerdict | undefined;
  let isAllowed = mayAllow;
  for (const segment of analysis.segments) {
    let best: ExecPolicyVerdict = {};
    for (const rule of rules) {
      const { decision } = rule;
      const applies =
        decision === 'allow' ? mayAllow && allowSegmentMatches(rule, segment) : segmentMatches(rule, segment);
      if (!applies) continue;
      if (decision === 'prompt') promptRules.add(rule);
      if (STRICTNESS[decision] > strictness(best)) best = { decision, rule, segment: segment.text };
    }
    if (segment.source !== 'fragment') {
      if (best.decision === 'allow') allowed ??= best;
      else isAllowed = false;
    }
    if (best.decision !== 'allow' && strictness(best) > strictness(strictest)) strictest = best;
  }
  if (strictest.decision === 'prompt') return { ...strictest, promptRules: [...promptRules] };
  return strictest.decision ? strictest : (isAllowed && allowed) || {};
}

export interface JudgedSubject {
  readonly category: string;
  readonly text: string;
  readonly analysis?: CommandAnalysis;
}

export function policyFor(subjects: readonly JudgedSubject[], rules: readonly ExecPolicyRule[]): ExecPolicyVerdict {
  if (rules.length === 0) return {};
  const verdicts: ExecPolicyVerdict[] = [];
  for (const { category, text, analysis } of subjects) {
    if (category !== 'command') continue;
    const verdict = evaluateExecPolicy(text, rules, analysis);
    if (verdict.decision === 'forbidden') return verdict;
    verdicts.push(verdict);
  }
  const prompt = verdicts.find(({ decision }) => decision === 'prompt');
  if (prompt) return { ...prompt, promptRules: [...new Set(verdicts.flatMap((verdict) => verdict.promptRules ?? []))] };
  return (verdicts.every(({ decision }) => decision === 'allow') && verdicts[0]) || {};
}
