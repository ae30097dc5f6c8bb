// Signing in and out, and the account in use.

export const AUTH_CHANNELS = {
  AUTH_STATUS: 'auth:status',
  AUTH_LOGIN: 'auth:login',
  AUTH_LOGOUT: 'auth:logout',
  AUTH_REGISTER: 'auth:register',
  AUTH_FORCE_REFRESH_IDENTITY: 'auth:force-refresh-identity',
  AUTH_EMAIL_SEND_CODE: 'auth:email-send-code',
  AUTH_EMAIL_CODE_LOGIN: 'auth:email-code-login',
  AUTH_EMAIL_BIND: 'auth:email-bind',
  AUTH_EMAIL_RESET_PASSWORD: 'auth:email-reset-password',
  AUTH_SMS_SEND_CODE: 'auth:sms-send-code',
  AUTH_SMS_LOGIN: 'auth:sms-login',
  AUTH_SMS_REGISTER: 'auth:sms-register',
  AUTH_SMS_RESET_PASSWORD: 'auth:sms-reset-password',
  AUTH_BIND_PHONE: 'auth:bind-phone',
  AUTH_WECHAT_BIND: 'auth:wechat-bind',
  AUTH_WECHAT_BIND_PHONE: 'auth:wechat-bind-phone',
  ACCOUNT_SWITCH: 'account:switch',

  // pushed to pages
  AUTH_IDENTITY_REFRESHED: 'auth:identity-refreshed',
  AUTH_SESSION_EVICTED: 'auth:session-evicted',
} as const;
