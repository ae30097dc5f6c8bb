// The embedded browser's rules, the browser extension, and the applications that computer use may operate.

import { ask, fields, hear, type MethodGroup } from './row.ts';

export const browserMethods = {
  getBrowserPairing: ask('BROWSER_PAIRING_GET'),
  setBrowserPairing: ask('BROWSER_PAIRING_SET', fields('enabled')),
} satisfies MethodGroup;

export const browserPolicy = {
  list: ask('BROWSER_POLICY_LIST'),
  set: ask('BROWSER_POLICY_SET', fields('origin', 'policy')),
  remove: ask('BROWSER_POLICY_DELETE', fields('origin')),
} satisfies MethodGroup;

export const computerUse = {
  listApps: ask('COMPUTER_USE_APPS_LIST'),
  setApp: ask('COMPUTER_USE_APPS_SET', fields('key', 'decision')),
  revokeApp: ask('COMPUTER_USE_APPS_REVOKE', fields('key')),
  onSessionEvent: hear('COMPUTER_USE_SESSION_EVENT'),
} satisfies MethodGroup;
