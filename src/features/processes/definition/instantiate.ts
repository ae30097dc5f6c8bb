// Makes a workflow of a process: the chosen steps with their employees, and the parameters in their texts. The same choices
// always give the same workflow.

import { present } from '../../../base/loose.ts';
import { getLocale, t } from '../../../base/texts/translate.ts';
import {
  type NodeConfig,
  resultKey,
  type WorkflowDefinition,
  type WorkflowInput,
  type WorkflowNode,
} from '../../workflow/document/definition.ts';
import { swapUpstreamRefs } from '../../workflow/document/references.ts';
import { producedVariables, VAR_REF, withTextsChanged } from '../../workflow/document/variables.ts';
import { fillRuleRefs, type RegionRule } from '../regions/rules.ts';
import {
  allSteps,
  type ProcessDefinition,
  type ProcessParam,
  type ProcessSelection,
  type ProcessStep,
  stepTitle,
} from './definition.ts';
import { bridgeOf, effectiveSteps } from './instanceSteps.ts';
import { fillParamsDeep, humanMissingParams, MISSING_PARAM, normalizeProcessParams } from './parameters.ts';

export interface InstantiateOptions {
  readonly workflowId: string;
  /** Milliseconds since 1970: the workflow's time, and the day whose rules count. */
  readonly now: number;
  /** Stands in the texts for a parameter without a value; otherwise they say "this run's". */
  readonly missingParamText?: (param: ProcessParam) => string;
  /** Rules of regions, for steps that cite them. */
  readonly rules?: readonly RegionRule[];
  /** Where the company does business: of a process for several countries, only their rules count. */
  readonly regions?: readonly string[];
}

type Filled = <Value>(value: Value) => Value;

export function instantiateProcess(
  definition: ProcessDefinition,
  selection: ProcessSelection,
  slotRoles: Readonly<Record<string, string>>,
  options: InstantiateOptions,
): WorkflowDefinition {
  const { workflowId, now } = options;
  const steps = effectiveSteps(definition, selection).map((step) => readingVariables(step, definition));
  const filled = fillerOf(definition, selection, options);
  const keepingGaps = fillerOf(definition, selection, { ...options, missingParamText: ({ key }) => `\${${key}}` });
  const nodes = steps.map((step) => {
    const node = nodeOf(step, steps, slotRoles[step.slot ?? ''], filled);
    return withParamFill(node, keepingGaps(goalOf(step)), definition);
  });
  readWhatIsThere(definition, selection, nodes);
  const ids = new Set(steps.map(({ id }) => id));
  const first = steps.filter(({ after }) => !after.some((id) => ids.has(id))).map(({ id }) => id);
  const { title, description, id: processId, version: processVersion, tier } = definition;
  return {
    ...present({ id: workflowId, name: filled(title), description: filled(description), version: 1 }),
    agentMode: 'auto',
    nodes: [
      { id: 'start', type: 'start', name: t('开始'), next: first.length > 0 ? first : ['end'], config: {} },
      ...nodes,
      { id: 'end', type: 'end', name: t('结束'), next: [], config: {} },
    ],
    inputs: inputsOf(definition, selection),
    authority: { processId, processVersion, tier },
    createdAt: now,
    updatedAt: now,
  };
}

/** What people enter only while the workflow runs still gets into the step's text. */
function withParamFill(node: WorkflowNode, template: string, { params }: ProcessDefinition): WorkflowNode {
  const { type, config = {} } = node;
  const { goal: filled = '', question } = config;
  if (type === 'tool_call' || template === filled) return node;
  const isIn = (text: string, { key }: ProcessParam) => text.includes(`\${${key}}`);
  const lacking = params.filter((param) => isIn(template, param) && !isIn(filled, param));
  const field = question === undefined ? 'goal' : 'question';
  const paramFill = { field, template, filled, params: lacking.map((param) => ({ ...param })) };
  return { ...node, config: { ...config, paramFill } };
}

const goalOf = (step: ProcessStep): string => step.goal || stepTitle(step);

/** Processes may name a step as the source of data, workflows name its result. */
function readingVariables(step: ProcessStep, definition: ProcessDefinition): ProcessStep {
  const { dataSource } = step;
  const source = dataSource?.kind === 'upstream' && allSteps(definition).find(({ id }) => id === dataSource.ref);
  return source ? { ...step, dataSource: { ...dataSource, ref: resultKey(source.id) } } : step;
}

function inputsOf(definition: ProcessDefinition, selection: ProcessSelection): WorkflowInput[] {
  const values = normalizeProcessParams(definition, selection.params);
  return definition.params.map((param) => present({ ...param, defaultValue: values[param.key] }));
}

/** Cites rules first: what people entered cites none. */
function fillerOf(definition: ProcessDefinition, selection: ProcessSelection, options: InstantiateOptions): Filled {
  const { now, rules, regions, missingParamText } = options;
  const entered = Object.entries(normalizeProcessParams(definition, selection.params));
  // A value that looks like a reference is filled in when the workflow runs: then nobody reads it as one.
  const isForLater = (value: unknown) => String(value).search(VAR_REF) >= 0;
  const later = new Set(entered.flatMap(([key, value]) => (isForLater(value) ? key : [])));
  const values = Object.fromEntries(entered.filter(([key]) => !later.has(key)));
  const params = new Map(definition.params.map((param) => [param.key, param]));
  const missing = (key: string) => {
    const param = params.get(key);
    // The result of a step has its value when the workflow runs, too.
    if (!param || later.has(key)) return `\${${key}}`;
    return missingParamText?.(param) ?? MISSING_PARAM;
  };
  const { jurisdiction } = definition;
  const ours = regions && jurisdiction?.filter((region) => regions.includes(region));
  const context = {
    ...{ today: new Date(now).toISOString().slice(0, 10), locale: getLocale() },
    ...present({ jurisdiction: ours?.length ? ours : jurisdiction }),
  };
  const cite = (text: string) => (rules ? fillRuleRefs(text, rules, context).text : text);
  return (value) =>
    withTextsChanged(fillParamsDeep(withTextsChanged(value, cite), values, missing), humanMissingParams);
}

function nodeOf(step: ProcessStep, steps: readonly ProcessStep[], roleId: string | undefined, filled: Filled) {
  const next = steps.filter(({ after }) => after.includes(step.id)).map(({ id }) => id);
  return {
    id: step.id,
    type: step.kind,
    name: filled(stepTitle(step)),
    next: next.length > 0 ? next : ['end'],
    config: configOf(step, roleId, filled),
  } satisfies WorkflowNode;
}

function configOf(step: ProcessStep, roleId: string | undefined, filled: Filled): NodeConfig {
  const { kind, citation, modelTier, involvesData, outputKey, toolName, toolInput, settings } = step;
  const { outputSchema, acceptance, scalable, dataSource } = step;
  const goal = filled(goalOf(step));
  // A tool's input and what names a write keep their placeholders: they are filled, as values, when the step runs.
  const { sideEffect, ...labels } = settings ?? {};
  return structuredClone(
    present({
      ...{ ...filled(labels), sideEffect },
      ...(kind === 'tool_call' ? { toolName, input: toolInput ?? {} } : {}),
      ...(kind === 'llm_call' ? { roleId, modelTier } : {}),
      ...(kind === 'human_confirm' || kind === 'wait_until' ? { question: goal } : {}),
      ...{ goal, citation, involvesData, outputKey },
      ...{ outputSchema: filled(outputSchema), acceptance: filled(acceptance) },
      ...{ scalable: filled(scalable), dataSource: filled(dataSource) },
    }),
  ) as NodeConfig;
}

/** Whoever reads the result of a step that was left out reads that of the step before it. */
function readWhatIsThere(definition: ProcessDefinition, selection: ProcessSelection, nodes: WorkflowNode[]): void {
  const ids = new Set(nodes.map(({ id }) => id));
  const all = allSteps(definition);
  const bridge = bridgeOf(definition, selection);
  // A wait has no result of its own.
  const resultBefore = ({ after }: ProcessStep) => {
    const before = new Set(bridge(after));
    for (const id of before) {
      const step = all.find((one) => one.id === id);
      if (step?.kind !== 'wait_until' && ids.has(id)) return id;
      for (const earlier of bridge(step?.after ?? [])) before.add(earlier);
    }
    return undefined;
  };
  const given = new Set(nodes.flatMap(producedVariables));
  const renamed = new Map(
    all
      .filter(({ id }) => !ids.has(id))
      .flatMap((step) => {
        const before = resultBefore(step);
        const variables = producedVariables({
          id: step.id,
          type: step.kind,
          next: [],
          config: configOf(step, '', same),
        });
        return variables
          .filter((name) => !given.has(name))
          .map((name) => [name, before === undefined ? undefined : resultKey(before)] as const);
      }),
  );
  if (renamed.size > 0) for (const node of nodes) swapUpstreamRefs(node, renamed);
}

const same: Filled = (value) => value;
