// Puts what people say while a process runs into the steps that still wait for it.

import { fillSql } from '../../../base/sqlText.ts';
import type { ParamFill, WorkflowDefinition, WorkflowInput, WorkflowNode } from '../document/definition.ts';
import { VAR_REF } from '../document/variables.ts';
import { fillTexts } from '../steps/interpolate.ts';

type Param = NonNullable<ParamFill['params']>[number];
export type ParamValues = Readonly<Record<string, unknown>>;

/** What the workflow may be asked to fill in. */
export const workflowParamSpecs = ({ inputs = [] }: Pick<WorkflowDefinition, 'inputs'>): readonly WorkflowInput[] =>
  inputs;

function given(values: ParamValues, key: string): string | undefined {
  const value = Object.hasOwn(values, key) ? values[key] : undefined;
  return value === undefined || value === null || value === '' ? undefined : String(value);
}

/** Fills each `${key}` that has a value, and in queries so that it stays a value. Throws where it can't. */
export const fillVarsDeep = (input: Readonly<Record<string, unknown>>, values: ParamValues): Record<string, unknown> =>
  fillTexts(input, (template, field) =>
    field === 'sql' ? fillSql(template, (key) => given(values, key)) : filled(template, values),
  );

const filled = (template: string, values: ParamValues): string =>
  template.replace(VAR_REF, (written, key: string) => given(values, key) ?? written);

/** Nothing while one of its parameters has no value. */
export const renderParamTemplate = ({ template, params = [] }: ParamFill, values: ParamValues): string | undefined =>
  params.every(({ key }) => given(values, key) !== undefined) ? filled(template, values) : undefined;

/**
 * Changes the workflow's steps and gives the ids of those that it changed. What people have written themselves stays. When a
 * value can't be filled in safely it throws, and every step is as it was.
 */
export function applyRunParams(
  workflow: Pick<WorkflowDefinition, 'nodes' | 'inputs'>,
  values: ParamValues,
  skip: ReadonlySet<string> = new Set(),
): readonly string[] {
  const declared = new Set(workflowParamSpecs(workflow).map(({ key }) => key));
  const ofWorkflow = Object.fromEntries(Object.entries(values).filter(([key]) => declared.has(key)));
  const changes = workflow.nodes
    .filter(({ id, config }) => config && !skip.has(id))
    .map((node) => ({ node, changed: { ...changedText(node, values), ...changedInput(node, ofWorkflow) } }))
    .filter(({ changed }) => Object.keys(changed).length > 0);
  for (const { node, changed } of changes) Object.assign(node.config ?? {}, changed);
  return changes.map(({ node }) => node.id);
}

function changedText({ config = {} }: WorkflowNode, values: ParamValues): WorkflowNode['config'] {
  const { paramFill } = config;
  if (!paramFill || !['goal', 'question'].includes(paramFill.field) || typeof paramFill.template !== 'string')
    return {};
  const { field, filled: before } = paramFill;
  if (before !== undefined && config[field] !== before) return {};
  const text = renderParamTemplate(paramFill, values);
  if (text === undefined || text === config[field]) return {};
  if (field === 'question') return { question: text };
  const { goal, prompt = goal } = config;
  return prompt === goal ? { goal: text, prompt: text } : {};
}

function changedInput({ type, config = {} }: WorkflowNode, values: ParamValues): WorkflowNode['config'] {
  if (type !== 'tool_call' || !config.input) return {};
  const input = fillVarsDeep(config.input, values);
  return JSON.stringify(input) === JSON.stringify(config.input) ? {} : { input };
}

/** What the steps right behind this one still lack. */
export function paramsNeededAfter(
  { nodes }: Pick<WorkflowDefinition, 'nodes'>,
  nodeId: string,
  values: ParamValues,
): readonly Param[] {
  const next = nodes.find(({ id }) => id === nodeId)?.next ?? [];
  return next
    .flatMap((id) => nodes.find((node) => node.id === id)?.config?.paramFill?.params ?? [])
    .filter(({ key }, at, all) => given(values, key) === undefined && all.findIndex((one) => one.key === key) === at);
}
