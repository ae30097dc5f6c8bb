// Where the agent's home and its runtime lie.

import { join, posix, win32 } from 'node:path';
import { record, text } from '../../../base/loose.ts';
import type { AccountScope } from '../../accounts/accountScope.ts';
import type { AppConfig } from '../../accounts/appConfig.ts';

const FOLDER = 'quorvane-agent';

/** The folder with the agent's settings and keys: one per account, unless the configuration names another. */
export function currentAgentHome(appConfig: AppConfig, scope: Pick<AccountScope, 'accountPath'>): string {
  const configured = text(record(appConfig.engines?.['quorvane-agent']).quorvaneHome).trim();
  return configured || scope.accountPath(FOLDER);
}

/** Of the other accounts on this device, by their keys. */
export const otherAgentHomes = (scope: Pick<AccountScope, 'accountHomeRoot' | 'getActiveAccountKey' | 'registry'>) =>
  scope.registry
    .accountKeys()
    .filter((key) => key !== scope.getActiveAccountKey())
    .map((key) => ({ key, home: join(scope.accountHomeRoot(key), FOLDER) }));

export interface RuntimePlace {
  readonly platform: string;
  readonly arch: string;
  readonly vendorRoot: string;
  readonly exists: (path: string) => boolean;
}

/** "dist" is a built runtime, "venv" a development environment. */
export function probeAgentRuntime({ platform, arch, vendorRoot, exists }: RuntimePlace): 'dist' | 'venv' | undefined {
  if (platform !== 'win32') {
    if (exists(posix.join(vendorRoot, 'dist', `${platform}-${arch}`, 'quorvane'))) return 'dist';
    return exists(posix.join(vendorRoot, '.venv', 'bin', 'quorvane')) ? 'venv' : undefined;
  }
  const processor = arch === 'arm64' || arch === 'ia32' ? arch : 'x64';
  const isRuntime = (folder: string) =>
    exists(win32.join(folder, 'quorvane.exe')) ||
    (exists(win32.join(folder, 'python', 'python.exe')) &&
      exists(win32.join(folder, 'python', 'Lib', 'site-packages', 'quorvane_core')));
  // The x64 runtime also runs on the other processors.
  const folders = [processor, 'x64'].map((name) => win32.join(vendorRoot, 'dist', `win32-${name}`));
  if (folders.some(isRuntime)) return 'dist';
  return exists(win32.join(vendorRoot, '.venv', 'Scripts', 'quorvane.exe')) ? 'venv' : undefined;
}
