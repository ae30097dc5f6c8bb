// What people can set: what holds now, and a person's choice.

import type { SettingName, SettingValue } from '../vocabulary/settings.ts';

export interface SettingState<Name extends SettingName = SettingName> {
  readonly name: Name;
  /** Holds now. */
  readonly value: SettingValue<Name>;
  /** What the person may choose now. */
  readonly allowed: readonly SettingValue<Name>[];
  /** Who leaves people no choice, or not every one. */
  readonly fixedBy?: {
    readonly who: 'company' | 'environment';
    /** The policy or the variable. */
    readonly name?: string;
  };
  /** What it can't do on this computer, in a sentence for people. */
  readonly remark?: string;
}

export interface SettingsRequests {
  SETTINGS_LIST: { gets: readonly SettingState[] };
  SETTINGS_SET: { asks: { name: SettingName; value: SettingValue }; gets: SettingState };
}

export interface SettingsPushes {
  /** All of them, whenever one has changed. */
  SETTINGS_CHANGED: readonly SettingState[];
}
