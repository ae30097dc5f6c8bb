// How a connector that the application knows is written down. All its texts are source texts.

import type { CatalogField, ConnectorCatalogEntry } from '../../../../bridge/requests/connectorMarket.ts';
import type { ConnectorTransport } from '../../definition/connectorDef.ts';

export type FieldRow = Omit<CatalogField, 'required' | 'secret'> & Partial<Pick<CatalogField, 'required' | 'secret'>>;

export type CatalogRow = Pick<
  ConnectorCatalogEntry,
  'id' | 'name' | 'description' | 'category' | 'icon' | 'transport' | 'homepage'
> &
  Partial<Pick<ConnectorCatalogEntry, 'approval' | 'auth'>> & { readonly fields?: readonly FieldRow[] };

/** A package of the npm registry, and its arguments. */
export const npx = (...args: readonly string[]) =>
  ({ kind: 'stdio', command: 'npx', args: ['-y', ...args] }) satisfies ConnectorTransport;

/** A package of the Python index, and its arguments. */
export const uvx = (...args: readonly string[]): ConnectorTransport => ({ kind: 'stdio', command: 'uvx', args });

export const remote = (url: string): ConnectorTransport => ({ kind: 'http', url });
