// The market of connectors: those that the application knows, and those that the vendor publishes. A few values, and one of
// them is the user's own.

import type { ConnectorApproval, ConnectorRuntime, ConnectorTransport } from './connectors.ts';

export interface ConnectorMarketRequests {
  /** "known": what can be told at once; "anew": the vendor is asked in any case. */
  CONNECTORS_MARKET: { asks: { readonly how?: 'known' | 'anew' }; gets: ConnectorMarket };
  /** What has to be filled in; for a published one the vendor is asked. */
  CONNECTORS_MARKET_ENTRY: { asks: { readonly id: string }; gets: ConnectorCatalogEntry };
  /** Adds it and tries it. The values stand under the keys of the entry's fields. */
  SETTINGS_CONNECTORS_ADD: {
    asks: { readonly id: string; readonly values: Readonly<Record<string, string>> };
    gets: ConnectorAdded;
  };
  /** Whether a model helps to choose connectors for a message. */
  MCP_ROUTING_SETTINGS: { asks: { readonly judge?: boolean }; gets: McpRoutingSettingsState };
}

/** A value that the user gives. */
export interface CatalogField {
  /** Of a variable, a header or a placeholder; "token" for the service's access token. */
  readonly key: string;
  readonly target: 'auth' | 'env' | 'header' | 'arg' | 'url';
  readonly label: string;
  readonly hint?: string;
  readonly placeholder?: string;
  /** Where people get the value. */
  readonly applyUrl?: string;
  readonly defaultValue?: string;
  readonly required: boolean;
  readonly secret: boolean;
}

/** What this computer needs to run it: Node with npx, or uv. */
export type ConnectorProgramNeed = 'managed' | 'uv';

export interface ConnectorCatalogEntry {
  /** The connector gets it. */
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly category: string;
  readonly categoryLabel: string;
  readonly icon: string;
  readonly transport: ConnectorTransport;
  readonly auth: 'none' | 'oauth';
  readonly fields: readonly CatalogField[];
  readonly approval: ConnectorApproval;
  readonly requires?: ConnectorProgramNeed;
  readonly homepage?: string;
  /** Only of those that the vendor publishes. */
  readonly registry?: { readonly name: string; readonly verified: boolean };
}

/** One row of the market. */
export type ConnectorOffer = Pick<
  ConnectorCatalogEntry,
  'id' | 'name' | 'description' | 'category' | 'categoryLabel' | 'requires' | 'homepage'
> & {
  /** Somebody has looked at it. */
  readonly verified: boolean;
};

export interface ConnectorMarket {
  readonly offers: readonly ConnectorOffer[];
  /** What of these this computer has. */
  readonly programs: Readonly<Record<ConnectorProgramNeed, boolean>>;
  /** Why those that the vendor publishes may be old or missing. */
  readonly error?: string;
}

export interface ConnectorAdded {
  readonly connectors: readonly ConnectorRuntime[];
  /** It is there, but doesn't work yet. */
  readonly error?: string;
}

export interface McpRoutingSettingsState {
  readonly judge: boolean;
  /** Nobody has chosen for connectors: they follow the switch of skills. */
  readonly followsSkill: boolean;
}
