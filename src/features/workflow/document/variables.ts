// The variables of a run as a workflow's steps name them: which ones a step gives, and which ones it reads.

import { isRecord, list, text } from '../../../base/loose.ts';
import { isDataContractNode } from '../contract/contract.ts';
import { conditionVariables } from './condition.ts';
import { isOutputKey, resultKey, type WorkflowNode } from './definition.ts';

/** Always there. */
export const ENGINE_VARIABLES: readonly string[] = ['__workflowWorkingDirectory'];

export const VAR_REF = /\$\{(\w+)\}/g;

/** Fields that say what data must be like: a `${…}` in them is text. */
export const CONTRACT_FIELDS: ReadonlySet<string> = new Set([
  ...['inputs', 'dataSource', 'outputSchema', 'acceptance', 'provenance', 'scalable'],
]);

/** How deeply nested texts still count; a step's config is at 0. */
export const MAX_DEPTH = 8;

export function producedVariables({ id, type, config = {} }: WorkflowNode): string[] {
  const { outputKey } = config;
  return [
    resultKey(id),
    ...(type === 'human_confirm' ? [`node_${id}_choice`, `node_${id}_last_rejection`] : []),
    ...(isOutputKey(outputKey) ? [outputKey] : []),
    ...(type === 'llm_call' && isDataContractNode(config) ? [`node_${id}_data`] : []),
  ];
}

/** Adds the name of every `${name}` in the value. */
export function collectTemplateRefs(value: unknown, names: Set<string>, depth = 0): void {
  if (depth > MAX_DEPTH) return;
  if (typeof value === 'string') {
    for (const [, name = ''] of value.matchAll(VAR_REF)) names.add(name);
  } else if (Array.isArray(value)) {
    for (const item of value) collectTemplateRefs(item, names, depth + 1);
  } else if (isRecord(value)) {
    for (const field in value) {
      if (!CONTRACT_FIELDS.has(field)) collectTemplateRefs(value[field], names, depth + 1);
    }
  }
}

/** Every variable that the step reads. */
export function referencesOf(node: WorkflowNode): Set<string> {
  const { config = {} } = node;
  const names = new Set<string>();
  collectTemplateRefs(config, names);
  const { dataSource, inputs, inputKey, optionsFrom } = config;
  const named = [
    ...conditionVariables(node),
    ...(dataSource?.kind === 'upstream' ? [dataSource.ref, ...list(dataSource.refs)] : []),
    ...list(inputs).map((input) => (isRecord(input) && input.from === 'upstream' ? input.key : '')),
    inputKey,
    optionsFrom,
  ];
  for (const name of named) if (text(name) !== '') names.add(text(name));
  return names;
}

/** The same lists and records with other texts. */
export function withTextsChanged<Value>(value: Value, change: (text: string) => string): Value;
export function withTextsChanged(value: unknown, change: (text: string) => string): unknown {
  if (typeof value === 'string') return change(value);
  if (Array.isArray(value)) return value.map((item) => withTextsChanged(item, change));
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, inner]) => [name, withTextsChanged(inner, change)]));
}
