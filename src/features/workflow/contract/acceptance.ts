// Checks the data that an employee hands in against the step's rules. Whoever reads a problem knows what to mend.

import { isRecord, type Loose, list, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { NodeConfig } from '../document/definition.ts';
import { type DataBlock, extractDataBlock } from './dataBlock.ts';
import { requiredPaths } from './schema.ts';
import { pickPath, toNumber, variableToText } from './values.ts';

export interface DataCheck {
  readonly ok: boolean;
  readonly problems: readonly { readonly message: string }[];
  /** What is missing, when the real data can't be had. */
  readonly unavailable?: string;
  readonly data?: unknown;
}

/** Sums of rounded amounts may be off by a cent. */
const TOLERANCE = 0.01 + 1e-9;

/** What was submitted in the form that the step asks for wins over the answer's text. */
export function checkDataAcceptance(
  answer: string,
  config: NodeConfig | undefined,
  submitted?: { readonly value: unknown },
): DataCheck {
  const { data, error }: DataBlock = submitted ? { data: submitted.value } : extractDataBlock(answer);
  if (error !== undefined) return { ok: false, problems: [{ message: error }] };
  const { data_unavailable: isUnavailable, reason } = record(data);
  if (isUnavailable === true) {
    return { ok: false, problems: [], unavailable: text(reason).trim() || t('缺少真实数据'), data };
  }
  const problems = [
    ...[...requiredPaths(config)].filter((path) => !isComplete(data, path)).map(missing),
    ...rulesOf(config).flatMap((rule) => broken(rule, data) ?? []),
  ];
  return { ok: problems.length === 0, problems: [...new Set(problems)].map((message) => ({ message })), data };
}

const rulesOf = (config: NodeConfig | undefined): readonly Loose[] => list(config?.acceptance).filter(isRecord);

/** Each row has the field. */
function isComplete(data: unknown, path: string): boolean {
  const values = valuesAt(data, path);
  const holders = pickPath(data, path.split('.').slice(0, -1).join('.'));
  return values !== undefined && (path.endsWith('[]') || values.length >= holders.values.length);
}

/** An empty list has no values, but it is there. */
function valuesAt(data: unknown, path: string): readonly unknown[] | undefined {
  const { values, found } = pickPath(data, path);
  const [listPath = '', ...behind] = path.split('[]');
  const isEmpty = () => pickPath(data, listPath).values.some((value) => Array.isArray(value) && value.length === 0);
  return found || (behind.length > 0 && isEmpty()) ? values : undefined;
}

const pathsIn = (parts: unknown): readonly string[] =>
  (typeof parts === 'string' ? parts.split(/[+,，、]/) : list(parts).map((part) => text(part)))
    .map((path) => path.trim())
    .filter((path) => path !== '');

/** The rule in words; nothing for one that a person checks. */
export function describeRule(rule: Loose): string | undefined {
  const { kind, parts, total, fields, field, min, max } = rule;
  const shown = (value: unknown, otherwise: string | number): string => String(value ?? otherwise);
  if (kind === 'sum_equals') {
    const p0 = Array.isArray(parts) ? parts.join('、') : shown(parts, '');
    return t('{p0} 各项之和必须等于 {p1}', { p0, p1: shown(total, '') });
  }
  if (kind === 'required_fields') return t('必须有这些字段：{p0}', { p0: list(fields).join('、') });
  if (kind === 'range') {
    const values = { p0: shown(field, ''), p1: shown(min, '-∞'), p2: shown(max, '+∞') };
    return t('{p0} 必须在 {p1} ~ {p2} 之间', values);
  }
  if (kind === 'row_count') return t('行数必须在 {p0} ~ {p1} 之间', { p0: shown(min, 0), p1: shown(max, '∞') });
  return undefined;
}

/** What is wrong with the data by this rule. */
function broken(rule: Loose, data: unknown): string | undefined {
  const actual = (value: number | string) => t('{p0}，实际是 {p1}', { p0: describeRule(rule) ?? '', p1: value });
  if (rule.kind === 'sum_equals') {
    const parts = numbersAt(data, pathsIn(rule.parts));
    const total = totalOf(data, rule.total);
    const [sum, wanted] = [sumOf(parts.numbers), sumOf(total.numbers)];
    const isOff = Math.abs(sum - wanted) > TOLERANCE;
    return parts.problem ?? total.problem ?? (isOff ? actual(`${sum} ≠ ${wanted}`) : undefined);
  }
  if (rule.kind === 'range') {
    const { numbers, problem } = numbersAt(data, [text(rule.field).trim()]);
    const outside = numbers.find((value) => !isWithin(value, rule));
    return problem ?? (outside === undefined ? undefined : actual(outside));
  }
  if (rule.kind === 'row_count') {
    const { length } = list(Array.isArray(data) ? data : record(data).rows);
    return isWithin(length, rule) ? undefined : actual(length);
  }
  return undefined;
}

interface Numbers {
  readonly numbers: readonly number[];
  readonly problem?: string;
}

function numbersAt(data: unknown, paths: readonly string[]): Numbers {
  const numbers: number[] = [];
  for (const path of paths) {
    const values = valuesAt(data, path);
    if (!values) return { numbers, problem: missing(path) };
    for (const value of values) {
      const read = toNumber(value);
      if (read === undefined)
        return { numbers, problem: t('{p0} 不是数字：{p1}', { p0: path, p1: variableToText(value, 40) }) };
      numbers.push(read);
    }
  }
  return { numbers };
}

/** A field's name, or the number itself. */
function totalOf(data: unknown, total: unknown): Numbers {
  const given = toNumber(total);
  const isField = typeof total === 'string' && pickPath(data, total).found;
  return given === undefined || isField ? numbersAt(data, [text(total).trim()]) : { numbers: [given] };
}

const missing = (path: string): string => t('缺少字段 {p0}', { p0: path });

/** Without the trace of binary fractions that a sum of amounts leaves. */
const sumOf = (numbers: readonly number[]): number =>
  Number(numbers.reduce((sum, value) => sum + value, 0).toPrecision(14));

const isWithin = (value: number, { min, max }: Loose): boolean =>
  value >= (toNumber(min) ?? -Infinity) && value <= (toNumber(max) ?? Infinity);
