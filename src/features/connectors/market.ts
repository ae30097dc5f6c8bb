// The market of connectors as pages see it: those that the application knows and those that the vendor publishes, in one list.

import { CodedError } from '../../base/codedError.ts';
import { record, text } from '../../base/loose.ts';
import { getLocale, t } from '../../base/texts/translate.ts';
import { SOURCE_LOCALE } from '../../base/texts/uiLocale.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import type { ConnectorAdded, ConnectorMarket, ConnectorOffer } from '../../bridge/requests/connectorMarket.ts';
import { installConnector } from './catalog/addition.ts';
import {
  CATALOG_CATEGORY_ORDER,
  type ConnectorCatalogEntry,
  catalogCategoryLabel,
  requiresOf,
} from './catalog/catalog.ts';
import { readConnectorCatalog } from './catalog/runtimes.ts';
import type { ConnectorsService } from './connectorsService.ts';
import { entryDedupeKey } from './registry/dedupeKey.ts';
import { registryTexts } from './registry/displayTexts.ts';
import { type McpRegistryItem, registryItemConnectorId, transportOfItem } from './registry/items.ts';
import type { McpRegistry } from './registry/registry.ts';
import type { McpRoutingSettingsFile } from './routing/settings.ts';

export interface ConnectorMarketNeeds {
  readonly connectors: Pick<ConnectorsService, 'get' | 'list' | 'save' | 'setEnabled' | 'setSecret' | 'test'>;
  readonly registry: Pick<McpRegistry, 'cachedItems' | 'entry' | 'list'>;
  readonly routingSettings: McpRoutingSettingsFile;
}

export function registerConnectorMarket({ handle }: Registrar, needs: ConnectorMarketNeeds): void {
  const { connectors, routingSettings } = needs;
  handle('CONNECTORS_MARKET', ({ how }) => marketOf(needs, how));
  handle('CONNECTORS_MARKET_ENTRY', ({ id }) => entryOf(needs, text(id)));
  handle('SETTINGS_CONNECTORS_ADD', async ({ id, values }): Promise<ConnectorAdded> => {
    const given = Object.entries(record(values)).map(([key, value]) => [key, text(value)]);
    // The entry is looked up before the id is checked, because the check and its message use the
    // id and name of the entry found, not what the page sent.
    const entry = await entryOf(needs, text(id));
    if (connectors.get(entry.id)) {
      throw new CodedError('CONNECTOR_ID_TAKEN', t('「{p0}」已经添加过了', { p0: entry.name }));
    }
    // A failure that installConnector returns is passed on beside the current list instead of
    // being thrown, so the page can show both. What it throws still fails the request.
    const error = await installConnector(connectors, entry, Object.fromEntries(given));
    return { connectors: connectors.list(), ...(error && { error }) };
  });
  handle('MCP_ROUTING_SETTINGS', (wanted) => routingSettings.writeMcpRoutingSettings(record(wanted)));
}

/**
 * `how` picks the effort: "known" takes the published items already cached and never calls the
 * registry's list, "anew" asks catalog and registry to read again, and anything else takes what
 * both give by default.
 */
async function marketOf({ registry }: ConnectorMarketNeeds, how: unknown): Promise<ConnectorMarket> {
  const { entries, runtime } = readConnectorCatalog(how === 'anew');
  const { error, items } =
    how === 'known' ? { items: registry.cachedItems(), error: undefined } : await registry.list(how === 'anew');
  // Two connectors are the same when their transports give the same key, whatever their ids or
  // names. The application's own entry wins and the published one is left out.
  const known = new Set(entries.map(({ transport }) => entryDedupeKey(transport)));
  const others = items.filter((item) => !known.has(entryDedupeKey(transportOfItem(item))));
  // The application's own entries always count as verified; published ones carry the flag of their
  // item.
  const offers = [...entries.map((entry) => ({ ...offerOf(entry), verified: true })), ...others.map(publishedOffer)];
  const placeOf = ({ category }: ConnectorOffer) => CATALOG_CATEGORY_ORDER.indexOf(category);
  // Sorting is stable, so within a category the application's own entries stay ahead of the
  // published ones. An error from the registry doesn't fail the request: the offers at hand are
  // returned with a general sentence in place of the error itself.
  return {
    offers: offers.sort((one, other) => placeOf(one) - placeOf(other)),
    programs: { managed: runtime.managed, uv: runtime.uv },
    ...(error && { error: t('暂时连不上连接器市场，这里可能缺少一些连接器') }),
  };
}

const offerOf = ({ category, categoryLabel, description, homepage, id, name, requires }: ConnectorCatalogEntry) => ({
  id,
  name,
  description,
  category,
  categoryLabel,
  ...(homepage && { homepage }),
  ...(requires && { requires }),
});

/**
 * Gives a published item the shape that offerOf gives a catalog entry. Its id must come from
 * registryItemConnectorId, because entryOf finds the item again by computing the same id.
 */
function publishedOffer(item: McpRegistryItem): ConnectorOffer {
  const { category, homepage, verified } = item;
  const requires = requiresOf(transportOfItem(item));
  return {
    id: registryItemConnectorId(item),
    ...registryTexts(item, getLocale() === SOURCE_LOCALE),
    category,
    categoryLabel: catalogCategoryLabel(category, t),
    verified,
    ...(homepage && { homepage }),
    ...(requires && { requires }),
  };
}

/** When a published one has changed since the list was read, the list is read anew. */
export async function entryOf(
  { registry }: Pick<ConnectorMarketNeeds, 'registry'>,
  id: string,
): Promise<ConnectorCatalogEntry> {
  // The application's own entries are searched first, so the registry isn't asked for an id that
  // they hold.
  const known = readConnectorCatalog().entries.find((entry) => entry.id === id);
  if (known) return known;
  const nameIn = (items: readonly McpRegistryItem[]) =>
    items.find((item) => registryItemConnectorId(item) === id)?.name;
  // Pages know ids, while the registry is asked by name. The cache is tried first, the list is
  // awaited only when the cache has no match, and at last the id itself serves as the name.
  const name = nameIn(registry.cachedItems()) ?? nameIn((await registry.list()).items) ?? id;
  try {
    // The `await` is needed: a promise returned without it would reject outside this `try`, and
    // the list would never be read anew.
    return await registry.entry(name);
  } catch (error) {
    if (!(error instanceof CodedError) || error.code !== 'MANIFEST_CHANGED') throw error;
    await registry.list(true);
    // There is one more attempt, with the name found before. If it fails too, the error reaches
    // the caller.
    return registry.entry(name);
  }
}
