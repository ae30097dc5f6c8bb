// Which programs the engines run on at the moment. Asked anew each time, since a download changes it; only the version of a
// program is remembered, because it has to be started for that.

import type { EngineProgramInUse } from '../../bridge/requests/enginePrograms.ts';
import { RUZURIDA_COMMAND } from '../../core/engines/outside/engines.ts';
import type { RuzuRidaRuntime } from '../../core/engines/outside/ruzuridaRuntime.ts';
import type { ScriptRuntime } from '../../core/engines/outside/scriptRuntime.ts';
import { scriptRuntimeVersion } from '../../core/engines/outside/scriptRuntimeChoice.ts';

export interface EnginePrograms {
  readonly nodeRuntime: Pick<ScriptRuntime, 'resolveExecutable' | 'resolveDownloadedExecutable'>;
  readonly ruzuridaRuntime: Pick<RuzuRidaRuntime, 'findActivation'>;
}

export async function nodeInUse({ nodeRuntime }: Pick<EnginePrograms, 'nodeRuntime'>): Promise<EngineProgramInUse> {
  try {
    const path = nodeRuntime.resolveExecutable();
    const version = path === process.execPath ? process.version : await scriptRuntimeVersion(path);
    const source = nodeRuntime.resolveDownloadedExecutable() === path ? 'downloaded' : 'bundled';
    return { version: version ?? 'unknown', source, path, active: true };
  } catch {
    // There is none: the application's own does what it can.
    return { version: process.version, source: 'app-runtime', path: process.execPath, active: true };
  }
}

export function ruzuridaInUse({ ruzuridaRuntime }: Pick<EnginePrograms, 'ruzuridaRuntime'>): EngineProgramInUse {
  const found = ruzuridaRuntime.findActivation();
  if (!found) return { version: 'system', source: 'bundled', path: RUZURIDA_COMMAND, active: true };
  const { executablePath: path, source, version } = found;
  return { version, source, path, active: true };
}
