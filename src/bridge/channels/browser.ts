// The embedded browser's rules, and the applications that computer use may operate.

export const BROWSER_CHANNELS = {
  BROWSER_PAIRING_GET: 'browser-pairing:get',
  BROWSER_PAIRING_SET: 'browser-pairing:set',
  BROWSER_POLICY_LIST: 'browser-policy:list',
  BROWSER_POLICY_SET: 'browser-policy:set',
  BROWSER_POLICY_DELETE: 'browser-policy:delete',
  COMPUTER_USE_APPS_LIST: 'computer-use:apps-list',
  COMPUTER_USE_APPS_SET: 'computer-use:apps-set',
  COMPUTER_USE_APPS_REVOKE: 'computer-use:apps-revoke',

  // pushed to pages
  COMPUTER_USE_SESSION_EVENT: 'computer-use:session-event',
} as const;
