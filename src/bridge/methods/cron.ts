// Scheduled jobs of the agent runtime and of workflows, their runs and who hears of them.

import { ask, copied, fields, hear, type MethodGroup, unchanged, unchangedOrEmpty } from './row.ts';

export const cronMethods = {
  listRuzuridaCronJobs: ask('RUZURIDA_CRON_LIST'),
  parseCronDraft: ask('CRON_PARSE', unchanged),
  saveRuzuridaCronJobs: ask('RUZURIDA_CRON_SAVE', unchanged),
  deleteRuzuridaCronJob: ask('RUZURIDA_CRON_DELETE', unchanged),
  triggerRuzuridaCronJob: ask('RUZURIDA_CRON_TRIGGER', unchanged),
  getRuzuridaCronStatus: ask('RUZURIDA_CRON_STATUS'),
  listRuzuridaCronOutputs: ask('RUZURIDA_CRON_OUTPUT_LIST', unchanged),
  listCronExecutions: ask('CRON_EXECUTION_LIST', unchangedOrEmpty),
  cronRunProgress: ask('CRON_RUN_PROGRESS', unchanged),
  readCronExecution: ask('CRON_EXECUTION_READ', unchanged),
  retryCronExecutionNotification: ask('CRON_EXECUTION_NOTIFY', unchanged),
  readRuzuridaCronOutput: ask('RUZURIDA_CRON_OUTPUT_READ', unchanged),
  onRuzuridaCronFire: hear('RUZURIDA_CRON_FIRE'),
  onRuzuridaCronListChanged: hear('RUZURIDA_CRON_LIST_CHANGED'),
} satisfies MethodGroup;

export const cronTask = {
  list: ask('CRON_TASK_LIST'),
  save: ask('CRON_TASK_SAVE', copied),
  delete: ask('CRON_TASK_DELETE', fields('id')),
  trigger: ask('CRON_TASK_TRIGGER', fields('id')),
  notifyGet: ask('CRON_NOTIFY_GET'),
  notifySetOutlets: ask('CRON_NOTIFY_SET_OUTLETS', fields('outlets')),
  notifySetJob: ask('CRON_NOTIFY_SET_JOB', fields('jobId', 'enabled')),
  notifyTest: ask('CRON_NOTIFY_TEST'),
  onFire: hear('CRON_TASK_FIRE'),
  onListChanged: hear('CRON_TASK_LIST_CHANGED'),
} satisfies MethodGroup;
