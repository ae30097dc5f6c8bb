// Where the agent of this installation lies.

import { join } from 'node:path';
import { type Installation, runtimeResourcesPath } from '../../../base/places/resources.ts';
import { resolveAgentLaunch } from './forms.ts';

/** The folder that every launch form is looked for in. */
export function agentVendorDir(installation: Installation): string {
  const { isPackagedApp, resourcesDir } = installation;
  return join(isPackagedApp ? runtimeResourcesPath(installation) : resourcesDir, 'vendor', 'quorvane-agent');
}

export const resolveQuorvaneLauncherPath = (installation: Installation, preferDevSource = false): string =>
  resolveAgentLaunch('launcher', {
    vendorDir: agentVendorDir(installation),
    packaged: installation.isPackagedApp,
    preferDevSource,
  }).exe;
