// Reads what was stored. Unknown fields stay; entries without an id can't be found by anybody and are left out.

import { isRecord, type Loose, list, number, present, text } from '../../../base/loose.ts';
import type { WorkflowDefinition } from '../../workflow/document/definition.ts';
import { storedRuns } from '../runs/runRecord.ts';
import type { TaskDepartment, TaskTemplate, TaskWorkspace, WorkspaceTask } from './task.ts';

export function workspacesOf(stored: unknown): readonly TaskWorkspace[] {
  // TaskFile catches this and sets the file aside. An empty list instead would pass for a good
  // read, and the next save would replace the content.
  if (!Array.isArray(stored)) throw new Error('not a workspace array');
  return stored.filter(hasId).map((workspace) => ({
    ...workspace,
    name: text(workspace.name),
    departments: list(workspace.departments).filter(hasId).map(departmentOf),
    updatedAt: number(workspace.updatedAt),
  }));
}

const departmentOf = (stored: Stored): TaskDepartment => ({
  ...stored,
  name: text(stored.name),
  description: text(stored.description),
  tasks: list(stored.tasks)
    .filter(hasId)
    .map((task) => taskOf(task, stored.id)),
  templates: list(stored.templates).filter(hasId).map(templateOf),
});

/**
 * The department that holds the task decides `departmentId`, whatever the record says: the fields
 * after the spread win. One stored run may give no record at all, hence `flatMap`.
 */
const taskOf = (stored: Stored, departmentId: string): WorkspaceTask =>
  present({
    ...stored,
    name: text(stored.name),
    departmentId,
    workflowDef: workflowOf(stored.workflowDef),
    members: membersOf(stored),
    groupSessionId: text(stored.groupSessionId),
    runs: list(stored.runs).flatMap(storedRuns),
    createdAt: number(stored.createdAt),
    updatedAt: number(stored.updatedAt),
  });

const templateOf = (stored: Stored): TaskTemplate =>
  present({
    ...stored,
    name: text(stored.name),
    workflowDef: workflowOf(stored.workflowDef),
    members: membersOf(stored),
    createdAt: number(stored.createdAt),
  });

/**
 * Only the nodes are looked at, and those without an id go. The cast vouches for the other fields,
 * which pass unchecked.
 */
const workflowOf = (stored: unknown): WorkflowDefinition | undefined =>
  isRecord(stored)
    ? ({ ...stored, nodes: list(stored.nodes).filter(hasId) } as unknown as WorkflowDefinition)
    : undefined;

/**
 * A missing list gives an empty one, and entries that aren't strings are dropped.
 */
const membersOf = ({ members }: Stored): readonly string[] =>
  list(members).filter((member) => typeof member === 'string');

type Stored = Loose & { readonly id: string };
/**
 * Used at every level, from workspaces down to workflow nodes. An empty id counts as none.
 */
const hasId = (value: unknown): value is Stored => isRecord(value) && text(value.id) !== '';
