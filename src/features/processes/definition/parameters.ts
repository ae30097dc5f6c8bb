// The parameters of a process: how what people entered gets into the steps' texts.

import { numeric } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { VAR_REF, withTextsChanged } from '../../workflow/document/variables.ts';
import type { ProcessDefinition, ProcessSelection } from './definition.ts';

/** Raise it when employees are chosen by other rules: workflows that were kept under the old ones are made anew. */
export const PROCESS_BINDING_VERSION = 2;

/** Stands in a text for a parameter without a value, until the text is whole. */
export const MISSING_PARAM = '\u0001';

export type ParamValues = Readonly<Record<string, unknown>>;

/** Puts words in place of the marks, with blanks where the language needs them. */
export function humanMissingParams(text: string): string {
  const word = t('本次');
  return text.replace(/(?<![ \t])[ \t]*\u0001[ \t]*/g, (mark, at: number) => {
    const before = text.slice(0, at).at(-1) ?? '';
    const after = text.charAt(at + mark.length);
    if (isCjk(before) || isCjk(after) || isCjk(word)) return word;
    return `${before && ' '}${word}${after && ' '}`;
  });
}

const isCjk = (text: string): boolean => /[\u3000-\u9FFF\uFF00-\uFFEF]/.test(text);

/** Fills each `${key}`. `missing` says what stands for one without a value. */
export const fillParams = (
  text: string,
  values: ParamValues,
  missing: (key: string) => string = () => MISSING_PARAM,
): string =>
  text.replace(VAR_REF, (_, key: string) => {
    const value = Object.hasOwn(values, key) ? values[key] : undefined;
    return value === undefined || value === null ? missing(key) : String(value);
  });

/** Fills all texts within lists and records. */
export const fillParamsDeep = <Value>(value: Value, values: ParamValues, missing?: (key: string) => string): Value =>
  withTextsChanged(value, (text) => fillParams(text, values, missing));

/** What was entered for the parameters that the process has, sorted by key. */
export function normalizeProcessParams(
  { params }: Pick<ProcessDefinition, 'params'>,
  entered: ParamValues,
): Record<string, number | string> {
  const normalized = params.toSorted(byKey).flatMap(({ key, type }): [string, number | string][] => {
    const value = Object.hasOwn(entered, key) ? entered[key] : undefined;
    if (value === undefined || value === null || value === '') return [];
    if (type !== 'number') return [[key, String(value).trim()]];
    const number = numeric(value);
    return number === undefined ? [] : [[key, number]];
  });
  return Object.fromEntries(normalized);
}

const byKey = (one: { readonly key: string }, other: { readonly key: string }) => (one.key < other.key ? -1 : 1);

/** The same for two choices that lead to the same workflow. */
export function processInstanceCacheKey(
  definition: ProcessDefinition,
  { params, enabledOptional, added }: ProcessSelection,
  roleLibraryVersion: string | number,
  seatCap: number,
): string {
  return JSON.stringify([
    `${definition.id}@${definition.version}`,
    normalizeProcessParams(definition, params),
    enabledOptional.toSorted(),
    added.map(({ catalogStepId, after }) => `${catalogStepId}<${after.toSorted().join(',')}`).toSorted(),
    roleLibraryVersion,
    Math.floor(seatCap),
    `bind${PROCESS_BINDING_VERSION}`,
  ]);
}
