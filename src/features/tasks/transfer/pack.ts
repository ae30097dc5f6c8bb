// Puts tasks together for a file. What they hold of this computer stays here, and so do their secrets.

import { finiteNumber, list, present, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { isPmRoleId } from '../../conversations/roles/projectManager.ts';
import type { WorkflowDefinition, WorkflowNode } from '../../workflow/document/definition.ts';
import { nodeConnectorIds } from '../../workflow/document/picked.ts';
import type { WorkspaceTask } from '../store/task.ts';
import {
  MAX_TASK_CONNECTORS,
  type PackagedConnector,
  type PackagedTask,
  type PackedNode,
  type PackedTrigger,
  type PackedWorkflow,
  SUPER_TASK_PACKAGE_KIND,
  SUPER_TASK_PACKAGE_MAX_TASKS,
  SUPER_TASK_PACKAGE_VERSION,
  type SuperTaskPackage,
} from './package.ts';
import { stripSecretsFromConfig, withoutSecrets } from './secrets.ts';
import { SuperTaskTransferError } from './transferError.ts';

export interface PackageInput {
  /**
   * `connectorIds` left undefined and an empty list differ: the first leaves the field out of the
   * package, the second travels as an empty list.
   */
  readonly tasks: readonly { readonly task: WorkspaceTask; readonly connectorIds?: readonly string[] | undefined }[];
  readonly now: number;
  readonly appVersion: string;
  readonly connectorInfo: (
    id: string,
  ) => { readonly name: string; readonly secretFields: readonly string[] } | undefined;
  readonly roleName: (id: string) => string | undefined;
  /** With their secrets; only those that the tasks refer to go along. */
  readonly connectorBundles?: readonly PackagedConnector[] | undefined;
}

/**
 * Keeps the order of first appearance: `['b', '', 'a', 'b']` becomes `['b', 'a']`.
 */
const unique = (ids: readonly string[]) => [...new Set(ids)].filter((id) => id !== '');

export function buildSuperTaskPackage(input: PackageInput): SuperTaskPackage {
  if (input.tasks.length === 0) throw new SuperTaskTransferError('invalid', t('没有要导出的超级任务'));
  if (input.tasks.length > SUPER_TASK_PACKAGE_MAX_TASKS) {
    const limit = { max: SUPER_TASK_PACKAGE_MAX_TASKS };
    throw new SuperTaskTransferError('invalid', t('一次最多导出 {max} 个超级任务', limit));
  }
  // A package has room for one chain. Tasks of any other chain go along as single tasks, without
  // their order.
  const chainId = chainAmong(input.tasks.map(({ task }) => task));
  const isStage = ({ task }: PackageInput['tasks'][number]) => chainId !== undefined && chainOf(task)?.id === chainId;
  const stages = input.tasks
    .filter(isStage)
    .toSorted((one, other) => (one.task.chain?.index ?? 0) - (other.task.chain?.index ?? 0));
  // Stages come first, so `index < stages.length` below tells them from the rest and their places
  // count from 0 without gaps. Stages with the indexes 2 and 5 plus a loose task become `k0`, `k1`
  // and `k2`, and the chain indexes become 0 and 1.
  const ordered = [...stages, ...input.tasks.filter((one) => !isStage(one))];
  // These keys must be formed just as in the packaged tasks below, or `dependsOn` would point to
  // nothing.
  const keys = new Map(ordered.map(({ task }, index) => [task.id, `k${index}`]));

  const tasks = ordered.map(({ task, connectorIds }, index): PackagedTask => {
    // Doubles go before the cut, so that they don't use up any of the ten places.
    const chosen = connectorIds && unique(connectorIds).slice(0, MAX_TASK_CONNECTORS);
    const chain = index < stages.length ? task.chain : undefined;
    // A task that isn't exported has no key, so a stage simply no longer depends on it.
    const dependsOn = (chain?.dependsOn ?? []).map((id) => keys.get(id)).filter((key) => key !== undefined);
    return {
      key: `k${index}`,
      name: task.name,
      workflowDef: packWorkflow(task.workflowDef, task.name),
      members: unique(task.members),
      ...(chosen && { connectorIds: chosen }),
      ...(chain && { chain: { index, dependsOn, ...(chain.manualStart && { manualStart: true as const }) } }),
    };
  });

  // Read from the packed tasks, so it covers what the steps name and the chosen ids as they were
  // cut above. The ids that steps name aren't cut.
  const connectorIds = unique(
    tasks.flatMap(({ workflowDef, connectorIds: chosen = [] }) => [
      ...workflowDef.nodes.flatMap(({ config }) => nodeConnectorIds(config)),
      ...chosen,
    ]),
  );
  // Stays undefined without bundles, which leaves the field out of the package. Bundles that no
  // task refers to are dropped here.
  const connectors = input.connectorBundles?.filter(({ def }) => connectorIds.includes(def.id));
  // The first title found among the stages in their order, else the name of the first task. It is
  // used only when there is a chain.
  const title = stages.map(({ task }) => task.chain?.title).find(Boolean) ?? tasks[0]?.name ?? '';
  return {
    kind: SUPER_TASK_PACKAGE_KIND,
    version: SUPER_TASK_PACKAGE_VERSION,
    exportedAt: input.now,
    appVersion: input.appVersion,
    ...(chainId !== undefined && { chain: { title } }),
    tasks,
    refs: {
      connectors: connectorIds.map((id) => {
        // A connector that is unknown here is still listed, with its id as its name, so that the
        // other side can tell what is missing.
        const { name = id, secretFields = [] } = input.connectorInfo(id) ?? {};
        return { id, name, ...(secretFields.length > 0 && { secretFields: unique(secretFields) }) };
      }),
      roles: unique(tasks.flatMap(({ members, workflowDef }) => roleRefs(members, workflowDef.nodes))).map((id) => ({
        id,
        name: input.roleName(id) ?? id,
      })),
    },
    ...(connectors && { connectors }),
  };
}

/**
 * A chain counts only if it is of the kind `super` and has an id that isn't empty.
 */
const chainOf = ({ chain }: WorkspaceTask) => (chain?.kind === 'super' && chain.id ? chain : undefined);

/** The first chain of which at least two tasks go along. */
function chainAmong(tasks: readonly WorkspaceTask[]): string | undefined {
  const ids = tasks.map((task) => chainOf(task)?.id).filter((id) => id !== undefined);
  // Looks for the same id further on. In `['a', 'b', 'b']`, `a` gives -1 and `b` gives 2, so `b`
  // is the answer. A later match is at 1 or higher, which is why `> 0` is enough.
  return ids.find((id, index) => ids.indexOf(id, index + 1) > 0);
}

/** The project manager is there on every computer. */
export const roleRefs = (members: readonly string[], nodes: readonly WorkflowNode[]): readonly string[] =>
  unique([
    ...members,
    ...nodes.flatMap(({ config }) => [text(config?.roleId), text(record(config?.branchJudge).roleId)]),
  ]).filter((id) => !isPmRoleId(id));

/**
 * Picks fields one by one, so whatever isn't named here stays behind, such as the id, the origin
 * and the times, which `unpackWorkflow` sets anew. Without a workflow the result has no nodes and
 * bears the name of the task.
 */
export function packWorkflow(workflow: Readonly<WorkflowDefinition> | undefined, taskName: string): PackedWorkflow {
  // Triggers and places on the canvas belong to others, who keep them in the same record.
  const given = record(workflow);
  const { maxQueued, onFull } = record(given.triggerQueue);
  const triggerQueue = present({ maxQueued: finiteNumber(maxQueued), onFull: text(onFull) || undefined });
  const inputs = (workflow?.inputs ?? []).map(({ key, label, hint, defaultValue }) =>
    present({ key, label, hint: hint || undefined, defaultValue: stripSecretsFromConfig(defaultValue) }),
  );
  // A trigger is passed on with the fields of its kind, less the secrets. Whether it may run is
  // settled on import, which switches it off.
  const triggers = list(given.triggers).map((trigger) => stripSecretsFromConfig(trigger) as PackedTrigger);
  // Any value but these two is left out rather than passed on.
  const agentMode = workflow?.agentMode;
  return {
    name: workflow?.name || taskName,
    description: withoutSecrets(workflow?.description ?? ''),
    version: finiteNumber(given.version) ?? 1,
    nodes: (workflow?.nodes ?? []).map(packNode),
    ...(inputs.length > 0 && { inputs }),
    ...((agentMode === 'single' || agentMode === 'multi') && { agentMode }),
    ...(triggers.length > 0 && { triggers }),
    ...(Object.keys(triggerQueue).length > 0 && { triggerQueue }),
  };
}

function packNode(node: WorkflowNode): PackedNode {
  // `WorkflowNode` doesn't declare a position, hence the cast and the careful reading.
  const { x, y } = record((node as { readonly position?: unknown }).position);
  // A position goes along only with both numbers: `{ x: 10 }` alone gives none, while 0 is as good
  // as any other number.
  const [across, down] = [finiteNumber(x), finiteNumber(y)];
  return {
    id: node.id,
    type: node.type,
    ...(node.name !== undefined && { name: node.name }),
    config: stripSecretsFromConfig(node.config ?? {}) as NonNullable<WorkflowNode['config']>,
    next: [...(node.next ?? [])],
    ...(across !== undefined && down !== undefined && { position: { x: across, y: down } }),
  };
}
