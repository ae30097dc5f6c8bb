// What a turn waits for the search for fitting connectors, while somebody has many of them.

import { rmSync } from 'node:fs';
import { median } from '../../base/median.ts';
import { McpFunnel } from './routing/funnel.ts';
import { openConnectors, transport } from './testing/openConnectors.ts';

const CONNECTORS = 50;
const TOOLS = 20;
const ROUNDS = 30;

export async function benchConnectorHint() {
  const tools = Array.from({ length: TOOLS }, (_, at) => ({
    name: `tool_${at}`,
    description: 'Finds the orders of a customer, by number, by date or by the state of their delivery',
  }));
  const { connectors, device, home } = openConnectors({ testConnector: async () => ({ ok: true, tools }) });
  try {
    for (let at = 0; at < CONNECTORS; at++) {
      connectors.save({ id: `crm-${at}`, name: `Customers of region ${at}`, transport });
      await connectors.test(`crm-${at}`);
    }
    const funnel = new McpFunnel({
      connectors,
      registry: { cachedItems: () => [] },
      settings: { readMcpRoutingSettingsState: () => ({ judge: false, followsSkill: true }) },
    });
    const times: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      const start = performance.now();
      await funnel.routeMcpHintForTurn(`Which orders of region ${round} are late, and why?`);
      times.push(performance.now() - start);
    }
    return { name: `hint among ${CONNECTORS} connectors`, value: median(times), unit: 'ms', atMost: 30 };
  } finally {
    for (const folder of [device, home]) rmSync(folder, { recursive: true, force: true });
  }
}
