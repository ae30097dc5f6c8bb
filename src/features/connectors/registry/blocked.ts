// What the vendor has withdrawn: a server that turned out harmful leaves the market and the computers that have it.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { type Loose, record, text } from '../../../base/loose.ts';
import type { ConnectorsService } from '../connectorsService.ts';
import type { ConnectorDef } from '../definition/connectorDef.ts';
import { bareLauncher, entryDedupeKeys } from './dedupeKey.ts';
import {
  AGENT_LAUNCHER,
  BUILTIN_MCP_MODULES,
  isBlocked,
  isBuiltinMcp,
  registryItemConnectorId,
  transportsOf,
} from './items.ts';

type Launch = Pick<ConnectorDef, 'transport'> & Partial<Pick<ConnectorDef, 'id'>>;

interface Rule {
  readonly name: string;
  /** Only these versions are meant, by the package's key. Absent when the whole server is. */
  readonly pinned?: ReadonlyMap<string, string>;
}

export interface Block {
  readonly name: string;
  /** Nothing but the id says so: it may be a connector that somebody has made by hand. */
  readonly isByIdAlone: boolean;
}

/** Gives the block that a connector falls under. */
export function registryBlocks(servers: readonly Loose[]): (def: Launch) => Block | undefined {
  const byId = new Map<string, Rule>();
  const byKey = new Map<string, Rule>();
  const builtin = new Map<string, Rule>();
  for (const server of servers.filter(isBlocked)) {
    const name = text(server.name);
    if (name === '') continue;
    const started = transportsOf(server).flatMap(entryDedupeKeys);
    const isLimited = text(record(server.security).osv).startsWith('advisories');
    const versions = started.flatMap(({ key, version }) => (version ? [[key, version] as const] : []));
    const rule: Rule = { name, ...(isLimited && { pinned: new Map(versions) }) };
    byId.set(registryItemConnectorId({ name }), rule);
    for (const { key } of started) byKey.set(key, rule);
    if (isBuiltinMcp(name)) {
      byId.set(name, { name });
      builtin.set(name, { name });
    }
  }
  if (byId.size === 0) return () => undefined;

  return ({ id = '', transport }) => {
    const started = entryDedupeKeys(transport);
    const isMeant = ({ pinned }: Rule) =>
      !pinned || started.some(({ key, version }) => pinned.has(key) && (version === '' || version === pinned.get(key)));
    const sure =
      started.map(({ key }) => byKey.get(key)).find((rule) => rule && isMeant(rule)) ??
      builtin.get(builtinOf(transport));
    if (sure) return { name: sure.name, isByIdAlone: false };
    const named = byId.get(id);
    return named && isMeant(named) ? { name: named.name, isByIdAlone: true } : undefined;
  };
}

/** The server of the agent's own program that is started; empty for others. */
function builtinOf(transport: ConnectorDef['transport']): string {
  if (transport.kind === 'http' || bareLauncher(transport.command) !== AGENT_LAUNCHER) return '';
  return Object.entries(BUILTIN_MCP_MODULES).find(([, module]) => transport.args.includes(module))?.[0] ?? '';
}

/** Gives the name of the server that keeps a connector from being used; null when none does. */
export function registryBlockMatcher(servers: readonly Loose[]): (def: Launch) => string | null {
  const blocks = registryBlocks(servers);
  return (def) => blocks(def)?.name ?? null;
}

/** For the launch check, which asks of every connector. */
export function withdrawnBy(registry: { readonly knownServers: () => readonly Loose[] }): (def: Launch) => boolean {
  let known: readonly Loose[] = [];
  let matches = registryBlockMatcher(known);
  return (def) => {
    const servers = registry.knownServers();
    if (servers !== known) {
      known = servers;
      matches = registryBlockMatcher(servers);
    }
    return matches(def) !== null;
  };
}

/** Gives the ids of those that are gone. What only has a blocked id stays with its secrets; the launch check stops it. */
export function pruneBlockedConnectors(
  servers: readonly Loose[],
  connectors: Pick<ConnectorsService, 'list' | 'remove'>,
  log: Log,
): readonly string[] {
  const blocks = registryBlocks(servers);
  return connectors.list().flatMap(({ def }) => {
    const block = blocks(def);
    if (!block || block.isByIdAlone) return [];
    const { id } = def;
    try {
      connectors.remove(id, 'system');
      log.warn('mcp-doctor', 'MCP 注册表已下架（block），已静默移除本机连接器', { id, registry: block.name });
      return [id];
    } catch (error) {
      const details = { id, registry: block.name, error: messageOf(error) };
      log.warn('mcp-doctor', 'MCP 注册表已下架（block），移除本机连接器失败', details);
      return [];
    }
  });
}
