// Rules that come from files or from the settings page: those that keep the limits, and a sentence for each that doesn't.

import { list, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { ruleMatchesCommand } from './match.ts';
import { DECISIONS, type ExecPolicyRule, EXEC_POLICY_LIMITS as LIMITS } from './rule.ts';

export interface ValidatedRules {
  readonly rules: readonly ExecPolicyRule[];
  /** Callers put none of the rules in force when there are any. */
  readonly errors: readonly string[];
}

const isText = (value: unknown, maxLength: number): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= maxLength;

const isElement = (element: unknown): boolean =>
  Array.isArray(element)
    ? element.length > 0 &&
      element.length <= LIMITS.maxAlternatives &&
      element.every((word) => !Array.isArray(word) && isElement(word))
    : isText(element, LIMITS.maxTokenLength);

/** With `checkExamples` each rule must match the commands that it gives as examples. */
export function validateExecPolicyRules(
  given: unknown,
  { checkExamples = false }: { readonly checkExamples?: boolean } = {},
): ValidatedRules {
  if (!Array.isArray(given)) return { rules: [], errors: [t('命令规则必须是一个列表')] };
  const rules: ExecPolicyRule[] = [];
  const errors: string[] = [];
  const ids = new Set<string>();
  if (given.length > LIMITS.maxRules) errors.push(t('命令规则最多 {max} 条', { max: LIMITS.maxRules }));
  for (const [at, value] of given.slice(0, LIMITS.maxRules).entries()) {
    const rule = record(value) as unknown as ExecPolicyRule;
    const problem = problemOf(rule, ids) ?? (checkExamples ? unmatchedExample(rule) : undefined);
    if (problem === undefined) rules.push(rule);
    else errors.push(t('第 {number} 条规则（{id}）：{problem}', { number: at + 1, id: text(rule.id) || '—', problem }));
    ids.add(text(rule.id));
  }
  return { rules, errors };
}

/** Of a list with errors, those rules that ask or forbid still hold: a slip of the pen must not lift a ban. */
export function rulesStillHolding(given: unknown): ValidatedRules {
  const { rules, errors } = validateExecPolicyRules(given);
  return { rules: errors.length === 0 ? rules : rules.filter(({ decision }) => decision !== 'allow'), errors };
}

function problemOf({ id, pattern, decision, justification, match, scripts }: ExecPolicyRule, ids: ReadonlySet<string>) {
  if (!isText(id, LIMITS.maxIdLength)) return t('编号缺失或过长');
  if (ids.has(id)) return t('编号与前面的规则重复');
  const elements = list(pattern);
  if (elements.length === 0 || elements.length > LIMITS.maxPatternLength || !elements.every(isElement)) {
    return t('命令前缀缺失或超出长度限制');
  }
  if (!DECISIONS.includes(decision)) return t('处理方式只能是 allow、prompt 或 forbidden');
  if (
    justification !== undefined &&
    (typeof justification !== 'string' || justification.length > LIMITS.maxJustificationLength)
  ) {
    return t('说明过长或不是文字');
  }
  const isExample = (example: unknown) => isText(example, LIMITS.maxExampleLength);
  if (match !== undefined && !(Array.isArray(match) && match.length <= LIMITS.maxExamples && match.every(isExample))) {
    return t('示例命令过多、过长或不是文字');
  }
  // Without its digests such a rule would allow whatever the scripts have become.
  if (scripts !== undefined && !(Array.isArray(scripts) && scripts.every((digest) => typeof digest === 'string'))) {
    return t('脚本指纹不是文字');
  }
  return undefined;
}

function unmatchedExample(rule: ExecPolicyRule): string | undefined {
  const example = rule.match?.find((command) => !ruleMatchesCommand(rule, command));
  return example === undefined ? undefined : t('与示例命令「{example}」不匹配', { example });
}
