// The active account's workspaces, departments, tasks and templates, and the only way to change them. A change shows at once
// and is written a moment later. What `listWorkspaces` gave stays as it was then: ask again after a change.

import { CodedError } from '../../../base/codedError.ts';
import type { Log } from '../../../base/log/log.ts';
import { present } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { AccountScope } from '../../../core/accounts/accountScope.ts';
import { RunArchive } from '../runs/archive.ts';
import { normalizeRuns } from '../runs/settle.ts';
import {
  type ChainJob,
  genId,
  newGroupSessionId,
  type PublishedProcess,
  type RequirementChecklistRef,
  skeletonWorkflow,
  type TaskChain,
  type TaskDepartment,
  type TaskLocation,
  type TaskOrigin,
  type TaskTemplate,
  type TaskWorkspace,
  type WorkflowDefinition,
  type WorkspaceTask,
} from './task.ts';
import { TaskFile } from './taskFile.ts';
import { templateOf, workflowOfTemplate } from './templates.ts';
import { departmentIn, mapped, tasksIn, withTasks } from './tree.ts';

/**
 * Keeps the tree of workspaces as records that are replaced, not edited: a change builds new
 * records along its path and hands the whole new list to the `TaskFile` in one assignment. A
 * typical task edit looks the record up by its ids, then goes through `change` and `changeTasks`;
 * departments, templates and added or deleted tasks go through `#changeDepartment` or
 * `#changeDepartments`. Both ways get the file from `#current`, which opens another file and
 * archive when the account's path differs. `change` matches a task by identity, so callers must
 * bring the record that is in the tree now.
 */
export interface TaskStoreNeeds {
  readonly scope: Pick<AccountScope, 'accountPath'>;
  readonly log: Log;
  /**
   * Milliseconds, as `Date.now` gives them, which is also the default.
   */
  readonly now?: () => number;
}

export interface NewTask {
  readonly description?: string;
  readonly members?: readonly string[];
  /** Absent: the steps aren't known yet. */
  readonly workflowDef?: Readonly<WorkflowDefinition>;
  readonly origin?: TaskOrigin;
  readonly workFolderId?: string;
  readonly groupSessionId?: string;
  /** Gives it an id for its group's transcript where there is none. */
  readonly ensureGroupSession?: boolean;
}

export class TaskStore {
  readonly #needs: TaskStoreNeeds;
  readonly #now: () => number;
  /**
   * File and archive belong to the same account, so they are replaced together. Undefined until
   * the first call that needs them.
   */
  #open: { readonly file: TaskFile; readonly archive: RunArchive } | undefined;

  constructor(needs: TaskStoreNeeds) {
    this.#needs = needs;
    this.#now = needs.now ?? Date.now;
  }

  /** Where the older runs of its tasks lie. */
  get archive(): RunArchive {
    // Follows the active account, so ask again instead of holding on to it across a switch.
    return this.#current().archive;
  }

  listWorkspaces(): readonly TaskWorkspace[] {
    return this.#current().file.workspaces;
  }

  /** Ends when every change so far is on disk; fails when that can't be. */
  saved(): Promise<void> {
    // Speaks for the file of the account that is active at the time of the call.
    return this.#current().file.saved();
  }

  findTaskLocation(taskId: string): TaskLocation | undefined {
    // `tasksIn` yields one place at a time, so the walk stops at the first match.
    return tasksIn(this.listWorkspaces()).find(({ task }) => task.id === taskId);
  }

  /** The task with all three ids; fails when there is none. */
  taskAt(workspaceId: string, departmentId: string, taskId: string): WorkspaceTask {
    const department = this.#findDepartment(workspaceId, departmentId);
    // A missing workspace or department also ends here, so callers see TASK_NOT_FOUND whichever of
    // the three ids is wrong.
    return department?.tasks.find(({ id }) => id === taskId) ?? missingTask();
  }

  createWorkspace(name: string): TaskWorkspace {
    const workspace = { id: genId('ws'), name, departments: [], updatedAt: this.#now() };
    this.#current().file.workspaces = [...this.listWorkspaces(), workspace];
    return workspace;
  }

  createDepartment(workspaceId: string, name: string, description = ''): TaskDepartment {
    // `#changeDepartments` passes over an unknown workspace without a word. Without this check the
    // caller would get a department that is stored nowhere.
    if (!this.listWorkspaces().some(({ id }) => id === workspaceId)) {
      throw new CodedError('WORKSPACE_NOT_FOUND', t('工作区不存在: {workspaceId}', { workspaceId }));
    }
    const department = {
      id: genId('dept'),
      name: name.trim() || t('未命名部门'),
      description,
      tasks: [],
      templates: [],
    };
    this.#changeDepartments(workspaceId, (departments) => [...departments, department]);
    return department;
  }

  /** An empty name leaves the old one. */
  updateDepartment(
    workspaceId: string,
    departmentId: string,
    { name, description }: { readonly name?: string; readonly description?: string },
  ): TaskDepartment {
    // Only an absent description falls back to the old one; an empty one clears it. A name of
    // blanks counts as empty.
    return this.#changeDepartment(workspaceId, departmentId, (department) => ({
      ...department,
      name: name?.trim() || department.name,
      description: description ?? department.description,
    }));
  }

  /** With its tasks and templates. False when there is none. */
  deleteDepartment(workspaceId: string, departmentId: string): boolean {
    // Taken before the removal, because its task ids are still needed afterwards to remove their
    // archived runs.
    const department = this.#findDepartment(workspaceId, departmentId);
    if (!department) return false;
    this.#changeDepartments(workspaceId, (departments) => departments.filter(({ id }) => id !== departmentId));
    for (const { id } of department.tasks) this.archive.removeRunArchive(id);
    return true;
  }

  createTask(workspaceId: string, departmentId: string, name: string, initial: NewTask = {}): WorkspaceTask {
    const { description = '', workflowDef, origin, workFolderId, groupSessionId, ensureGroupSession } = initial;
    // Made ahead of the record, since the id of a new group session is derived from it.
    const id = genId('task');
    const named = name.trim() || t('未命名任务');
    // The workflow is cloned, so later edits by the caller don't reach the store. Members lose
    // their duplicates and keep their order; absent members give an empty list. A group session id
    // that was given wins over `ensureGroupSession`; with neither, the field is an empty string.
    return this.#addTask(workspaceId, departmentId, {
      id,
      name: named,
      ...(origin && { origin: { ...origin } }),
      ...(workFolderId && { workFolderId }),
      workflowDef: workflowDef
        ? structuredClone(workflowDef)
        : skeletonWorkflow(named, description.trim(), this.#now()),
      members: [...new Set(initial.members)],
      groupSessionId: groupSessionId || (ensureGroupSession ? newGroupSessionId(id) : ''),
    });
  }

  /** For a chat whose task is gone. Nothing when there is no such department. */
  restoreOrphanTask(
    workspaceId: string,
    departmentId: string,
    lost: Pick<WorkspaceTask, 'id'> & Partial<Pick<WorkspaceTask, 'name' | 'members' | 'groupSessionId'>>,
  ): WorkspaceTask | undefined {
    const department = this.#findDepartment(workspaceId, departmentId);
    const { id, name = '', members = [], groupSessionId = '' } = lost;
    const known = department?.tasks.find((task) => task.id === id);
    // Covers two cases: without the department `known` is undefined too, and a task that is still
    // there comes back untouched. Restoring the same id twice in one department therefore adds it
    // once.
    if (!department || known) return known;
    // Keeps the lost id instead of making a new one, so what refers to the task by id finds it
    // again.
    return this.#addTask(workspaceId, departmentId, {
      id,
      name: name.trim() || t('已恢复任务'),
      workflowDef: skeletonWorkflow(name || t('已恢复任务'), '', this.#now()),
      members: [...members],
      groupSessionId,
    });
  }

  createTaskFromTemplate(workspaceId: string, departmentId: string, name: string, templateId: string): WorkspaceTask {
    // `listTemplates` fails first when the department is missing, so TEMPLATE_NOT_FOUND means that
    // the department is there.
    const template = this.listTemplates(workspaceId, departmentId).find(({ id }) => id === templateId);
    if (!template) throw new CodedError('TEMPLATE_NOT_FOUND', t('模板不存在: {templateId}', { templateId }));
    // A copy with its own id and times, or undefined when the template has no workflow. In that
    // case the task gets no `workflowDef` field at all.
    const workflowDef = workflowOfTemplate(template, this.#now());
    return this.#addTask(workspaceId, departmentId, {
      id: genId('task'),
      name: name.trim() || t('未命名任务'),
      ...(workflowDef && { workflowDef }),
      members: [...template.members],
      groupSessionId: '',
    });
  }

  renameTask(workspaceId: string, departmentId: string, taskId: string, name: string): WorkspaceTask {
    const task = this.taskAt(workspaceId, departmentId, taskId);
    const named = name.trim();
    if (!named) throw new CodedError('TASK_NAME_MISSING', t('任务名不能为空'));
    const { workflowDef } = task;
    // The workflow carries the name as well, so both are changed in one write and can't drift
    // apart here.
    return this.change(task, {
      name: named,
      ...(workflowDef && { workflowDef: { ...workflowDef, name: named, updatedAt: this.#now() } }),
    });
  }

  /** Into another department, of any workspace, in one write. */
  moveTask(taskId: string, departmentId: string): WorkspaceTask {
    const from = this.findTaskLocation(taskId) ?? missingTask();
    const workspaces = this.listWorkspaces();
    // Must come before the tree is built: with an unknown target, `withMoved` would take the task
    // out of its old department and put it nowhere.
    if (!departmentIn(workspaces, departmentId)) missingDepartment(departmentId);
    // Nothing to write. Going on would also add the task a second time, because `withMoved` tests
    // for the target first and never reaches the removal.
    if (from.departmentId === departmentId) return from.task;
    // The task names its own department, so that field has to move along with it.
    const moved = { ...from.task, departmentId, updatedAt: this.#now() };
    const withMoved = (department: TaskDepartment): TaskDepartment => {
      if (department.id === departmentId) return { ...department, tasks: [...department.tasks, moved] };
      if (department.id !== from.departmentId) return department;
      return { ...department, tasks: department.tasks.filter(({ id }) => id !== taskId) };
    };
    // Adding and removing happen in one pass and one assignment, so no tree in between lacks the
    // task or has it twice.
    this.#current().file.workspaces = mapped(workspaces, (workspace) => {
      const departments = mapped(workspace.departments, withMoved);
      // `mapped` gives the same list back when neither department lies in this workspace, which
      // then keeps its time. A move between two workspaces stamps both.
      if (departments === workspace.departments) return workspace;
      return { ...workspace, departments, updatedAt: this.#now() };
    });
    return moved;
  }

  setTaskAgentMode(
    workspaceId: string,
    departmentId: string,
    taskId: string,
    agentMode: NonNullable<WorkflowDefinition['agentMode']>,
  ): WorkspaceTask {
    const task = this.taskAt(workspaceId, departmentId, taskId);
    // Spreading an absent workflow would store one that has only a mode and a time, without any
    // steps.
    if (!task.workflowDef) {
      throw new CodedError('TASK_WITHOUT_WORKFLOW', t('这个任务还没有工作流，生成后再选执行方式'));
    }
    return this.change(task, { workflowDef: { ...task.workflowDef, agentMode, updatedAt: this.#now() } });
  }

  /** The store keeps a copy of the workflow. */
  setTaskWorkflow(
    workspaceId: string,
    departmentId: string,
    taskId: string,
    workflowDef: Readonly<WorkflowDefinition>,
    members: readonly string[],
    { clearRuns = false } = {},
  ): WorkspaceTask {
    const task = this.taskAt(workspaceId, departmentId, taskId);
    // The archive and the two run fields below are cleared together; otherwise the task would
    // still point to archived runs that are gone, or the archive would keep runs of the old
    // workflow.
    if (clearRuns) this.archive.removeRunArchive(taskId);
    return this.change(task, {
      workflowDef: structuredClone(workflowDef),
      members: [...new Set(members)],
      ...(clearRuns && { runs: [], archivedRuns: undefined }),
    });
  }

  setTaskGroupSession(workspaceId: string, departmentId: string, taskId: string, groupSessionId: string): void {
    this.change(this.taskAt(workspaceId, departmentId, taskId), { groupSessionId });
  }

  setTaskRequirementChecklistRef(
    workspaceId: string,
    departmentId: string,
    taskId: string,
    reference: RequirementChecklistRef,
  ): void {
    const task = this.taskAt(workspaceId, departmentId, taskId);
    // A shallow copy, so the caller's object can change later without changing the task.
    this.change(task, { requirementChecklistRef: { ...reference } });
  }

  setTaskPublishedProcess(
    workspaceId: string,
    departmentId: string,
    taskId: string,
    { id, version, sig }: Omit<PublishedProcess, 'publishedAt'>,
  ): WorkspaceTask {
    const task = this.taskAt(workspaceId, departmentId, taskId);
    // The fields are picked one by one, so nothing else that the caller's object holds is stored.
    // The time comes from the store's clock.
    return this.change(task, { publishedProcess: { id, version, sig, publishedAt: this.#now() } });
  }

  /** In Orvel. It doesn't count as a change of the task. */
  setTaskSpendLimit(
    workspaceId: string,
    departmentId: string,
    taskId: string,
    spendLimitOrvel: number | undefined,
  ): WorkspaceTask {
    const task = this.taskAt(workspaceId, departmentId, taskId);
    // The same limit again, or none where there was none, causes no write.
    if (task.spendLimitOrvel === spendLimitOrvel) return task;
    const changed = present({ ...task, spendLimitOrvel });
    const { file } = this.#current();
    // Goes round `change`, which would stamp the task, and gives `withTasks` no time, so the
    // workspace keeps its own as well.
    file.workspaces = withTasks(file.workspaces, (one) => (one === task ? changed : one));
    return changed;
  }

  /** For all stages of its chain. Null takes a choice back; absent leaves it. */
  setTaskRunSettings(
    workspaceId: string,
    departmentId: string,
    taskId: string,
    patch: { readonly outputFolderId?: string | null; readonly connectorIds?: readonly string[] | null },
  ): WorkspaceTask {
    const task = this.taskAt(workspaceId, departmentId, taskId);
    const chainId = task.chain?.id;
    // Only fields present in the patch get a key here. `{ outputFolderId: null }` gives `{
    // outputFolderId: undefined }`, which `present` then removes, while `connectorIds` stays
    // untouched. An empty folder id also takes the choice back, but an empty connector list is
    // kept as a choice of none.
    const fields = {
      ...(patch.outputFolderId !== undefined && { outputFolderId: patch.outputFolderId || undefined }),
      ...(patch.connectorIds !== undefined && {
        connectorIds: patch.connectorIds ? [...patch.connectorIds] : undefined,
      }),
    };
    // Read once, so all stages of the chain get the same time.
    const updatedAt = this.#now();
    // The test of `chainId` matters: two tasks without a chain both have undefined there, and
    // comparing those alone would change every task outside a chain.
    this.changeTasks((one) =>
      one === task || (chainId && one.chain?.id === chainId) ? present({ ...one, ...fields, updatedAt }) : one,
    );
    // `task` is the record from before the change, so the new one is looked up.
    return this.taskAt(workspaceId, departmentId, taskId);
  }

  /** Without jobs, those of the chain stay. */
  setTaskChain(taskId: string, chain: TaskChain, jobs?: readonly ChainJob[]): void {
    const task = this.findTaskLocation(taskId)?.task ?? missingTask();
    const chainCronMembers = jobs?.map((job) => ({ ...job, chain: { ...job.chain } }));
    // Absent jobs leave the key out, and `change` keeps the old list. An empty list does replace
    // it.
    this.change(task, { chain: { ...chain }, ...(chainCronMembers && { chainCronMembers }) });
  }

  /** As if it had never run. */
  resetTask(workspaceId: string, departmentId: string, taskId: string): WorkspaceTask {
    const task = this.taskAt(workspaceId, departmentId, taskId);
    this.archive.removeRunArchive(taskId);
    // An empty group session id cuts the tie to the former transcript, along with the runs kept in
    // the task and in the archive.
    return this.change(task, { runs: [], archivedRuns: undefined, groupSessionId: '' });
  }

  /** False when there is none. */
  deleteTask(workspaceId: string, departmentId: string, taskId: string): boolean {
    const department = this.#findDepartment(workspaceId, departmentId);
    // Covers a missing department too, for which `#changeDepartment` would throw instead of giving
    // false.
    if (!department?.tasks.some(({ id }) => id === taskId)) return false;
    this.#changeDepartment(workspaceId, departmentId, ({ tasks, ...others }) => ({
      ...others,
      tasks: tasks.filter(({ id }) => id !== taskId),
    }));
    this.archive.removeRunArchive(taskId);
    return true;
  }

  saveTemplateFromTask(workspaceId: string, departmentId: string, taskId: string, name: string): TaskTemplate {
    // Fails with DEPARTMENT_NOT_FOUND before the task is looked for. The template is stored in the
    // same department as its task.
    const department = this.#department(workspaceId, departmentId);
    const task = department.tasks.find(({ id }) => id === taskId) ?? missingTask();
    const template = templateOf(task, name, this.#now());
    this.#changeDepartment(workspaceId, departmentId, ({ templates, ...others }) => ({
      ...others,
      templates: [...templates, template],
    }));
    return template;
  }

  listTemplates(workspaceId: string, departmentId: string): readonly TaskTemplate[] {
    return this.#department(workspaceId, departmentId).templates;
  }

  /** False when there is none. */
  deleteTemplate(workspaceId: string, departmentId: string, templateId: string): boolean {
    // False is for the template alone: a missing department makes `listTemplates` throw.
    if (!this.listTemplates(workspaceId, departmentId).some(({ id }) => id === templateId)) return false;
    this.#changeDepartment(workspaceId, departmentId, ({ templates, ...others }) => ({
      ...others,
      templates: templates.filter(({ id }) => id !== templateId),
    }));
    return true;
  }

  /** For those who keep a part of a task, such as its runs. A field that is there without a value is removed. */
  change(task: WorkspaceTask, fields: Partial<Omit<WorkspaceTask, 'id' | 'updatedAt'>>): WorkspaceTask {
    const changed = present({ ...task, ...fields, updatedAt: this.#now() });
    // Compares records, not ids. A record fetched before an earlier change of the same task
    // matches nothing, and the tree stays as it is; for a second change, pass on the record that
    // the first one returned.
    this.changeTasks((one) => (one === task ? changed : one));
    return changed;
  }

  /** Each task becomes what `change` gives, in one write. */
  changeTasks(change: (task: WorkspaceTask) => WorkspaceTask): void {
    const { file } = this.#current();
    const { workspaces } = file;
    const changed = withTasks(workspaces, change, this.#now());
    // `withTasks` gives the same tree back when each task came back as the same record. Skipping
    // the assignment then avoids a needless write.
    if (changed !== workspaces) file.workspaces = changed;
  }

  #addTask(
    workspaceId: string,
    departmentId: string,
    fields: Omit<WorkspaceTask, 'departmentId' | 'runs' | 'createdAt' | 'updatedAt'>,
  ): WorkspaceTask {
    // One reading for both times, so a new task has equal `createdAt` and `updatedAt`.
    const now = this.#now();
    const task = { ...fields, departmentId, runs: [], createdAt: now, updatedAt: now };
    this.#changeDepartment(workspaceId, departmentId, (department) => ({
      ...department,
      tasks: [...department.tasks, task],
    }));
    return task;
  }

  #findDepartment(workspaceId: string, departmentId: string): TaskDepartment | undefined {
    const workspace = this.listWorkspaces().find(({ id }) => id === workspaceId);
    return workspace?.departments.find(({ id }) => id === departmentId);
  }

  #department(workspaceId: string, departmentId: string): TaskDepartment {
    return this.#findDepartment(workspaceId, departmentId) ?? missingDepartment(departmentId);
  }

  #changeDepartment(
    workspaceId: string,
    departmentId: string,
    change: (department: TaskDepartment) => TaskDepartment,
  ): TaskDepartment {
    // Runs once, ahead of the pass over the tree, so the record returned is the one that was put
    // in. An unknown department throws here, before anything is assigned.
    const changed = change(this.#department(workspaceId, departmentId));
    this.#changeDepartments(workspaceId, (departments) =>
      mapped(departments, (one) => (one.id === departmentId ? changed : one)),
    );
    return changed;
  }

  #changeDepartments(
    workspaceId: string,
    change: (departments: readonly TaskDepartment[]) => readonly TaskDepartment[],
  ): void {
    const { file } = this.#current();
    // The matching workspace is replaced and stamped even if `change` gives the same list. With no
    // match the tree stays the same, so callers check the ids first.
    file.workspaces = mapped(file.workspaces, (workspace) =>
      workspace.id === workspaceId
        ? { ...workspace, departments: change(workspace.departments), updatedAt: this.#now() }
        : workspace,
    );
  }

  /** Of the active account. */
  #current() {
    const { scope, log } = this.#needs;
    // Asked on each call, because the path is how a switch of account is noticed.
    const path = scope.accountPath('workspaces.json');
    if (this.#open?.file.path !== path) {
      const archive = new RunArchive(scope.accountPath('workspace-run-archive'), log);
      // Runs are normalized before those over the limit go to the archive. No time is passed, so
      // settling doesn't make a workspace look newly changed.
      const settle = (workspaces: readonly TaskWorkspace[]) =>
        withTasks(workspaces, (task) => archive.archiveOverflowRuns(normalizeRuns(task)));
      this.#open = { file: new TaskFile(path, { log, settle }), archive };
    }
    return this.#open;
  }
}

/**
 * The return type `never` lets it stand after `??`, leaving the found value's type without
 * undefined.
 */
export function missingDepartment(departmentId: string): never {
  throw new CodedError('DEPARTMENT_NOT_FOUND', t('部门不存在: {departmentId}', { departmentId }));
}

export function missingTask(): never {
  throw new CodedError('TASK_NOT_FOUND', t('找不到这个任务，它可能已被删除，请刷新后重试'));
}
