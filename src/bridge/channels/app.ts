// The application itself: language, keys, diagnostics, imports from other tools, notices.

export const APP_CHANNELS = {
  LOCALE_SET: 'locale:set',
  KEYMAP_GET: 'keymap:get',
  KEYMAP_SET: 'keymap:set',
  COMPUTER_USE_STATUS: 'computer-use:status',
  DIAGNOSTICS_RUN: 'diagnostics:run',
  TELEMETRY_TASKS: 'telemetry:tasks',
  TELEMETRY_ACCEPTANCE: 'telemetry:acceptance',
  TELEMETRY_DIAGNOSTICS: 'telemetry:diagnostics',
  MIGRATION_SCAN: 'migration:scan',
  MIGRATION_GET_STATE: 'migration:get-state',
  MIGRATION_SET_SCOPE: 'migration:set-scope',
  MIGRATION_RUN: 'migration:run',
  MIGRATION_DISMISS: 'migration:dismiss',
  MIGRATION_RESET_STATE: 'migration:reset-state',
  ASSISTANT_IMPORT_SCAN: 'assistant-import:scan',
  ASSISTANT_IMPORT_RUN: 'assistant-import:run',
  LOGS_SET_SUBSCRIBED: 'logs:set-subscribed',
  ANNOUNCEMENT_DISMISS: 'quorvane:announcement-dismiss',
  ANNOUNCEMENT_REQUEST: 'quorvane:announcement-request',

  // pushed to pages
  ANNOUNCEMENT: 'quorvane:announcement',
  APP_EVENT: 'app:event',
  APP_UPDATE_STATUS_CHANGED: 'app-update:status-changed',
  LOCALE_CHANGED: 'locale:changed',
  LOGS_PUSH: 'logs:push',
  NOTIFICATION_NAVIGATE: 'notification:navigate',
  SYSTEM_RESUMED: 'system:resumed',
  WINDOW_FULLSCREEN_CHANGED: 'window:fullscreen-changed',
} as const;
