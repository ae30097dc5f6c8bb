// Which connector somebody means: one that is set up, one that the application knows, or one that the vendor publishes.

import type { ConnectorCatalogEntry } from '../../connectors/catalog/catalog.ts';
import type { ConnectorsService } from '../../connectors/connectorsService.ts';
import { entryOf } from '../../connectors/market.ts';
import { type McpRegistryItem, registryItemConnectorId } from '../../connectors/registry/items.ts';
import type { McpRegistry } from '../../connectors/registry/registry.ts';

export interface ConnectorOfferNeeds {
  readonly connectors: Pick<ConnectorsService, 'get'>;
  /** The connectors that the application knows. */
  readonly catalog: () => readonly ConnectorCatalogEntry[];
  readonly registry: Pick<McpRegistry, 'cachedItems' | 'entry' | 'list'>;
}

export class ConnectorOffers {
  readonly #needs: ConnectorOfferNeeds;
  /** Of the market, by the connector's id. */
  readonly #published = new Map<string, ConnectorCatalogEntry>();

  constructor(needs: ConnectorOfferNeeds) {
    this.#needs = needs;
  }

  /** The connector that is meant; null when there is none. */
  idOf(requested: string): string | null {
    const { catalog, connectors } = this.#needs;
    if (orNothing(() => connectors.get(requested)) || orNothing(() => catalog().some(({ id }) => id === requested))) {
      return requested;
    }
    const item = this.#itemOf(requested);
    return item ? registryItemConnectorId(item) : null;
  }

  /** Without asking the vendor. */
  knownEntry(id: string): ConnectorCatalogEntry | undefined {
    return orNothing(() => this.#needs.catalog())?.find((entry) => entry.id === id) ?? this.#published.get(id);
  }

  /** The vendor is asked once. */
  async entry(id: string): Promise<ConnectorCatalogEntry | undefined> {
    const known = this.knownEntry(id);
    if (known || !this.#itemOf(id)) return known;
    const entry = await entryOf(this.#needs, id).catch(() => undefined);
    if (entry) this.#published.set(id, { ...entry, id });
    return this.#published.get(id);
  }

  /** Another account is in use. */
  forget(): void {
    this.#published.clear();
  }

  /** What the vendor publishes, as far as it has been read. */
  #itemOf(requested: string): McpRegistryItem | undefined {
    const items = orNothing(() => this.#needs.registry.cachedItems()) ?? [];
    return items.find((one) => one.name === requested || registryItemConnectorId(one) === requested);
  }
}

function orNothing<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}
