// Templates: tasks to make others of. Each side has a workflow of its own, so later edits of one leave the other alone.

import { t } from '../../../base/texts/translate.ts';
import { genId, type TaskTemplate, type WorkspaceTask } from './task.ts';

export const templateOf = ({ workflowDef, members }: WorkspaceTask, name: string, now: number): TaskTemplate => ({
  id: genId('tpl'),
  name: name.trim() || t('未命名模板'),
  ...(workflowDef && { workflowDef: structuredClone(workflowDef) }),
  members: [...members],
  createdAt: now,
});

export const workflowOfTemplate = ({ workflowDef }: TaskTemplate, now: number): WorkspaceTask['workflowDef'] =>
  workflowDef && { ...structuredClone(workflowDef), id: genId('wf'), createdAt: now, updatedAt: now };
