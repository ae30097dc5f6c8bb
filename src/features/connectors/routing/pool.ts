// All connectors that may help with a request: those that the user has, and those that could be had.

import type { ConnectorCatalogEntry } from '../catalog/catalog.ts';
import type { ConnectorRuntime } from '../definition/connectorDef.ts';
import { type McpRegistryItem, registryItemConnectorId } from '../registry/items.ts';
import { isUsableConnector } from '../standing.ts';

export type McpStatus =
  /** Employees of this chat can use it now. */
  | 'enabled'
  /** It works, but this chat does without it. */
  | 'ready'
  | 'needs_auth'
  /** Not the user's yet: one that the application knows, or one that the vendor publishes. */
  | 'catalog'
  | 'registry';

export interface McpPoolItem {
  readonly id: string;
  readonly name: string;
  readonly nameEn?: string;
  readonly description: string;
  readonly category: string;
  readonly homepage?: string;
  readonly status: McpStatus;
  readonly installed: boolean;
  readonly verified?: boolean;
  readonly registryName?: string;
  /**
   * The labels of the fields marked as required, or the credential names of a published item. An
   * installed connector without a catalogue entry gets an empty list, whatever it needs.
   */
  readonly requiredFieldLabels: readonly string[];
  readonly oauth: boolean;
}

export interface PoolSources {
  readonly enabledIds: readonly string[];
  readonly connectors: readonly ConnectorRuntime[];
  readonly catalog: readonly ConnectorCatalogEntry[];
  readonly registryItems: readonly McpRegistryItem[];
}

/** What is there already stands for its entry in the catalogue; what is forbidden isn't offered in any form. */
export function buildMcpPool({ catalog, connectors, enabledIds, registryItems }: PoolSources): readonly McpPoolItem[] {
  const entries = new Map(catalog.map((entry) => [entry.id, entry]));
  // Collected by id before anything is added, so denying an installed connector also keeps out a
  // catalogue entry or registry item with the same id.
  const denied = new Set(connectors.filter(({ def }) => def.approval === 'deny').map(({ def }) => def.id));
  const pool = new Map<string, McpPoolItem>();
  // The first item with an id wins and later ones are dropped, not merged, so the order of the
  // loops below is a ranking: installed, catalogue, registry. Turned round, a connector that the
  // user has could show up as one still to be had.
  const add = (item: McpPoolItem) => {
    if (item.id !== '' && !denied.has(item.id) && !pool.has(item.id)) pool.set(item.id, item);
  };
  for (const connector of connectors) add(installed(connector, entries.get(connector.def.id), enabledIds));
  for (const entry of catalog) add({ ...described(entry), status: 'catalog', installed: false, verified: true });
  for (const item of registryItems) if (item.name) add(published(item));
  return [...pool.values()];
}

const described = ({ auth, category, description, fields, homepage, id, name }: ConnectorCatalogEntry) => ({
  id,
  name,
  description,
  category,
  ...(homepage && { homepage }),
  requiredFieldLabels: fields.filter(({ required }) => required).map(({ label }) => label),
  oauth: auth === 'oauth',
});

function installed(
  connector: ConnectorRuntime,
  entry: ConnectorCatalogEntry | undefined,
  enabledIds: readonly string[],
): McpPoolItem {
  const { auth, id, name } = connector.def;
  // Counts only for a usable connector: an id in enabledIds whose connector isn't usable still
  // ends as needs_auth.
  const usable = enabledIds.includes(id) ? 'enabled' : 'ready';
  // Without a catalogue entry there is no description to share words with, so recall has only the
  // id and the name to go by.
  const known = entry
    ? described(entry)
    : { name: id, description: '', category: 'other', requiredFieldLabels: [], oauth: false };
  // The entry is spread first so that the connector's own id and name override it, while
  // description, category, homepage and labels stay. An empty name falls back to the entry's name
  // or the id. OAuth on either side is enough.
  return {
    ...known,
    id,
    name: name || known.name,
    status: isUsableConnector(connector) ? usable : 'needs_auth',
    installed: true,
    oauth: auth.kind === 'oauth' || known.oauth,
  };
}

function published(item: McpRegistryItem): McpPoolItem {
  const { category, credentials, description, descriptionZh, displayName, displayNameEn, homepage, name } = item;
  // Recall compares both the id and registryName, which differ: the tests' slack has the id
  // market-slack. Both descriptions are joined so that words of a Chinese or an English request
  // can match.
  return {
    id: registryItemConnectorId(item),
    name: displayName || name,
    nameEn: displayNameEn || name,
    description: [descriptionZh, description].filter(Boolean).join(' / '),
    category,
    ...(homepage && { homepage }),
    status: 'registry',
    installed: false,
    verified: item.verified,
    registryName: name,
    requiredFieldLabels: credentials.filter(({ required }) => required).map((credential) => credential.name),
    oauth: item.runtime.kind === 'http' && item.runtime.auth === 'oauth',
  };
}
