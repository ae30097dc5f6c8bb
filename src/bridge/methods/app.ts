// The application itself: language, notices, updates, diagnostics, task telemetry.

import { ask, fields, hear, type MethodGroup, planned, tell, unchanged, unchangedOrEmpty } from './row.ts';

/**
 * Joins the pages to the application around them: menus, logs, updates, onboarding, language,
 * notices, processes, permissions and telemetry. Most rows are requests, and the hear rows bring
 * changes the other way. setLogsSubscribed is the only row here wrapped in tell, and it belongs
 * with onLogsPush: one sets the subscription, the other receives the pushed logs. The methods of
 * this first group stand directly on the bridge object, the other groups under their names.
 */
export const appMethods = {
  onBrainConfigChanged: hear('BRAIN_CONFIG_CHANGED'),
  onLogsPush: hear('LOGS_PUSH'),
  setLogsSubscribed: tell(ask('LOGS_SET_SUBSCRIBED', unchanged)),
  showAppMenu: ask('APP_MENU_SHOW', fields('x', 'y')),
  onSystemResumed: hear('SYSTEM_RESUMED'),
  onWindowFullscreenChanged: hear('WINDOW_FULLSCREEN_CHANGED'),
} satisfies MethodGroup;

export const appEvent = {
  onEvent: hear('APP_EVENT'),
} satisfies MethodGroup;

/**
 * onStatusChanged has a message of its own, APP_UPDATE_STATUS_CHANGED, beside the
 * APP_UPDATE_STATUS request: a page can read the status once and then follow it.
 */
export const appUpdate = {
  status: ask('APP_UPDATE_STATUS'),
  check: ask('APP_UPDATE_CHECK'),
  apply: ask('APP_UPDATE_APPLY'),
  setChannel: ask('APP_UPDATE_SET_CHANNEL', fields('channel')),
  onStatusChanged: hear('APP_UPDATE_STATUS_CHANGED'),
} satisfies MethodGroup;

/**
 * search hands its argument on through unchanged, while execute wraps its argument in a request
 * with the field id.
 */
export const commandPalette = {
  search: ask('COMMAND_SEARCH', unchanged),
  execute: ask('COMMAND_EXECUTE', fields('id')),
} satisfies MethodGroup;

export const onboarding = {
  get: ask('ONBOARDING_GET'),
  completeStep: ask('ONBOARDING_COMPLETE_STEP', fields('stepId')),
  skip: ask('ONBOARDING_SKIP'),
} satisfies MethodGroup;

export const locale = {
  set: ask('LOCALE_SET', unchanged),
  onChanged: hear('LOCALE_CHANGED'),
} satisfies MethodGroup;

/**
 * pending reads the list and onPendingChanged reports changes to it; onNavigate is a separate
 * message and says nothing about the list.
 */
export const notifications = {
  pending: ask('NOTIFICATION_PENDING_LIST'),
  onPendingChanged: hear('NOTIFICATION_PENDING_CHANGED'),
  onNavigate: hear('NOTIFICATION_NAVIGATE'),
} satisfies MethodGroup;

/**
 * Mixes two kinds of row. runDiagnostics, memoryStatus, releaseMemory and searchFiles go through
 * planned, the others through plain ask, so moving a row from one kind to the other is a change to
 * that row alone. stopProcess needs the id of a process, and listProcesses is the method here that
 * lists them.
 */
export const ops = {
  listProcesses: ask('PROCESSES_LIST'),
  stopProcess: ask('PROCESSES_STOP', fields('id')),
  runDiagnostics: planned.ask('DIAGNOSTICS_RUN'),
  getUsageQuota: ask('USAGE_QUOTA_GET'),
  getKeymap: ask('KEYMAP_GET'),
  setKeymap: ask('KEYMAP_SET', fields('bindings')),
  computerUseStatus: ask('COMPUTER_USE_STATUS'),
  systemRequirements: ask('SYSTEM_REQUIREMENTS_CHECK'),
  memoryStatus: planned.ask('APP_MEMORY_STATUS'),
  releaseMemory: planned.ask('APP_MEMORY_RELEASE'),
  searchFiles: planned.ask('FILES_SEARCH', unchanged),
} satisfies MethodGroup;

/**
 * Checking, opening the system's settings and asking for a permission are separate requests. The
 * group has no hear row, so a page that wants the new state after a request has to call check
 * again.
 */
export const appPermissions = {
  check: ask('APP_PERMISSIONS_CHECK'),
  openSystemPreference: ask('APP_PERMISSIONS_OPEN', unchanged),
  testLocalNetwork: ask('APP_PERMISSIONS_TEST_NETWORK'),
  requestMicrophone: ask('APP_PERMISSIONS_REQUEST_MICROPHONE'),
  requestAccessibility: ask('APP_PERMISSIONS_REQUEST_ACCESSIBILITY'),
  restartApp: ask('APP_PERMISSIONS_RESTART'),
} satisfies MethodGroup;

/**
 * accept carries a decision together with rootTaskId, so its name does not limit it to a positive
 * answer.
 */
export const telemetry = {
  tasks: ask('TELEMETRY_TASKS', unchangedOrEmpty),
  accept: ask('TELEMETRY_ACCEPTANCE', fields('rootTaskId', 'decision')),
  diagnostics: ask('TELEMETRY_DIAGNOSTICS'),
} satisfies MethodGroup;
