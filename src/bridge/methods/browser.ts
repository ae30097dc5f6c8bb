// The embedded browser's rules, the browser extension, and the applications that computer use may operate.

import { fields, type MethodGroup, planned } from './row.ts';

/**
 * Declares the rows for browser pairing, site rules and computer use, each of them through
 * planned.
 */
export const browserMethods = {
  getBrowserPairing: planned.ask('BROWSER_PAIRING_GET'),
  setBrowserPairing: planned.ask('BROWSER_PAIRING_SET', fields('enabled')),
} satisfies MethodGroup;

/**
 * A rule is addressed by its origin, both when it is set and when it is removed. The message
 * behind remove ends in DELETE.
 */
export const browserPolicy = {
  list: planned.ask('BROWSER_POLICY_LIST'),
  set: planned.ask('BROWSER_POLICY_SET', fields('origin', 'policy')),
  remove: planned.ask('BROWSER_POLICY_DELETE', fields('origin')),
} satisfies MethodGroup;

/**
 * Here an application is addressed by key, in setApp as in revokeApp.
 */
export const computerUse = {
  listApps: planned.ask('COMPUTER_USE_APPS_LIST'),
  setApp: planned.ask('COMPUTER_USE_APPS_SET', fields('key', 'decision')),
  revokeApp: planned.ask('COMPUTER_USE_APPS_REVOKE', fields('key')),
  onSessionEvent: planned.hear('COMPUTER_USE_SESSION_EVENT'),
} satisfies MethodGroup;
