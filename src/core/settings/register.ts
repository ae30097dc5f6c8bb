// What pages ask of people's settings, and how they hear of changes.

import type { Registrar } from '../../bridge/handlers.ts';
import { broadcast } from '../../bridge/pushes.ts';
import type { SettingsStore } from './settingsStore.ts';

export function registerSettings(registrar: Registrar, settings: SettingsStore): void {
  registrar.handle('SETTINGS_LIST', () => settings.all());
  registrar.handle('SETTINGS_SET', ({ name, value }) => settings.set(name, value));
  settings.onChange(() => broadcast('SETTINGS_CHANGED', settings.all()));
}
