// The folders in which the agent and its service keep their data on this device, for the signed-out state and for each
// account, and the processes that their files name.

import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { record } from '../../base/loose.ts';
import { pidLockPath } from './pidLock.ts';

export interface AppHomes {
  readonly agentHomes: readonly string[];
  readonly yelvoDirs: readonly string[];
}

export function enumerateAppHomes(deviceRoot: string): AppHomes {
  const bases = [deviceRoot, ...foldersIn(join(deviceRoot, 'accounts'))];
  const existing = (name: string) => bases.map((base) => join(base, name)).filter((folder) => existsSync(folder));
  return { agentHomes: existing('quorvane-agent'), yelvoDirs: existing('yelvo-api') };
}

function foldersIn(parent: string): string[] {
  try {
    const entries = readdirSync(parent, { withFileTypes: true });
    return entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(parent, name));
  } catch {
    return []; // nobody has signed in yet
  }
}

export const gatewayPidPath = (agentHome: string): string => join(agentHome, 'gateway.pid');

export const readGatewayPidHints = (agentHome: string): number[] => [
  ...pidIn(join(agentHome, 'gateway_state.json')),
  ...pidIn(gatewayPidPath(agentHome)),
];

export const readYelvoApiPidHints = (folder: string): number[] => pidIn(pidLockPath(folder));

/** A pid file holds a record with a pid or the bare number. */
function pidIn(path: string): number[] {
  try {
    const content: unknown = JSON.parse(readFileSync(path, 'utf8'));
    const pid = typeof content === 'number' ? content : record(content).pid;
    return typeof pid === 'number' && Number.isSafeInteger(pid) && pid > 1 ? [pid] : [];
  } catch {
    return [];
  }
}
