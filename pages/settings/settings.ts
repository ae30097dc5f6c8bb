// What holds of all that people can set. A page that follows a setting reads `settingOf('…')` wherever it shows something.

import { shallowRef } from 'vue';
import type { SettingState } from '../../src/bridge/requests/settings.ts';
import { SETTINGS, type SettingName, type SettingValue } from '../../src/bridge/vocabulary/settings.ts';
import { quorvane } from '../bridge.ts';
import { succeeds } from '../notices.ts';

const states = shallowRef<readonly SettingState[]>();
let isOpen = false;

function open(): void {
  isOpen = true;
  const keep = (changed: readonly SettingState[]) => {
    states.value = changed;
  };
  quorvane.settings.onChanged(keep);
  void succeeds(quorvane.settings.list().then(keep));
}

/** Nothing until the main process has answered for the first time. */
export function settingState(name: SettingName): SettingState | undefined {
  if (!isOpen) open();
  return states.value?.find((state) => state.name === name);
}

/** The usual value until it is known. */
export const settingOf = <Name extends SettingName>(name: Name): SettingValue<Name> =>
  (settingState(name)?.value ?? SETTINGS[name].usual) as SettingValue<Name>;

/** Tells people when it can't be. */
export const choose = (name: SettingName, value: SettingValue): Promise<boolean> =>
  succeeds(quorvane.settings.set(name, value));
