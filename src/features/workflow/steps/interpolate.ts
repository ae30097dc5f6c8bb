// Fills `${name}` in a step's texts with the run's variables. A name without a value stays as it is written.

import { isRecord, record, text } from '../../../base/loose.ts';
import { fillSql } from '../../../base/sqlText.ts';
import { t } from '../../../base/texts/translate.ts';
import { variableToText } from '../contract/values.ts';
import { VAR_REF } from '../document/variables.ts';
import { nodeVariable, type RunVariables, VARIABLE } from '../engine/run.ts';
import { detectInjection, externalDataRule, wrapExternalData } from '../outsideData.ts';
import type { Step } from './stepContext.ts';

type Warn = (message: string) => void;

export function interpolate(template: string, variables: RunVariables, warn?: Warn): string {
  return fill(template, (name) => valueText(variables, name), warn);
}

/** The value's text; nothing where it has none. */
export function valueText(variables: RunVariables, name: string, limit?: number): string | undefined {
  const value = Object.hasOwn(variables, name) ? variables[name] : undefined;
  if (value === undefined) return undefined;
  return typeof value === 'object' ? variableToText(value, limit) : String(value);
}

function fill(template: string, lookUp: (name: string) => string | undefined, warn: Warn = () => {}): string {
  const missing = new Set<string>();
  const filled = template.replace(VAR_REF, (written, name: string) => {
    const value = lookUp(name);
    if (value === undefined) missing.add(name);
    return value ?? written;
  });
  if (missing.size > 0) warn(`[workflow-engine] 模板变量未解析（原样保留）: ${[...missing].join(', ')}`);
  return filled;
}

/** A tool's arguments. Nothing is cut, and in a query values stay values. */
export function interpolateObject(
  input: Readonly<Record<string, unknown>>,
  variables: RunVariables,
  warn?: Warn,
): Record<string, unknown> {
  const lookUp = (name: string) => valueText(variables, name, Number.POSITIVE_INFINITY);
  return fillTexts(input, (template, field) =>
    field === 'sql' ? query(template, variables) : fill(template, lookUp, warn),
  );
}

/** What employees who work together are told: here, too, outside data stand in marked blocks. */
export const interpolateObjectForModel = (input: Readonly<Record<string, unknown>>, step: Step) =>
  fillTexts(input, (template) => markOutsideData(template, step.live.variables, step, Number.POSITIVE_INFINITY));

export function fillTexts(
  input: Readonly<Record<string, unknown>>,
  fillText: (template: string, field?: string) => string,
): Record<string, unknown> {
  const filled = (value: unknown, field?: string): unknown => {
    if (typeof value === 'string') return fillText(value, field);
    if (Array.isArray(value)) return value.map((item) => filled(item, field));
    return isRecord(value) ? fillTexts(value, fillText) : value;
  };
  return Object.fromEntries(Object.entries(input).map(([field, value]) => [field, filled(value, field)]));
}

/** A query that an earlier step wrote as a whole runs as it is, unless it came from outside. */
function query(template: string, variables: RunVariables): string {
  const lookUp = (name: string) => valueText(variables, name, Number.POSITIVE_INFINITY);
  const [, whole = ''] = template.trim().match(/^\$\{(\w+)\}$/) ?? [];
  const isOurs = !Object.hasOwn(record(variables[VARIABLE.external]), whole);
  return (whole !== '' && isOurs && lookUp(whole)) || fillSql(template, lookUp);
}

/**
 * A model's prompt: outside data stand in marked blocks, and what the user added stands at the end. `task` is the part of a
 * step that does several things at once.
 */
export const interpolateForModel = (template: string, variables: RunVariables, step?: Step, task?: string): string =>
  markOutsideData(template, variables, step) + userDirective(variables, step, task);

function markOutsideData(template: string, variables: RunVariables, step?: Step, limit?: number): string {
  const sources = record(variables[VARIABLE.external]);
  const suspicions = new Map<string, ReturnType<typeof detectInjection>>();
  const lookUp = (name: string) => {
    const value = valueText(variables, name, limit);
    if (value === undefined || !Object.hasOwn(sources, name)) return value;
    suspicions.set(name, detectInjection(value));
    return wrapExternalData(value, text(sources[name]));
  };
  const filled = fill(template, lookUp, step?.live.home.warn);
  const findings = [...suspicions].flatMap(([variable, found]) => found.map((finding) => ({ ...finding, variable })));
  if (step && findings.length > 0) step.live.emit('node:suspicious', { node: step.node, findings });
  return suspicions.size > 0 ? `${externalDataRule()}\n\n${filled}` : filled;
}

function userDirective(variables: RunVariables, step?: Step, task?: string): string {
  const { content } = record(variables[VARIABLE.userMessage]);
  const ofTasks = step && record(variables[nodeVariable(step.node, 'task_human_replies')]);
  const reply = task === undefined ? step && variables[nodeVariable(step.node, 'human_reply')] : ofTasks?.[task];
  return additions([content, reply]);
}

/** What a person added to a prompt; nothing where all of it is blank. */
export function additions(wishes: readonly unknown[]): string {
  const said = wishes.map((wish) => text(wish)).filter((wish) => wish.trim() !== '');
  return said.length > 0 ? `\n\n${t('用户本轮补充要求：')}\n${said.join('\n')}` : '';
}
