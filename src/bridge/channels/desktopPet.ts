// The desktop pet's settings.

export const DESKTOP_PET_CHANNELS = {
  DESKTOP_PET_GET_PREFS: 'desktop-pet:get-prefs',
  DESKTOP_PET_UPDATE_PREFS: 'desktop-pet:update-prefs',
  DESKTOP_PET_RESET_POSITION: 'desktop-pet:reset-position',
  DESKTOP_PET_SET_PRIVACY: 'desktop-pet:set-privacy',

  // pushed to pages
  DESKTOP_PET_PREFS_CHANGED: 'desktop-pet:prefs-changed',
  DESKTOP_PET_OPEN_SETTINGS: 'desktop-pet:open-settings',
  DESKTOP_PET_NAVIGATE: 'desktop-pet:navigate',
} as const;
