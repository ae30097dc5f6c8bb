// What an employee may use in a step: the tools that its task needs, and the connectors that people picked for it.

import type { Log } from '../../../base/log/log.ts';
import type { ConnectorsService } from '../../connectors/connectorsService.ts';
import { isUsableConnector } from '../../connectors/standing.ts';
import { DESKTOP_MCP_TOOLSETS, FULL_DESKTOP_TOOLSETS } from '../../conversations/desktopToolsets.ts';
import { connectorToolsets } from '../../conversations/settings/chosenConnectors.ts';
import { requirementsForNode } from '../../set-up/requirements/ofStep.ts';
import type { NodeConfig } from '../document/definition.ts';
import { resolveNodeToolsets } from '../toolsets.ts';
import { type PickedResources, resolveNodePickedResources, sessionToolsetsWithPicked } from './pickedResources.ts';

export interface StepToolNeeds {
  readonly connectors: Pick<ConnectorsService, 'list'>;
  readonly log: Pick<Log, 'warn'>;
}

interface PickingStep {
  readonly runId: string;
  readonly nodeId: string;
  readonly config: NodeConfig | undefined;
}

/** What a person picked for the step and can't be used now is left out. */
export function usablePicked({ connectors, log }: StepToolNeeds, step: PickingStep): PickedResources {
  const { config, nodeId, runId } = step;
  const picked = resolveNodePickedResources(config, {
    connector: (id) => {
      const found = connectors.list().find(({ def }) => def.id === id);
      return { usable: found !== undefined && isUsableConnector(found), name: found?.def.name ?? id };
    },
  });
  const { unusableConnectorIds: connectorIds } = picked;
  if (connectorIds.length > 0) {
    log.warn('groupRelay', '节点点名的连接器现在用不了，这次运行不挂', { runId, nodeId, connectorIds });
  }
  return picked;
}

export const toolsetsFor = (toolsets: readonly string[] | undefined, picked: PickedResources) =>
  sessionToolsetsWithPicked(toolsets, picked, [...FULL_DESKTOP_TOOLSETS, ...DESKTOP_MCP_TOOLSETS]);

export interface EquippedStep {
  readonly name: string;
  readonly config: NodeConfig;
  readonly picked: PickedResources;
  /** The connectors of the whole task; nothing: all that there are. */
  readonly chosen?: readonly string[] | undefined;
}

/** Besides what the step can't do without, it has the connectors of its task. */
export function stepToolsets({ chosen, config, name, picked }: EquippedStep): readonly string[] | undefined {
  const needed = requirementsForNode({ config }).flatMap((need) => (need.kind === 'connector' ? [need.id] : []));
  const own = [...picked.connectors.map(({ id }) => id), ...needed];
  const toolsets = connectorToolsets(chosen, toolsetsFor(resolveNodeToolsets(config, { name }), picked), own);
  return toolsets && [...new Set([...toolsets, ...needed.map((id) => `mcp-${id}`)])];
}
