// The market of connectors, and the hints that tell employees of fitting ones.

import { messageOf } from '../../base/errors/messageOf.ts';
import { text } from '../../base/loose.ts';
import { mainSiteUrl } from '../../core/accounts/cloudAddresses.ts';
import type { ConnectorsService } from '../../features/connectors/connectorsService.ts';
import { registerConnectorMarket } from '../../features/connectors/market.ts';
import { pruneBlockedConnectors } from '../../features/connectors/registry/blocked.ts';
import { enforceRegistryEnv } from '../../features/connectors/registry/enforcedVariables.ts';
import { McpRegistry } from '../../features/connectors/registry/registry.ts';
import { McpFunnel } from '../../features/connectors/routing/funnel.ts';
import { McpRoutingSettingsFile } from '../../features/connectors/routing/settings.ts';
import type { SkillRoutingSettingsFile } from '../../features/skills/routing/settings.ts';
import type { Connectors } from './connectors.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';
import type { HintSources } from './turnHints.ts';

/** Not while the application starts. */
const FIRST_LOOK_AFTER_MS = 20_000;
/**
 * 6 × 60 × 60,000 ms are 21,600,000 ms, six hours.
 */
const LOOK_EVERY_MS = 6 * 60 * 60_000;

/** `connectors` are there once it has been opened: what the vendor withdraws leaves them. */
export function openConnectorRegistry(
  { desktop, scope, settings }: Pick<RuntimeNeeds, 'desktop' | 'scope' | 'settings'>,
  connectors: () => ConnectorsService,
): McpRegistry {
  const { log } = desktop;
  // The connectors are asked for only inside onServers, never while the registry is built. The
  // caller creates the registry first and the service after it, so calling connectors() here at
  // once would fail.
  return new McpRegistry({
    // The same for all accounts.
    cacheFile: scope.devicePath('connector-market.json'),
    // The address is put together at each call, so a changed base URL in the configuration counts
    // from the next request on.
    base: () => `${mainSiteUrl(text(settings.appConfig.auth?.api?.baseUrl))}/cdn/mcp`,
    // Runs with each list of servers that the registry reports. Blocked connectors go first, then
    // the variables the registry demands are set on what is left, and the safety check comes last,
    // so it judges the connectors as they now stand.
    onServers: (servers) => {
      pruneBlockedConnectors(servers, connectors(), log);
      enforceRegistryEnv(servers, connectors(), log);
      connectors().disableUnsafe();
    },
    log,
  });
}

export interface ConnectorMarketNeeds extends RuntimeNeeds, Pick<Connectors, 'connectors' | 'connectorRegistry'> {
  readonly skillRoutingSettings: Pick<SkillRoutingSettingsFile, 'readSkillRoutingSettings'>;
  /** That people didn't want in this conversation. */
  readonly declinedConnectors: (conversationId: string) => ReadonlySet<string>;
}

export function openConnectorMarket(needs: ConnectorMarketNeeds) {
  const {
    connectorRegistry: registry,
    connectors,
    declinedConnectors,
    desktop,
    handlers,
    scope,
    skillRoutingSettings,
  } = needs;
  const routingSettings = new McpRoutingSettingsFile(scope, skillRoutingSettings);
  registerConnectorMarket(handlers, {
    connectors,
    registry,
    routingSettings,
  });
  // Nobody waits for this look and its result is dropped. The catch turns a failure into a
  // warning, since a rejection from a timer would otherwise go unhandled.
  const look = () =>
    void registry.list().catch((error) => {
      desktop.log.warn('mcp-doctor', '检查已装连接器失败', { error: messageOf(error) });
    });
  // Both timers count from the opening: the first look comes after 20 seconds, the next six hours
  // after the opening, not after the first look. unref keeps them from holding the process alive.
  setTimeout(look, FIRST_LOOK_AFTER_MS).unref();
  setInterval(look, LOOK_EVERY_MS).unref();
  const mcpFunnel = new McpFunnel({ connectors, registry, settings: routingSettings });
  // Fits the funnel to what the turn hints expect. The refused connectors are asked for at each
  // turn, so a refusal counts from the next message on, and only the hint of the funnel's answer
  // is passed on.
  const routeMcpHintForTurn: HintSources['routeMcpHintForTurn'] = async ({ conversation, message, signal }, judge) => {
    const { hint } = await mcpFunnel.routeMcpHintForTurn(message, {
      enabledIds: conversation.connectorIds,
      declinedIds: declinedConnectors(conversation.id),
      judge,
      signal,
    });
    return hint;
  };
  return { mcpFunnel, routeMcpHintForTurn };
}
