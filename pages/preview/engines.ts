// One engine that works, one that can do less and one that isn't there.

import type { EngineRow } from '../../src/bridge/requests/engines.ts';

const engine = (engineId: string, displayName: string, healthy: boolean, message: string): EngineRow => ({
  engineId,
  displayName,
  capabilities: {},
  kind: 'agent',
  health: { healthy, message, lastCheckedAt: Date.now() },
});

export function scriptedEngines() {
  const engines = [
    engine('quorvane-agent', 'Quorvane Agent', true, 'Ready'),
    engine('ruzurida', 'RuzuRida', true, 'Its program is not on this computer: it can talk, but use no tools'),
    engine('hermes', 'Hermes', false, 'It is not installed on this computer'),
  ];
  let active = engines[0];
  return {
    engineList: async () => engines,
    engineGetActive: async () => active ?? null,
    engineSetActive: async ({ engineId }: { engineId: string }) => {
      active = engines.find((one) => one.engineId === engineId);
      return { ok: true, engineId };
    },
  };
}
