// Settings that nobody has touched.

import { SETTINGS, type SettingName, type SettingValue } from '../../../bridge/vocabulary/settings.ts';

export const usualSettings = {
  get: <Name extends SettingName>(name: Name) => SETTINGS[name].usual as SettingValue<Name>,
};
