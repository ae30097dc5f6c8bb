// The application itself: language, notices, updates, diagnostics, task telemetry.

import { ask, fields, hear, type MethodGroup, tell, unchanged, unchangedOrEmpty } from './row.ts';

export const appMethods = {
  onBrainConfigChanged: hear('BRAIN_CONFIG_CHANGED'),
  onLogsPush: hear('LOGS_PUSH'),
  setLogsSubscribed: tell('LOGS_SET_SUBSCRIBED', unchanged),
  onSystemResumed: hear('SYSTEM_RESUMED'),
  onWindowFullscreenChanged: hear('WINDOW_FULLSCREEN_CHANGED'),
} satisfies MethodGroup;

export const appEvent = {
  onEvent: hear('APP_EVENT'),
} satisfies MethodGroup;

export const appUpdate = {
  onStatusChanged: hear('APP_UPDATE_STATUS_CHANGED'),
} satisfies MethodGroup;

export const locale = {
  set: ask('LOCALE_SET', unchanged),
  onChanged: hear('LOCALE_CHANGED'),
} satisfies MethodGroup;

export const notifications = {
  onNavigate: hear('NOTIFICATION_NAVIGATE'),
} satisfies MethodGroup;

export const ops = {
  listProcesses: ask('PROCESSES_LIST'),
  stopProcess: ask('PROCESSES_STOP', fields('id')),
  runDiagnostics: ask('DIAGNOSTICS_RUN'),
  getUsageQuota: ask('USAGE_QUOTA_GET'),
  getKeymap: ask('KEYMAP_GET'),
  setKeymap: ask('KEYMAP_SET', fields('bindings')),
  computerUseStatus: ask('COMPUTER_USE_STATUS'),
  memoryStatus: ask('APP_MEMORY_STATUS'),
  releaseMemory: ask('APP_MEMORY_RELEASE'),
  searchFiles: ask('FILES_SEARCH', unchanged),
} satisfies MethodGroup;

export const telemetry = {
  tasks: ask('TELEMETRY_TASKS', unchangedOrEmpty),
  accept: ask('TELEMETRY_ACCEPTANCE', fields('rootTaskId', 'decision')),
  diagnostics: ask('TELEMETRY_DIAGNOSTICS'),
} satisfies MethodGroup;
