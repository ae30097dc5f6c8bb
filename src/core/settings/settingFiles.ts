// Where the choices of people are kept: in one file of the account, one of the device, and those that some settings have
// had for themselves since before.

import { type Loose, record } from '../../base/loose.ts';
import { SETTINGS, type SettingName, type SettingRow } from '../../bridge/vocabulary/settings.ts';
import { AccountFile } from '../accounts/accountFile.ts';
import type { AccountScope } from '../accounts/accountScope.ts';

export type SettingPlaces = Pick<AccountScope, 'accountPath' | 'devicePath'>;

/** Of a setting: its choice as it is stored, and how it is stored. */
export interface Keeper {
  read(): unknown;
  /** On disk before it returns; fails when it can't be saved. */
  write(value: unknown): void;
}

/** By what stands before the dot in a setting's name: its file, and the record within that holds the choices. */
const ownFiles: Readonly<Record<string, readonly [file: string, within?: string]>> = {
  experimental: ['experimental-features.json', 'enabled'],
  projectInstructions: ['project-instructions.json'],
};

export function settingFiles(scope: SettingPlaces): (name: SettingName) => Keeper {
  const files = new Map<string, AccountFile<Loose>>();
  const fileNamed = (name: string, isDevices: boolean) => {
    const place = isDevices ? { accountPath: scope.devicePath.bind(scope) } : scope;
    const file = files.get(name) ?? new AccountFile(place, name, record);
    files.set(name, file);
    return file;
  };
  return (name) => {
    const row: SettingRow = SETTINGS[name];
    const isDevices = row.of === 'device';
    const [group = '', member] = name.split('.');
    const [fileName, within] = ownFiles[group] ?? [isDevices ? 'device-settings.json' : 'settings.json', 'chosen'];
    const file = fileNamed(fileName, isDevices);
    const key = ownFiles[group] ? (member ?? group) : name;
    return {
      read: () => choicesIn(file.read(), within)[key],
      write: (value) => {
        const stored = file.read();
        const choices = { ...choicesIn(stored, within), [key]: value };
        file.write(within ? { version: 1, ...stored, [within]: choices, updatedAt: Date.now() } : choices);
      },
    };
  };
}

const choicesIn = (stored: Loose, within: string | undefined): Loose => (within ? record(stored[within]) : stored);
