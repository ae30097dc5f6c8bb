// Repairs that need no decision: a person is asked for data that no source gives, and before something is written outside.
// They leave the given workflow as it is.

import { list } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { lacksDataSource } from './dataSources.ts';
import { type DataInput, type NodeConfig, nameOf, type WorkflowDefinition, type WorkflowNode } from './definition.ts';
import { freeName } from './freeName.ts';
import { graphOf } from './graph.ts';
import { writesUnconfirmed } from './stepChecks.ts';
import { producedVariables } from './variables.ts';

export interface Repair {
  readonly workflow: WorkflowDefinition;
  /** Ids of the new steps. */
  readonly inserted: readonly string[];
}

/** Both repairs. The write is confirmed for itself, even where a person is also asked for data. */
export function autofixWorkflow(workflow: WorkflowDefinition): Repair {
  const confirmed = autofixSideEffectConfirmations(workflow);
  const whole = autofixMissingDataSources(confirmed.workflow);
  return { workflow: whole.workflow, inserted: [...confirmed.inserted, ...whole.inserted] };
}

export function autofixMissingDataSources(workflow: WorkflowDefinition): Repair {
  const nodes = copyOf(workflow.nodes);
  const ids = new Set(nodes.map(({ id }) => id));
  const variables = new Set(nodes.flatMap(producedVariables));
  const steps = nodes.filter(lacksDataSource).map((node) => {
    const p0 = nameOf(node);
    // Other characters would keep the answer from being stored.
    const key = freeName(`${node.id.replace(/^\W+/, 'step_').replace(/\W/g, '_')}_provided_data`, variables);
    variables.add(key);
    const step = personBefore(node, ids, 'provide_data', t('请提供数据：{p0}', { p0 }), {
      question: t('下一步「{p0}」需要真实数据。请上传文件或把数据贴在回复里；不提供的话这一步不会编造数字。', { p0 }),
      requireComment: true,
      outputKey: key,
    });
    node.config = {
      ...node.config,
      dataSource: { kind: 'human', ref: step.id, note: t('由人工在上一步提供') },
      inputs: [...(list(node.config?.inputs) as DataInput[]), { from: 'upstream', key, required: true }],
    };
    return step;
  });
  return withSteps(workflow, nodes, steps);
}

export function autofixSideEffectConfirmations(workflow: WorkflowDefinition): Repair {
  const nodes = copyOf(workflow.nodes);
  const ids = new Set(nodes.map(({ id }) => id));
  const graph = graphOf(nodes);
  const unconfirmed = nodes.filter((node) => writesUnconfirmed(node, graph));
  const steps = unconfirmed.map((node) => {
    const p0 = nameOf(node);
    const { description, businessKey } = node.config?.sideEffect ?? {};
    return personBefore(node, ids, 'confirm_write', t('确认对外写入：{p0}', { p0 }), {
      question: t('下一步「{p0}」会对外写入（{p1}）。确认要执行吗？', { p0, p1: description || businessKey }),
      approveLabel: t('确认写入'),
      rejectLabel: t('先不写'),
    });
  });
  return withSteps(workflow, nodes, steps);
}

const copyOf = (nodes: readonly WorkflowNode[]): WorkflowNode[] =>
  nodes.map((node) => ({ ...node, config: { ...node.config }, next: [...node.next] }));

/** A person's step that leads to the given one. Its id joins the others. */
function personBefore(
  node: WorkflowNode,
  ids: Set<string>,
  what: string,
  name: string,
  config: NodeConfig,
): WorkflowNode {
  const id = freeName(`${node.id}_${what}`, ids);
  ids.add(id);
  return { id, type: 'human_confirm', name, config: { ...config, systemInserted: true }, next: [node.id] };
}

/** Every way to a step that one of the new ones leads to now goes through that. */
function withSteps(
  workflow: WorkflowDefinition,
  nodes: readonly WorkflowNode[],
  steps: readonly WorkflowNode[],
): Repair {
  const ways = new Map(steps.flatMap(({ id, next }) => next.map((following) => [following, id])));
  const rerouted = nodes.map((node) => ({ ...node, next: node.next.map((id) => ways.get(id) ?? id) }));
  return { workflow: { ...workflow, nodes: [...rerouted, ...steps] }, inserted: steps.map(({ id }) => id) };
}
