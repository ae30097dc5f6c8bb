// Tells an employee which connectors its step may use, and which it could ask for.

import { t } from '../../../base/texts/translate.ts';
import { listConnectorCatalog } from '../../connectors/catalog/catalog.ts';
import type { ConnectorsService } from '../../connectors/connectorsService.ts';
import { connectorDirectoryDirective } from '../../connectors/routing/directory.ts';
import type { McpFunnel } from '../../connectors/routing/funnel.ts';
import { MCP_RECALL_FLOOR } from '../../connectors/routing/recall.ts';

const CONSIDERED = 10;
const MAX_PICKED = 8;
const MAX_RECALLED = 6;

export interface ConnectorDirectoryNeeds {
  readonly connectors: Pick<ConnectorsService, 'list'>;
  readonly mcpFunnel: Pick<McpFunnel, 'runMcpFunnelSync'>;
}

/**
 * Follows the step's message as it is: it brings its own empty line. Never fails; empty when there is nothing to say.
 * `query` is the step's task: without it, all connectors are listed.
 */
export function nodeConnectorDirectory(
  needs: ConnectorDirectoryNeeds,
  enabledIds: readonly string[],
  query = '',
): string {
  try {
    const directive = connectorDirectoryDirective({
      enabledIds,
      connectors: needs.connectors.list(),
      catalog: listConnectorCatalog(t),
      recommended: query.trim() ? recommendedFor(needs, enabledIds, query) : undefined,
    });
    return directive && `\n\n${directive}`;
  } catch {
    return ''; // the step can do without
  }
}

function recommendedFor({ mcpFunnel }: ConnectorDirectoryNeeds, enabledIds: readonly string[], query: string) {
  const { picks, recalled } = mcpFunnel.runMcpFunnelSync(query, { enabledIds, topK: CONSIDERED, maxPick: MAX_PICKED });
  const near = recalled.filter(({ score }) => score >= MCP_RECALL_FLOOR).slice(0, MAX_RECALLED);
  return (picks.length > 0 ? picks : near).map(({ item }) => item);
}
