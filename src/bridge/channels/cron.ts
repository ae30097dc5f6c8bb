// Scheduled jobs, their runs and who hears of them.

export const CRON_CHANNELS = {
  RUZURIDA_CRON_LIST: 'ruzurida-cron:list',
  CRON_PARSE: 'cron:parse',
  RUZURIDA_CRON_SAVE: 'ruzurida-cron:save',
  RUZURIDA_CRON_DELETE: 'ruzurida-cron:delete',
  RUZURIDA_CRON_TRIGGER: 'ruzurida-cron:trigger',
  RUZURIDA_CRON_STATUS: 'ruzurida-cron:status',
  RUZURIDA_CRON_OUTPUT_LIST: 'ruzurida-cron:output-list',
  RUZURIDA_CRON_OUTPUT_READ: 'ruzurida-cron:output-read',
  CRON_EXECUTION_LIST: 'cron-execution:list',
  CRON_EXECUTION_READ: 'cron-execution:read',
  CRON_EXECUTION_NOTIFY: 'cron-execution:notify',
  CRON_RUN_PROGRESS: 'cron-execution:run-progress',
  CRON_TASK_LIST: 'cron-task:list',
  CRON_TASK_SAVE: 'cron-task:save',
  CRON_TASK_DELETE: 'cron-task:delete',
  CRON_TASK_TRIGGER: 'cron-task:trigger',
  CRON_NOTIFY_GET: 'cron-task:notify-get',
  CRON_NOTIFY_SET_OUTLETS: 'cron-task:notify-set-outlets',
  CRON_NOTIFY_SET_JOB: 'cron-task:notify-set-job',
  CRON_NOTIFY_TEST: 'cron-task:notify-test',

  // pushed to pages
  RUZURIDA_CRON_FIRE: 'ruzurida-cron:fire',
  RUZURIDA_CRON_LIST_CHANGED: 'ruzurida-cron:list-changed',
  CRON_TASK_FIRE: 'cron-task:fire',
  CRON_TASK_LIST_CHANGED: 'cron-task:list-changed',
} as const;
