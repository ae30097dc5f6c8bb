// Scheduled jobs of the agent runtime and of workflows, their runs and who hears of them.

import { copied, fields, type MethodGroup, planned, unchanged, unchangedOrEmpty } from './row.ts';

/**
 * Declares two sets of rows for scheduled jobs, each row through planned. This set is spread onto
 * the bridge object and mixes RUZURIDA_CRON_ messages with CRON_ ones, so the method name does not
 * tell the prefix. Its requests hand their argument on through unchanged; only listCronExecutions
 * takes unchangedOrEmpty.
 */
export const cronMethods = {
  listRuzuridaCronJobs: planned.ask('RUZURIDA_CRON_LIST'),
  parseCronDraft: planned.ask('CRON_PARSE', unchanged),
  saveRuzuridaCronJobs: planned.ask('RUZURIDA_CRON_SAVE', unchanged),
  deleteRuzuridaCronJob: planned.ask('RUZURIDA_CRON_DELETE', unchanged),
  triggerRuzuridaCronJob: planned.ask('RUZURIDA_CRON_TRIGGER', unchanged),
  getRuzuridaCronStatus: planned.ask('RUZURIDA_CRON_STATUS'),
  listRuzuridaCronOutputs: planned.ask('RUZURIDA_CRON_OUTPUT_LIST', unchanged),
  listCronExecutions: planned.ask('CRON_EXECUTION_LIST', unchangedOrEmpty),
  cronRunProgress: planned.ask('CRON_RUN_PROGRESS', unchanged),
  readCronExecution: planned.ask('CRON_EXECUTION_READ', unchanged),
  retryCronExecutionNotification: planned.ask('CRON_EXECUTION_NOTIFY', unchanged),
  readRuzuridaCronOutput: planned.ask('RUZURIDA_CRON_OUTPUT_READ', unchanged),
  onRuzuridaCronFire: planned.hear('RUZURIDA_CRON_FIRE'),
  onRuzuridaCronListChanged: planned.hear('RUZURIDA_CRON_LIST_CHANGED'),
} satisfies MethodGroup;

/**
 * Deleting and triggering take the id of a job, while notifySetJob calls its field jobId. The
 * notify methods use CRON_NOTIFY_ names, not CRON_TASK_, and keep two settings apart: the outlets,
 * set as a whole, and whether one job is enabled. onFire and onListChanged are different messages,
 * so a page that shows the list needs the second one as well.
 */
export const cronTask = {
  list: planned.ask('CRON_TASK_LIST'),
  save: planned.ask('CRON_TASK_SAVE', copied),
  delete: planned.ask('CRON_TASK_DELETE', fields('id')),
  trigger: planned.ask('CRON_TASK_TRIGGER', fields('id')),
  notifyGet: planned.ask('CRON_NOTIFY_GET'),
  notifySetOutlets: planned.ask('CRON_NOTIFY_SET_OUTLETS', fields('outlets')),
  notifySetJob: planned.ask('CRON_NOTIFY_SET_JOB', fields('jobId', 'enabled')),
  notifyTest: planned.ask('CRON_NOTIFY_TEST'),
  onFire: planned.hear('CRON_TASK_FIRE'),
  onListChanged: planned.hear('CRON_TASK_LIST_CHANGED'),
} satisfies MethodGroup;
