// Starts the application when the user signs in to the computer, if they want it. The choice is a setting; what the system
// really does decides, since people may also change it there.

import { join } from 'node:path';
import { brandDisplay } from '../base/brand/current.ts';
import { messageOf } from '../base/errors/messageOf.ts';
import { StateFile } from '../base/files/stateFile.ts';
import type { Log } from '../base/log/log.ts';
import { record } from '../base/loose.ts';
import { t } from '../base/texts/translate.ts';
import type { AccountScope } from '../core/accounts/accountScope.ts';
import type { SettingsStore } from '../core/settings/settingsStore.ts';
import type { Host } from '../host/index.ts';
import { installedFolder, isPackagedApp } from './installation.ts';

export interface LoginItemNeeds {
  readonly system: Pick<Host['system'], 'loginItem'>;
  readonly scope: Pick<AccountScope, 'devicePath'>;
  readonly settingsStore: Pick<SettingsStore, 'keepElsewhere' | 'explain' | 'noteChange'>;
  readonly log: Pick<Log, 'warn'>;
}

/** Ends when it is known how the system has it now. */
export async function openLoginItem({ system, scope, settingsStore, log }: LoginItemNeeds): Promise<void> {
  const chosen = new StateFile(scope.devicePath('login-item.json'), (stored) => ({
    enabled: record(stored).enabled === true,
  }));
  const item = { name: brandDisplay().windowTitle, command: ownCommand() };
  let problem: string | undefined;
  let lastChange = Promise.resolve();

  /** What the system refuses isn't chosen. */
  async function apply(enabled?: boolean): Promise<void> {
    try {
      const isOn = await system.loginItem(item, enabled);
      problem = enabled === undefined || isOn === enabled ? undefined : t('系统没有接受这个设置');
      if (isOn !== chosen.read().enabled) chosen.write({ enabled: isOn });
    } catch (error) {
      log.warn('startup', '开机启动设置失败', { error: messageOf(error) });
      problem = enabled === undefined ? undefined : t('系统没有接受这个设置');
      if (enabled !== undefined) chosen.write({ enabled: !enabled });
    }
    settingsStore.noteChange();
  }

  settingsStore.explain('startAtLogin', () => problem);
  settingsStore.keepElsewhere('startAtLogin', {
    read: () => chosen.read().enabled,
    write: (enabled) => {
      chosen.write({ enabled: enabled === true });
      lastChange = lastChange.then(() => apply(enabled === true)).catch(() => {}); // the file can't be written either
    },
  });
  await apply();
}

/** A development run builds the pages first. */
const ownCommand = (): [string, ...string[]] =>
  isPackagedApp
    ? [process.execPath, ...process.argv.slice(1, 2)]
    : [process.execPath, join(installedFolder, 'tools', 'run.mjs'), 'start'];
