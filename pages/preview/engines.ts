// One engine that works, one that can do less and one that isn't there. The programs below them can be replaced.

import type { EngineProgramDownload, EngineProgramInUse } from '../../src/bridge/requests/enginePrograms.ts';
import type { EngineRow } from '../../src/bridge/requests/engines.ts';
import type { Surroundings } from './windowServices.ts';

/**
 * Lists three engines, lets one be made active, and plays the download of the programs they run
 * on. The active engine and the programs in use are closure state, read afresh by each status
 * request. A download pushes its progress on the 'program' channel and then records the new
 * version, which also decides whether an update is offered.
 */
const engine = (engineId: string, displayName: string, healthy: boolean, message: string): EngineRow => ({
  engineId,
  displayName,
  capabilities: {},
  kind: 'agent',
  health: { healthy, message, lastCheckedAt: Date.now() },
});

export function scriptedEngines({ hear, push }: Pick<Surroundings, 'hear' | 'push'>) {
  const engines = [
    engine('quorvane-agent', 'Quorvane Agent', true, 'Ready'),
    engine('ruzurida', 'RuzuRida', true, 'Its program is not on this computer: it can talk, but use no tools'),
    engine('hermes', 'Hermes', false, 'It is not installed on this computer'),
  ];
  // Points at a row of the list, not a copy. It becomes undefined when an unknown id is chosen,
  // and engineGetActive then gives null.
  let active = engines[0];
  const inUse = (version: string, source: EngineProgramInUse['source'] = 'bundled'): EngineProgramInUse => ({
    ...{ version, source, path: '', active: true },
  });
  // The keys are the download kinds, which is how download finds the entry to replace.
  const programs = { node: inUse('v24.11.0'), ruzurida: inUse('system') };
  async function download(kind: EngineProgramDownload['kind'], version: string) {
    // 21 steps of 100 ms, about 2.1 s. Just the last, at 100, has the status 'completed'.
    for (let percent = 0; percent <= 100; percent += 5) {
      const status = percent < 100 ? 'downloading' : 'completed';
      push('program', { kind, version, percent, bytesDownloaded: 0, totalBytes: 0, status });
      await new Promise((resolve) => setTimeout(resolve, 100));
    }
    // Comes after the loop, so a status request during the download still gets the old version.
    programs[kind] = inUse(version, 'downloaded');
    return { success: true as const };
  }
  return {
    getRuntimeStatus: async () => ({
      ...{ downloads: [], nodeRuntime: programs.node, ruzuridaRuntime: programs.ruzurida },
    }),
    downloadNodeRuntime: ({ version }: { version: string }) => download('node', version),
    downloadRuzuridaRuntime: ({ version }: { version: string }) => download('ruzurida', version),
    // 'system' differs from '2.1.0', so an update is offered at first; once that version has been
    // downloaded, none is.
    checkRuzuridaUpdate: async () =>
      programs.ruzurida.version === '2.1.0' ? { available: false } : { available: true, version: '2.1.0' },
    onRuntimeDownloadProgress: hear('program'),
    onSystemResumed: hear('resumed'),
    engineList: async () => engines,
    engineGetActive: async () => active ?? null,
    engineSetActive: async ({ engineId }: { engineId: string }) => {
      active = engines.find((one) => one.engineId === engineId);
      return { ok: true, engineId };
    },
  };
}
