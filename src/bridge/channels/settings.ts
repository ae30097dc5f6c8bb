// What people can set, on whichever page.

export const SETTINGS_CHANNELS = {
  SETTINGS_LIST: 'settings:list',
  SETTINGS_SET: 'settings:set',

  // pushed to pages
  SETTINGS_CHANGED: 'settings:changed',
} as const;
