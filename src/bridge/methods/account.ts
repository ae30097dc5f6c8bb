// Signing in and out, and what is brought over from elsewhere: the user's data, other assistants' settings.

import { ask, copied, fields, hear, type MethodGroup } from './row.ts';

/**
 * Ties each account method to the message it stands for. ask pairs a method with a message name,
 * and its second argument, where there is one, turns the call's arguments into the request; hear
 * names a message to listen for. The sign-in rows are spread onto the bridge object itself, so
 * their names carry the auth or account prefix, while the three groups after them are reached
 * through their own names and can use short ones. satisfies checks each group against MethodGroup
 * yet keeps the exact type of its entries.
 */
export const authMethods = {
  authStatus: ask('AUTH_STATUS'),
  authLogin: ask('AUTH_LOGIN', copied),
  authLogout: ask('AUTH_LOGOUT'),
  authRegister: ask('AUTH_REGISTER', copied),
  authForceRefreshIdentity: ask('AUTH_FORCE_REFRESH_IDENTITY'),
  authEmailSendCode: ask('AUTH_EMAIL_SEND_CODE', fields('email', 'purpose')),
  authEmailCodeLogin: ask('AUTH_EMAIL_CODE_LOGIN', copied),
  authEmailBind: ask('AUTH_EMAIL_BIND', copied),
  authEmailResetPassword: ask('AUTH_EMAIL_RESET_PASSWORD', copied),
  authSmsSendCode: ask('AUTH_SMS_SEND_CODE', fields('phone')),
  authSmsLogin: ask('AUTH_SMS_LOGIN', copied),
  authSmsRegister: ask('AUTH_SMS_REGISTER', copied),
  authSmsResetPassword: ask('AUTH_SMS_RESET_PASSWORD', copied),
  authBindPhone: ask('AUTH_BIND_PHONE', copied),
  authWechatBind: ask('AUTH_WECHAT_BIND', copied),
  authWechatBindPhone: ask('AUTH_WECHAT_BIND_PHONE', copied),
  accountSwitch: ask('ACCOUNT_SWITCH', copied),
} satisfies MethodGroup;

/**
 * Progress, completion and failure come as three separate messages, so a page that follows a run
 * has to listen to onDone and onFailed as well as onProgress.
 */
export const migration = {
  scan: ask('MIGRATION_SCAN'),
  getState: ask('MIGRATION_GET_STATE'),
  setScope: ask('MIGRATION_SET_SCOPE', fields('scope')),
  run: ask('MIGRATION_RUN', copied),
  dismiss: ask('MIGRATION_DISMISS'),
  resetState: ask('MIGRATION_RESET_STATE'),
  onProgress: hear('MIGRATION_PROGRESS'),
  onDone: hear('MIGRATION_DONE'),
  onFailed: hear('MIGRATION_FAILED'),
} satisfies MethodGroup;

/**
 * Reached through the group's name, so scan and run do not clash with the methods of the same
 * names in migration.
 */
export const assistantImport = {
  scan: ask('ASSISTANT_IMPORT_SCAN'),
  run: ask('ASSISTANT_IMPORT_RUN', fields('ids')),
} satisfies MethodGroup;

/**
 * Uses DATA_MIGRATION_ names, apart from the MIGRATION_ ones of the migration group: the two
 * onProgress methods hear different messages. This group has no message for completion or failure,
 * only for progress.
 */
export const dataMigration = {
  categories: ask('DATA_MIGRATION_CATEGORIES'),
  exportData: ask('DATA_MIGRATION_EXPORT', fields('categoryIds')),
  inspect: ask('DATA_MIGRATION_INSPECT'),
  importData: ask('DATA_MIGRATION_IMPORT', fields('file', 'migrationKey', 'verifyCode', 'verifyRequestId')),
  sendVerifyCode: ask('DATA_MIGRATION_SEND_VERIFY_CODE'),
  history: ask('DATA_MIGRATION_HISTORY'),
  restart: ask('DATA_MIGRATION_RESTART'),
  onProgress: hear('DATA_MIGRATION_PROGRESS'),
} satisfies MethodGroup;
