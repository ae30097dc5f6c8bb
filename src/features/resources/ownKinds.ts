// What the application itself knows: the forms of the agent's program, components that it installs, connectors and
// employees.

import { t } from '../../base/texts/translate.ts';
import type { ConnectorRuntime } from '../../bridge/requests/connectors.ts';
import { type CatalogConnectors, installConnector } from '../connectors/catalog/addition.ts';
import { type ConnectorCatalogEntry, listConnectorCatalog } from '../connectors/catalog/catalog.ts';
import type { LoadedRole } from '../conversations/roles/catalogue.ts';
import type { Found, ResourceProvider, ResourceProviders } from './gateway.ts';
import { type AgentPlace, runtimeEntries } from './runtimeLayouts.ts';

/**
 * One part that the application can install. It becomes an entry of the kind "binary".
 */
export interface Component {
  readonly id: string;
  /** For people. */
  readonly name: string;
  /**
   * Becomes the entry's availability. While it is false, the entry gets a reason, "not_installed"
   * if none is given.
   */
  readonly installed: boolean;
  readonly location?: string;
  /** Why it can't be used. */
  readonly reason?: string;
}

/**
 * Mostly functions, called anew for every listing, so that the entries show the state of that
 * moment.
 */
export interface OwnKindNeeds {
  readonly agent: () => AgentPlace;
  readonly components: () => Promise<readonly Component[]>;
  /**
   * Listing needs list() and get(); the whole object is passed on to installConnector when a
   * preset is installed.
   */
  readonly connectors: CatalogConnectors & { list(): readonly ConnectorRuntime[] };
  readonly roles: () => readonly LoadedRole[];
}

/**
 * Of these four kinds only "mcp" has an acquire, so the gateway refuses to install anything of the
 * others.
 */
export const ownKinds = (
  needs: OwnKindNeeds,
): Required<Pick<ResourceProviders, 'runtime' | 'binary' | 'mcp' | 'role'>> => ({
  runtime: { list: async () => runtimeEntries(needs.agent()) },
  binary: { list: async () => (await needs.components()).map(component) },
  mcp: connectorKind(needs.connectors),
  role: {
    // A role with an empty name is shown by its id, and the location is left out when there is no
    // file path.
    list: async () =>
      needs.roles().map(({ department, engine, filePath, id, name, source }) => ({
        ...{ id, name: name || id, available: true, enabled: true },
        ...(filePath && { location: filePath }),
        detail: { department, source, engine },
      })),
  },
});

/** They are installed when somebody needs them: a missing one is no fault. */
const component = ({ id, installed, location, name, reason }: Component): Found => ({
  ...{ id, name, available: installed, enabled: true },
  ...(location && { location }),
  ...(!installed && { reason: reason || 'not_installed', detail: { optional: true } }),
});

/**
 * Keeps an offer apart from the connector that it turns into: "preset:x" is offered, and once
 * installed the entry is plain "x".
 */
const PRESET = 'preset:';

/** Those that are there, then those that need no more than a click. */
function connectorKind(connectors: OwnKindNeeds['connectors']): ResourceProvider {
  // Worked out at each call and not kept, so an offer disappears as soon as a connector with its
  // id exists.
  const offered = () => listConnectorCatalog(t).filter((entry) => !connectors.get(entry.id) && needsNothing(entry));
  return {
    async list() {
      // A connector in trouble still counts as available, as it is set up. Its last error is given
      // as the reason only while the status is "error", so an error it has recovered from isn't
      // shown.
      const present = connectors.list().map(({ def, lastError, status, tools }) => ({
        ...{ id: def.id, name: def.name, available: true, enabled: def.enabled },
        location: locationOf(def.transport),
        ...(status === 'error' && lastError && { reason: lastError }),
        detail: { status, tools: tools.length, approval: def.approval, source: 'server' },
      }));
      // These are the entries of this kind marked acquirable, which the gateway demands before it
      // calls acquire for a listed entry.
      const presets = offered().map(({ description, id, name }) => ({
        ...{ id: PRESET + id, name, available: false, enabled: true, acquirable: true as const },
        ...{ reason: 'not_installed', detail: { description, source: 'preset' } },
      }));
      return [...present, ...presets];
    },
    async acquire(id, onProgress) {
      // The id is looked up among the current offers, so one that was installed in the meantime,
      // or that needs a key, isn't found and nothing is started.
      const entry = offered().find((one) => PRESET + one.id === id);
      if (!entry) return { ok: false, message: t('没有找到这一项，请刷新列表') };
      onProgress(t('安装 MCP {preset}…', { preset: entry.name }));
      // The result is either undefined for success or the message to show. No values are passed
      // along, since an offered entry has no required field without a default.
      const problem = await installConnector(connectors, entry, {});
      return { ok: problem === undefined, message: problem ?? t('MCP {p0} 已安装', { p0: entry.name }) };
    },
  };
}

/** Agents read this, too: behind its host an address may hold a key. */
const locationOf = (transport: ConnectorRuntime['def']['transport']) =>
  transport.kind === 'http' ? (URL.parse(transport.url)?.origin ?? '') : transport.command;

/**
 * Optional fields don't matter. A required one passes only with a default that isn't empty, so
 * required with "" keeps the connector out of the offers.
 */
const needsNothing = ({ auth, fields }: ConnectorCatalogEntry) =>
  auth === 'none' && fields.every(({ defaultValue, required }) => !required || defaultValue);
