// The desktop pet's settings in the main window.

import { type MethodGroup, planned, unchanged } from './row.ts';

/**
 * Declares the pet's settings through planned rows: preferences are read, updated and followed
 * through onPrefsChanged, while opening the settings and navigating are messages of their own.
 */
export const desktopPet = {
  getPrefs: planned.ask('DESKTOP_PET_GET_PREFS'),
  updatePrefs: planned.ask('DESKTOP_PET_UPDATE_PREFS', unchanged),
  resetPosition: planned.ask('DESKTOP_PET_RESET_POSITION'),
  onPrefsChanged: planned.hear('DESKTOP_PET_PREFS_CHANGED'),
  onOpenSettings: planned.hear('DESKTOP_PET_OPEN_SETTINGS'),
  onNavigate: planned.hear('DESKTOP_PET_NAVIGATE'),
} satisfies MethodGroup;
