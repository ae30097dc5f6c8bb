// Work folders and the tasks of workspaces.

export const WORKSPACE_CHANNELS = {
  WORK_FOLDER_LIST: 'work-folder:list',
  WORK_FOLDER_GET_ACTIVE: 'work-folder:get-active',
  WORK_FOLDER_SET_ACTIVE: 'work-folder:set-active',
  WORK_FOLDER_PICK: 'work-folder:pick',
  WORK_FOLDER_CREATE: 'work-folder:create',
  WORK_FOLDER_REGISTER: 'work-folder:register',
  WORK_FOLDER_REBIND: 'work-folder:rebind',
  WORK_FOLDER_RENAME: 'work-folder:rename',
  WORK_FOLDER_IMPORT_FILES: 'work-folder:import-files',
  WORK_FOLDER_REMOVE: 'work-folder:remove',
  WORK_FOLDER_REVEAL: 'work-folder:reveal',
  WORK_FOLDER_BIND: 'work-folder:bind',
  WORKSPACE_TREE_SUMMARY: 'workspace:tree-summary',
  WORKSPACE_TASK_GET: 'workspace-task:get',
  WORKSPACE_TASK_CREATE_FROM_TEMPLATE: 'workspace-task:create-from-template',
  WORKSPACE_TASK_SETTINGS_GET: 'workspace-task:settings-get',
  WORKSPACE_TASK_SETTINGS_SET: 'workspace-task:settings-set',
  WORKSPACE_TASK_RUN_START: 'workspace-task:run-start',
  WORKSPACE_TASK_RUN_VERDICT_GET: 'workspace-task:run-verdict-get',
  WORKSPACE_TASK_PROMOTE_PROCESS: 'workspace-task:promote-process',
  WORKSPACE_TASK_REQUIREMENTS_GET: 'workspace-task:requirements-get',
  WORKSPACE_TASK_REQUIREMENTS_UPDATE: 'workspace-task:requirements-update',
  WORKSPACE_TASK_EXPORT: 'workspace-task:export',
  WORKSPACE_TASK_IMPORT_INSPECT: 'workspace-task:import-inspect',
  WORKSPACE_TASK_IMPORT: 'workspace-task:import',

  // pushed to pages
  WORK_FOLDER_CHANGED: 'work-folder:changed',
  WORKSPACE_TASK_RUN_EVENT: 'workspace-task:run-event',
} as const;
