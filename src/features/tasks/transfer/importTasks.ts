// Makes tasks of a package. Nothing of it acts by itself: triggers come switched off, a person confirms whatever steps write
// outside, also in folders that its words name, and every call of a connector that came along is asked for.

import { messageOf } from '../../../base/errors/messageOf.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { record } from '../../../base/loose.ts';
import type { ImportedTasks } from '../../../bridge/requests/taskTransfer.ts';
import { type ConnectorImport, importConnector } from '../../connectors/transfer.ts';
import { FROM_PACKAGE, type WorkflowNode } from '../../workflow/document/definition.ts';
import { autofixSideEffectConfirmations } from '../../workflow/document/repairs.ts';
import { type DepartmentPlace, usualDepartment } from '../commands/create.ts';
import { ensureTaskChat, type TaskChatNeeds } from '../commands/taskChat.ts';
import { genId, type TaskChain, type WorkflowDefinition, type WorkspaceTask } from '../store/task.ts';
import type { TaskStore } from '../store/taskStore.ts';
import { departmentIn } from '../store/tree.ts';
import type { PackagedTask, PackedWorkflow, SuperTaskPackage } from './package.ts';

export interface ImportNeeds extends TaskChatNeeds {
  readonly tasks: TaskStore;
  /**
   * Derived from the parameter of `importConnector`, so that what is asked for here follows what
   * that function takes.
   */
  readonly connectors: Parameters<typeof importConnector>[0]['connectors'];
  readonly connectorSecrets: Parameters<typeof importConnector>[0]['secrets'];
}

export interface ImportChoice {
  /** Of a department that may be gone. */
  readonly departmentId: string;
  /**
   * Connectors of the package that aren't listed are skipped, and ids that the package doesn't
   * have match nothing.
   */
  readonly connectorIds: readonly string[];
  /**
   * Counts only for ids that are also in `connectorIds`.
   */
  readonly overwriteConnectorIds: readonly string[];
}

/**
 * Tasks are made first: if that fails, no connector has been installed yet. A connector that fails
 * is told in the result and stops nothing. The chats come last, one after the other, outside of
 * what `createAll` takes back.
 */
export async function importTasks(
  needs: ImportNeeds,
  superTasks: SuperTaskPackage,
  choice: ImportChoice,
): Promise<ImportedTasks> {
  const { tasks } = needs;
  const place = departmentIn(tasks.listWorkspaces(), choice.departmentId) ?? usualDepartment(tasks);
  const made = createAll(tasks, place, superTasks);
  const connectors = (superTasks.connectors ?? [])
    .filter(({ def }) => choice.connectorIds.includes(def.id))
    .map(({ def, secrets }) => {
      const overwrite = choice.overwriteConnectorIds.includes(def.id);
      return installed(needs, def.id, () =>
        importConnector({ connectors: needs.connectors, secrets: needs.connectorSecrets }, def, secrets, { overwrite }),
      );
    });
  for (const task of made) await ensureTaskChat(needs, { ...place, task });
  return { tasks: made.map(({ id, name }) => ({ id, name })), connectors };
}

/** All or none: half a chain would be of no use. */
function createAll(
  tasks: TaskStore,
  { workspaceId, departmentId }: DepartmentPlace,
  superTasks: SuperTaskPackage,
): readonly WorkspaceTask[] {
  // From the keys of the package to the new ids. It serves three ends: linking the chain, taking
  // everything back after an error, and returning the tasks in the order of the package, since a
  // `Map` keeps the order of insertion.
  const made = new Map<string, string>();
  try {
    for (const { key, name, members, workflowDef, connectorIds } of superTasks.tasks) {
      const initial = { members, workflowDef: unpackWorkflow(workflowDef, Date.now()) };
      const task = tasks.createTask(workspaceId, departmentId, name, initial);
      // Noted before the task is changed further, so that an error in `change` takes this task
      // back too.
      made.set(key, task.id);
      if (connectorIds) tasks.change(task, { connectorIds });
    }
    // Only after the loop, because a task may depend on one that comes later in the list, and its
    // new id must be known by then.
    const chains = importedChainInfos(superTasks, made, genId('chain'));
    for (const [taskId, chain] of chains) tasks.setTaskChain(taskId, chain);
    return [...made.values()].map((id) => tasks.taskAt(workspaceId, departmentId, id));
  } catch (error) {
    for (const id of made.values()) tasks.deleteTask(workspaceId, departmentId, id);
    throw error;
  }
}

function unpackWorkflow({ triggers, ...workflow }: PackedWorkflow, now: number): WorkflowDefinition {
  // Approvals are removed before the confirmations are worked out, so these start from steps
  // without `autoApprove`. `origin` and `nodes` stand after the spread and therefore win over
  // fields of the same name in the package.
  const { workflow: asking } = autofixSideEffectConfirmations({
    id: genId('wf'),
    ...workflow,
    origin: { kind: FROM_PACKAGE },
    nodes: workflow.nodes.map(withoutApproval),
  });
  // A trigger that came with `enabled: true` ends up with `false`, as the field is written after
  // the spread. A workflow without triggers gets no `triggers` field.
  return {
    ...asking,
    ...(triggers && { triggers: triggers.map((trigger) => ({ ...trigger, enabled: false })) }),
    createdAt: now,
    updatedAt: now,
  };
}

/** Whoever wrote the file can't approve anything here. */
function withoutApproval(node: WorkflowNode): WorkflowNode {
  if (!node.config?.sideEffect) return node;
  // The rest of the side effect stays: `{ autoApprove: true, path: 'out' }` becomes `{ path: 'out'
  // }`. The node is copied, so the package itself keeps its value.
  const { autoApprove: _, ...sideEffect } = record(node.config.sideEffect);
  return { ...node, config: { ...node.config, sideEffect } };
}

/** The same order among the new tasks, by their ids. `made` has these by the keys of the package. */
export function importedChainInfos(
  { chain, tasks }: Pick<SuperTaskPackage, 'chain' | 'tasks'>,
  made: ReadonlyMap<string, string>,
  id: string,
): ReadonlyMap<string, TaskChain> {
  // A type guard, so that the code below can take `chain` apart without checking it again.
  const isStage = (task: PackagedTask): task is PackagedTask & Required<Pick<PackagedTask, 'chain'>> =>
    task.chain !== undefined;
  const stages = tasks.filter(isStage);
  // A single task has nothing to follow, so it comes in without a chain.
  if (stages.length < 2) return new Map();
  // `||` also passes over an empty title, in favour of the name of the first stage.
  const title = chain?.title || (stages[0]?.name ?? '');
  return new Map(
    stages.flatMap(({ key, chain: { index, dependsOn, manualStart } }) => {
      const taskId = made.get(key);
      // Keys without a new task are dropped: with only `k0` made, as `t1`, the keys `['k0', 'k7']`
      // become `['t1']`.
      const before = dependsOn.map((one) => made.get(one)).filter((one) => one !== undefined);
      const info = { id, title, index, total: stages.length, kind: 'super' as const, dependsOn: before };
      return taskId ? [[taskId, { ...info, ...(manualStart && { manualStart }) }]] : [];
    }),
  );
}

/** One that can't be installed leaves the others, and the tasks. */
function installed(
  { log }: Pick<ImportNeeds, 'log'>,
  id: string,
  install: () => ConnectorImport,
): ImportedTasks['connectors'][number] {
  try {
    return install();
  } catch (error) {
    // The log gets the plain message of the error, while the result carries the wording meant for
    // people.
    log.warn('workspace', '随任务导入的连接器没能安装', { id, error: messageOf(error) });
    return { id, status: 'failed', error: userFacingError(error) };
  }
}
