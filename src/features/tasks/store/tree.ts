// Workspaces as one tree: where a task lies in it, and the tree with a change. What doesn't change stays the same record.

import type { TaskLocation, TaskWorkspace, WorkspaceTask } from './task.ts';

type Tree = readonly TaskWorkspace[];

export function* tasksIn(workspaces: Tree): Generator<TaskLocation> {
  for (const { id: workspaceId, departments } of workspaces) {
    for (const { id: departmentId, tasks } of departments) {
      for (const task of tasks) yield { workspaceId, departmentId, task };
    }
  }
}

/** A department and where it lies; nothing when it is gone. */
export function departmentIn(workspaces: Tree, departmentId: string) {
  for (const { id: workspaceId, departments } of workspaces) {
    const department = departments.find(({ id }) => id === departmentId);
    if (department) return { workspaceId, departmentId, department };
  }
  return undefined;
}

/** Each task becomes what `change` gives. With a time, so does the last change of its workspace. */
export const withTasks = (workspaces: Tree, change: (task: WorkspaceTask) => WorkspaceTask, updatedAt?: number): Tree =>
  mapped(workspaces, (workspace) => {
    const departments = mapped(workspace.departments, (department) => {
      const tasks = mapped(department.tasks, change);
      return tasks === department.tasks ? department : { ...department, tasks };
    });
    if (departments === workspace.departments) return workspace;
    return { ...workspace, departments, updatedAt: updatedAt ?? workspace.updatedAt };
  });

/** The same list when nothing in it changed. */
export function mapped<Item>(items: readonly Item[], change: (item: Item) => Item): readonly Item[] {
  const changed = items.map((item) => change(item));
  return changed.some((item, index) => item !== items[index]) ? changed : items;
}

/** Of workspaces, departments, tasks and templates. */
export const allIds = (workspaces: Tree): ReadonlySet<string> =>
  new Set(
    workspaces.flatMap(({ id, departments }) => [
      id,
      ...departments.flatMap(({ id, tasks, templates }) => [id, ...[...tasks, ...templates].map((item) => item.id)]),
    ]),
  );

/** The stored tree with what is in the other one and wasn't there before. */
export function withAdded(stored: Tree, other: Tree, idsBefore: ReadonlySet<string>): Tree {
  const merge = <Item extends { readonly id: string }>(
    items: readonly Item[],
    others: readonly Item[],
    join: (item: Item, same: Item) => Item = (item) => item,
  ): readonly Item[] => {
    const known = new Set(items.map(({ id }) => id));
    const added = others.filter(({ id }) => !known.has(id) && !idsBefore.has(id));
    const byId = new Map(others.map((other) => [other.id, other]));
    const joined = mapped(items, (item) => {
      const same = byId.get(item.id);
      return same ? join(item, same) : item;
    });
    return added.length > 0 ? [...joined, ...added] : joined;
  };
  return merge(stored, other, (workspace, same) => {
    const departments = merge(workspace.departments, same.departments, (department, same) => {
      const tasks = merge(department.tasks, same.tasks);
      const templates = merge(department.templates, same.templates);
      const isSame = tasks === department.tasks && templates === department.templates;
      return isSame ? department : { ...department, tasks, templates };
    });
    return departments === workspace.departments ? workspace : { ...workspace, departments };
  });
}
