// Processes that an agent started to go on beyond its turn, such as a development server. Whoever ends the agent spares
// them.

import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { list, number, record } from '../loose.ts';

const MAX_FILE_BYTES = 5 * 1024 * 1024;

/** Nothing when the agent's home or its list can't be read. */
export function readRegisteredBackgroundPids(agentHome: string | undefined): number[] {
  if (!agentHome) return [];
  try {
    const path = join(agentHome, 'processes.json');
    const file = statSync(path);
    if (!file.isFile() || file.size > MAX_FILE_BYTES) return [];
    const pids = list(JSON.parse(readFileSync(path, 'utf8'))).map((entry) => number(record(entry).pid));
    return pids.filter((pid) => Number.isSafeInteger(pid) && pid > 1);
  } catch {
    return [];
  }
}
