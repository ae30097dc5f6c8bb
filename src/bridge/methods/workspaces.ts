// Work folders and the tasks of workspaces.

import {
  ask,
  copied,
  copiedOrEmpty,
  fieldAndMore,
  fields,
  hear,
  type MethodGroup,
  paid,
  planned,
  unchanged,
  unchangedOrEmpty,
} from './row.ts';

export const workFolder = {
  list: ask('WORK_FOLDER_LIST'),
  onChanged: hear('WORK_FOLDER_CHANGED'),
  getActive: ask('WORK_FOLDER_GET_ACTIVE'),
  setActive: ask('WORK_FOLDER_SET_ACTIVE', fields('id')),
  pick: ask('WORK_FOLDER_PICK', unchangedOrEmpty),
  create: ask('WORK_FOLDER_CREATE', unchanged),
  register: ask('WORK_FOLDER_REGISTER', unchanged),
  rebind: ask('WORK_FOLDER_REBIND', fields('id')),
  rename: ask('WORK_FOLDER_RENAME', fields('id', 'name')),
  importFiles: ask('WORK_FOLDER_IMPORT_FILES', fields('id')),
  remove: ask('WORK_FOLDER_REMOVE', fieldAndMore('id')),
  reveal: ask('WORK_FOLDER_REVEAL', unchanged),
  bind: ask('WORK_FOLDER_BIND', fields('conversationId', 'workFolderId')),
} satisfies MethodGroup;

export const workspaceMethods = {
  workspaceTreeSummary: ask('WORKSPACE_TREE_SUMMARY', copiedOrEmpty),
  workspaceTaskGet: ask('WORKSPACE_TASK_GET', copied),
  workspaceTaskCreateFromTemplate: planned.ask('WORKSPACE_TASK_CREATE_FROM_TEMPLATE', copied),
  workspaceTaskSettingsGet: ask('WORKSPACE_TASK_SETTINGS_GET', fields('taskId')),
  workspaceTaskSettingsSet: ask('WORKSPACE_TASK_SETTINGS_SET', copied),
  workspaceTaskRunStart: paid(planned.ask('WORKSPACE_TASK_RUN_START', copied)),
  workspaceTaskRunVerdictGet: planned.ask('WORKSPACE_TASK_RUN_VERDICT_GET', copied),
  workspaceTaskPromoteProcess: planned.ask('WORKSPACE_TASK_PROMOTE_PROCESS', copied),
  workspaceTaskRequirementsGet: planned.ask('WORKSPACE_TASK_REQUIREMENTS_GET', fields('taskId', 'includeSource')),
  workspaceTaskRequirementsUpdate: planned.ask('WORKSPACE_TASK_REQUIREMENTS_UPDATE', copied),
  workspaceTaskExport: planned.ask('WORKSPACE_TASK_EXPORT', copied),
  workspaceTaskImportInspect: planned.ask('WORKSPACE_TASK_IMPORT_INSPECT', copiedOrEmpty),
  workspaceTaskImport: planned.ask('WORKSPACE_TASK_IMPORT', copied),
  onWorkspaceTaskRunEvent: planned.hear('WORKSPACE_TASK_RUN_EVENT'),
} satisfies MethodGroup;
