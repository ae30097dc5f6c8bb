// The desktop pet's settings in the main window.

import { ask, hear, type MethodGroup, unchanged } from './row.ts';

export const desktopPet = {
  getPrefs: ask('DESKTOP_PET_GET_PREFS'),
  updatePrefs: ask('DESKTOP_PET_UPDATE_PREFS', unchanged),
  resetPosition: ask('DESKTOP_PET_RESET_POSITION'),
  onPrefsChanged: hear('DESKTOP_PET_PREFS_CHANGED'),
  onOpenSettings: hear('DESKTOP_PET_OPEN_SETTINGS'),
  onNavigate: hear('DESKTOP_PET_NAVIGATE'),
} satisfies MethodGroup;
