// Makes a process of a workflow that has proven itself, so that it can be used for other cases too.

import { sha256Hex } from '../../../base/digest.ts';
import { present, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { MODEL_TIERS } from '../../../core/models/tiers/rules.ts';
import { GENERAL_ASSISTANT } from '../../conversations/conversation.ts';
import {
  nameOf,
  type WorkflowDefinition,
  type WorkflowInput,
  type WorkflowNode,
} from '../../workflow/document/definition.ts';
import { descendantsOf, graphOf } from '../../workflow/document/graph.ts';
import { retargetRemovedNodeRefs, swapUpstreamRefs } from '../../workflow/document/references.ts';
import { isPmSummaryNode } from '../../workflow/document/roles.ts';
import { producedVariables } from '../../workflow/document/variables.ts';
import {
  PARAM_TYPES,
  type ProcessDefinition,
  type ProcessParam,
  type ProcessStep,
  STEP_KINDS,
  STEP_SETTINGS,
  type StepSettings,
} from '../definition/definition.ts';
import { isProcessId, isStepId, validateProcessDefinition } from '../definition/validate.ts';
import { ruleRefsIn } from '../regions/rules.ts';

export interface ProvenRun {
  readonly runId: string;
  /** Milliseconds since 1970. */
  readonly completedAt: number;
  /** By role id. */
  readonly roleNames: Readonly<Record<string, string>>;
}

/** An error says what keeps the workflow from being a process. */
export type Promotion = { readonly def: ProcessDefinition } | { readonly error: string };

/**
 * Takes the work nodes in order, turns each into a step, and derives slots and rule references
 * from the finished steps. The result is validated before it is returned, so a caller gets either
 * a valid definition or one message.
 */
export function workflowToProcessDefinition(
  workflow: WorkflowDefinition,
  { runId, completedAt, roleNames }: ProvenRun,
): Promotion {
  const nodes = workNodes(workflow);
  // Comes before stepOf, which would otherwise build a step whose kind is undefined.
  const foreign = nodes.find(({ type }) => kindOf(type) === undefined);
  if (foreign) {
    const error = t('「{p0}」这一步还不能写进流程：流程里只有员工任务、工具调用、人工确认和等待', {
      p0: nameOf(foreign),
    });
    return { error };
  }
  const { id, name: title, description } = workflow;
  const steps = nodes.map((node) => stepOf(node, nodes));
  // One slot for each role, however many steps it does, in the order of first use. Steps without a
  // slot add nothing.
  const posts = [...new Set(steps.flatMap(({ slot }) => slot ?? []))];
  const cited = [...new Set(steps.flatMap(({ goal = '' }) => ruleRefsIn(goal)))];
  // Throws a RangeError when completedAt isn't a valid time, such as NaN.
  const finished = new Date(completedAt).toISOString();
  // An id that a process can't have is replaced by one made from its hash, so the same workflow
  // gets the same process id each time.
  const def = present({
    id: isProcessId(id) ? id : `process_${sha256Hex(id).slice(0, 12)}`,
    ...{ version: '1.0.0', tier: 'L3', scope: 'general', title, description, steps, minSeats: 1 },
    intents: [title, description].filter(Boolean),
    params: (workflow.inputs ?? []).map(paramOf),
    slots: posts.map((role) => {
      const name = roleNames[role] ?? role;
      return { id: role, capability: name, keywords: [name], preferredRoleIds: [role] };
    }),
    ruleRefs: cited.length > 0 ? cited : undefined,
    provenance: {
      source: t('由运行成功的工作流整理而来'),
      citation: t('运行 {p0}，完成于 {p1}', { p0: runId, p1: finished }),
    },
  }) as ProcessDefinition;
  // Only the first issue is told, even if there are more.
  const [issue] = validateProcessDefinition(def);
  return issue ? { error: t('这个工作流还不能存成流程：{p0}', { p0: issue.message }) } : { def };
}

/** The steps that did something. The manager's summary isn't among them: each workflow gets its own. */
function workNodes(workflow: WorkflowDefinition): WorkflowNode[] {
  // Ids, edges and references are rewritten below, so this works on a copy and the caller's
  // workflow stays as it was.
  const nodes = structuredClone(workflow.nodes);
  // Each edge into the summary is replaced by the edges out of it: with 1 to sum and sum to 2,
  // node 1 then leads to 2. The summary itself stays in the array and is filtered out further
  // down.
  for (const summary of nodes.filter(isPmSummaryNode)) {
    retargetRemovedNodeRefs(nodes, summary.id);
    for (const node of nodes) node.next = node.next.flatMap((next) => (next === summary.id ? summary.next : next));
  }
  const start = nodes.find(({ type }) => type === 'start');
  // Nodes that can't be reached from the start are left out, whatever their type. Without a start
  // node no work is left.
  const reached = start ? new Set(descendantsOf(graphOf(nodes), start.id)) : new Set();
  const work = nodes.filter((node) => reached.has(node) && node.type !== 'end' && !isPmSummaryNode(node));
  const ids = new Set(work.map(({ id }) => id));
  for (const [at, node] of work.entries()) {
    if (isStepId(node.id)) continue;
    const { id: old } = node;
    // Read before the id changes, because the names of the variables depend on it.
    const variables = producedVariables(node);
    // Starts at the node's position and counts on while the id is taken: the first node becomes
    // step_1, or step_2 if another node already has that id. Old ids stay in the set, so none of
    // them is given out again.
    for (let number = at + 1; ids.has(node.id); number++) node.id = `step_${number}`;
    ids.add(node.id);
    // Old and new names are paired by their position in the two lists.
    const renamed = new Map(producedVariables(node).map((name, index) => [variables[index] ?? name, name]));
    // Goes through all work nodes, as both earlier and later ones may mention the renamed node.
    for (const one of work) {
      one.next = one.next.map((next) => (next === old ? node.id : next));
      swapUpstreamRefs(one, renamed);
    }
  }
  return work;
}

const kindOf = (type: string) => STEP_KINDS.find((kind) => kind === type);

/**
 * Expects the same list of nodes that the steps are made of: after is found by looking for nodes
 * whose next holds this id. The first step gets an empty list, since the start node isn't in
 * there.
 */
function stepOf(node: WorkflowNode, nodes: readonly WorkflowNode[]): ProcessStep {
  const { id, type, config = {} } = node;
  const { goal, prompt, question, modelTier, involvesData, outputKey, outputSchema, acceptance, scalable } = config;
  // Settings that are undefined are left out, but false and 0 are kept.
  const settings = Object.fromEntries(
    STEP_SETTINGS.flatMap((name) => (config[name] === undefined ? [] : [[name, config[name]]])),
  ) as StepSettings;
  // The goal falls back when the preferred text is empty, not just when it is absent. A model step
  // without a role goes to the general assistant, and an unknown tier is dropped.
  return present({
    ...{ id, title: nameOf(node), kind: kindOf(type), involvesData, outputKey, outputSchema, acceptance, scalable },
    after: nodes.filter(({ next }) => next.includes(id)).map((before) => before.id),
    goal: type === 'human_confirm' || type === 'wait_until' ? question || goal : prompt || goal,
    ...(type === 'llm_call' && { slot: config.roleId || GENERAL_ASSISTANT }),
    modelTier: MODEL_TIERS.find((tier) => tier === modelTier),
    dataSource: config.dataSource,
    ...(type === 'tool_call' && { toolName: config.toolName, toolInput: config.input }),
    settings: Object.keys(settings).length > 0 ? settings : undefined,
  }) as ProcessStep;
}

/**
 * Brings a loosely typed input into the form of a parameter. Options that aren't strings are
 * dropped, so [1, 'a'] leaves ['a']; an enum with none left becomes a string, as there would be
 * nothing to choose from. Unknown types become strings too.
 */
function paramOf({ key, label, type, description, options, required, defaultValue }: WorkflowInput): ProcessParam {
  const choices = Array.isArray(options) ? options.filter((option) => typeof option === 'string') : [];
  const known = PARAM_TYPES.find((one) => one === type) ?? 'string';
  // Tests the type, not the truth, so that 0 counts as a default value.
  const isValue = typeof defaultValue === 'string' || typeof defaultValue === 'number';
  return present({
    key,
    label: text(label) || key,
    type: known === 'enum' && choices.length === 0 ? 'string' : known,
    description: text(description) || undefined,
    options: choices.length > 0 ? choices : undefined,
    required: required === true || undefined,
    defaultValue: isValue ? defaultValue : undefined,
  }) as ProcessParam;
}
