// What pages ask of workspaces and their tasks.

import { CodedError } from '../../../base/codedError.ts';
import { list, number, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import { oneOf, validatePayload } from '../../../bridge/payloadChecks.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import { type CascadeNeeds, deleteTasksWithCascade, removeFromStore } from '../deletion/cascade.ts';
import { deleteTaskChain } from '../deletion/chain.ts';
import { resetTaskAndPurge } from '../deletion/reset.ts';
import { withRecentRuns } from '../runs/pages.ts';
import type { TaskRunControl } from '../runs/runControl.ts';
import { missingDepartment, missingTask, type TaskStore } from '../store/taskStore.ts';
import { departmentIn } from '../store/tree.ts';
import {
  createTaskFromTemplate,
  createWorkspaceTaskWithConversation,
  type TaskCreationNeeds,
  usualDepartment,
} from './create.ts';
import { lastChanged, lookupWorkspaceTask } from './lookup.ts';
import { type ManagingNeeds, moveTask, renameTask, setTaskWorkflow } from './manage.ts';
import { type PromotionNeeds, promoteToProcess } from './promote.ts';
import { type RunStartNeeds, startTask } from './start.ts';
import { summarizeWorkspaceTree } from './treeSummary.ts';

export interface WorkspaceLookupNeeds {
  readonly tasks: Pick<TaskStore, 'listWorkspaces' | 'archive'>;
}

/**
 * These two handlers only read, so they ask for far less of the store than the ones registered by
 * registerWorkspaceHandlers.
 */
export function registerWorkspaceLookupHandlers({ handle }: Registrar, { tasks }: WorkspaceLookupNeeds): void {
  handle('WORKSPACE_TREE_SUMMARY', ({ words, limit, chainId }) => {
    // Fields from a page are loose and are converted before use. Without a usable limit the
    // fallback is infinity, which makes the slice in lastChanged keep every task.
    const filter = { words: text(words), limit: number(limit, Number.POSITIVE_INFINITY), chainId: text(chainId) };
    return summarizeWorkspaceTree(lastChanged(tasks.listWorkspaces(), filter));
  });
  handle('WORKSPACE_TASK_GET', (query) => getTask(tasks, query));
}

/**
 * The ids are made strings first, since lookupWorkspaceTask takes an empty one as not asked for.
 */
function getTask(tasks: WorkspaceLookupNeeds['tasks'], sent: Sent<'WORKSPACE_TASK_GET'>) {
  const query = {
    workspaceId: text(sent.workspaceId),
    departmentId: text(sent.departmentId),
    taskId: text(sent.taskId),
    groupSessionId: text(sent.groupSessionId),
    runId: text(sent.runId),
  };
  const found = lookupWorkspaceTask(tasks.listWorkspaces(), query);
  // A miss goes back to the page as an ordinary answer that says what was missing, not as an
  // error.
  if ('missing' in found) return found;
  // The run id goes along with the found task so that withRecentRuns knows which run was asked
  // for. Paging details stay undefined when none were sent, instead of becoming an empty record.
  return withRecentRuns(found, { runId: query.runId, runs: sent.runs ? record(sent.runs) : undefined }, tasks.archive);
}

/**
 * The parts each declare their own narrow slice of these three fields. They are left out of the
 * intersection and declared once below, wide enough for all, so the same needs object can be
 * handed to every command.
 */
export interface WorkspaceHandlersNeeds
  extends Omit<
    CascadeNeeds & ManagingNeeds & PromotionNeeds & RunStartNeeds & TaskCreationNeeds,
    'tasks' | 'conversations' | 'runs'
  > {
  readonly tasks: TaskStore;
  readonly conversations: CascadeNeeds['conversations'] &
    ManagingNeeds['conversations'] &
    TaskCreationNeeds['conversations'];
  readonly runs: TaskRunControl;
}

export function registerWorkspaceHandlers({ handle }: Registrar, needs: WorkspaceHandlersNeeds): void {
  const { tasks } = needs;
  // Finds the place of a task from its id alone, so pages needn't know it. It looks in the store
  // on each call, as a task may have moved since the page was drawn.
  const locate = (taskId: unknown) => tasks.findTaskLocation(text(taskId)) ?? missingTask();
  const department = (departmentId: unknown) =>
    departmentIn(tasks.listWorkspaces(), text(departmentId)) ?? missingDepartment(text(departmentId));

  handle('WORKSPACE_CREATE', ({ name }) => ({ id: tasks.createWorkspace(named(name)).id }));
  handle('WORKSPACE_DEPARTMENT_CREATE', ({ workspaceId, name, description }) => {
    // The workspace that was sent wins, then the first existing one; only when there is neither is
    // one made. An id that was sent isn't looked up here but goes to createDepartment as it is.
    const known = text(workspaceId) || tasks.listWorkspaces()[0]?.id;
    const { id } = known ? { id: known } : tasks.createWorkspace(t('我的工作区'));
    return { id: tasks.createDepartment(id, named(name), text(description)).id };
  });
  handle('WORKSPACE_DEPARTMENT_UPDATE', ({ departmentId, name, description }) => {
    const place = department(departmentId);
    // Only fields that were sent become changes. An absent name leaves the old one alone, while an
    // empty description is a change like another.
    const changes = {
      ...(name !== undefined && { name: text(name) }),
      ...(description !== undefined && { description: text(description) }),
    };
    return { id: tasks.updateDepartment(place.workspaceId, place.departmentId, changes).id };
  });
  handle('WORKSPACE_DEPARTMENT_DELETE', (asked) => {
    const { workspaceId, departmentId } = department(asked.departmentId);
    // A function and not a value, because the department is read a second time once the tasks have
    // been stopped. A department that has gone by then counts as having no tasks.
    const idsOfTasks = () =>
      departmentIn(tasks.listWorkspaces(), departmentId)?.department.tasks.map(({ id }) => id) ?? [];
    // The tasks as they are at the start; only these are deleted. If this holds a and b, and c has
    // joined by the time the callback runs, a and b are removed and the department stays with c.
    const ids = idsOfTasks();
    return deleteTasksWithCascade(needs, ids, () => {
      // A task that joined it while others were being stopped stays, and so does the department.
      if (idsOfTasks().some((id) => !ids.includes(id))) return removeFromStore(needs, ids);
      // The callback answers with the ids that really went, so a department that couldn't be
      // deleted yields an empty list.
      return tasks.deleteDepartment(workspaceId, departmentId) ? ids : [];
    });
  });

  handle('WORKSPACE_TEMPLATE_LIST', ({ departmentId }) => {
    const place = department(departmentId);
    // Pages get the id and name only, not the whole template.
    return tasks.listTemplates(place.workspaceId, place.departmentId).map(({ id, name }) => ({ id, name }));
  });
  handle('WORKSPACE_TEMPLATE_SAVE', ({ taskId, name }) => {
    const { workspaceId, departmentId, task } = locate(taskId);
    const template = tasks.saveTemplateFromTask(workspaceId, departmentId, task.id, text(name));
    return { id: template.id, name: template.name };
  });
  handle('WORKSPACE_TEMPLATE_DELETE', ({ departmentId, templateId }) => {
    const place = department(departmentId);
    return { ok: tasks.deleteTemplate(place.workspaceId, place.departmentId, text(templateId)) };
  });
  handle('WORKSPACE_CHAIN_DELETE', ({ chainId }) => deleteTaskChain(needs, text(chainId)));

  // Without a department the task goes to the usual one, which may be made on the way. A workflow
  // or an origin in the payload isn't passed on, so a task made here begins without steps.
  handle('WORKSPACE_TASK_CREATE', ({ departmentId, name, description, members }) =>
    createWorkspaceTaskWithConversation(needs, {
      ...(text(departmentId) ? department(departmentId) : usualDepartment(tasks)),
      name: named(name),
      description: text(description),
      members: list(members).filter((member) => typeof member === 'string'),
    }),
  );
  handle('WORKSPACE_TASK_CREATE_FROM_TEMPLATE', (payload) => {
    const required = { ...ofDepartment, name: 'string', templateId: 'string' } as const;
    // Once this has passed, the fields are known to be strings and are used directly, without the
    // conversion other handlers need.
    validatePayload(payload, 'WORKSPACE_TASK_CREATE_FROM_TEMPLATE', required);
    return createTaskFromTemplate(needs, payload, payload.name, payload.templateId);
  });
  handle('WORKSPACE_TASK_RENAME', ({ taskId, name }) => renameTask(needs, text(taskId), text(name)));
  handle('WORKSPACE_TASK_MOVE', ({ taskId, departmentId }) => moveTask(needs, text(taskId), text(departmentId)));
  handle('WORKSPACE_TASK_DELETE', ({ taskId }) => deleteTasksWithCascade(needs, [text(taskId)]));
  handle('WORKSPACE_TASK_RESET', async ({ taskId }) => {
    const { workspaceId, departmentId, task } = locate(taskId);
    // Awaited so that the page hears of success only after the reset is through, and of a failure
    // as an error.
    await resetTaskAndPurge(needs, workspaceId, departmentId, task.id);
    return { ok: true };
  });
  handle('WORKSPACE_TASK_MODE_SET', ({ taskId, agentMode }) => {
    const { workspaceId, departmentId, task } = locate(taskId);
    // The mode is checked against the three known values before the store is called, so an unknown
    // one changes nothing.
    tasks.setTaskAgentMode(workspaceId, departmentId, task.id, oneOf(['single', 'multi', 'auto'], agentMode));
    return { ok: true };
  });
  // Only a literal true clears the runs; a 1 or a string keeps them. The workflow and members go
  // on unconverted because setTaskWorkflow checks them itself.
  handle('WORKSPACE_TASK_WORKFLOW_SET', ({ taskId, workflowDef, members, clearRuns }) =>
    setTaskWorkflow(needs, text(taskId), { workflowDef, members, clearRuns: clearRuns === true }),
  );

  handle('WORKSPACE_TASK_RUN_START', (payload) => {
    validatePayload(payload, 'WORKSPACE_TASK_RUN_START', { ...ofTask, triggerMessage: 'string' });
    const { workspaceId, departmentId, taskId, triggerMessage } = payload;
    const requestId = text(payload.requestId);
    // Built field by field, so nothing else in the payload reaches the run. An empty request id is
    // left out instead of being sent as a blank one.
    const request = { workspaceId, departmentId, taskId, triggerMessage, ...(requestId && { requestId }) };
    return startTask(needs, request);
  });
  handle('WORKSPACE_TASK_PROMOTE_PROCESS', (payload) => {
    validatePayload(payload, 'WORKSPACE_TASK_PROMOTE_PROCESS', ofTask);
    // The whole place is required of the page, but only the task id is used: promoteToProcess
    // finds the place again by itself.
    return promoteToProcess(needs, payload.taskId);
  });
}

/**
 * The literal types are what lets validatePayload narrow a payload. These constants stand below
 * the handlers that use them, which works because the handlers are registered only after the
 * module has loaded.
 */
const ofDepartment = { workspaceId: 'string', departmentId: 'string' } as const;
const ofTask = { ...ofDepartment, taskId: 'string' } as const;

/**
 * Gives the name without outer spaces, or throws when nothing is left, so a name of three spaces
 * is refused like a missing one.
 */
function named(name: unknown): string {
  const trimmed = text(name).trim();
  if (trimmed) return trimmed;
  throw new CodedError('NAME_MISSING', t('请先写一个名称'));
}
