// Writes connectors into the agent's settings, and what the settings can't say beside them. Only entries that differ from
// what they should be are written; when nothing differs, the agent keeps running as it is.

import { isDeepStrictEqual } from 'node:util';
import { isRecord, type Loose, text } from '../../base/loose.ts';
import { writeQuorvaneConfigTopLevelBlock } from '../../core/models/agentHome/blocks.ts';
import { clearAgentParked } from '../../core/models/agentHome/parkedServers.ts';
import { fromAgentEntry, toAgentEntry } from './definition/agentEntry.ts';
import type { ToolCollision } from './definition/collisions.ts';
import { type ConnectorDef, isReservedConnectorId } from './definition/connectorDef.ts';
import type { ConnectorRecord, ConnectorRecords, Records } from './records.ts';

export interface Stored {
  readonly home: string;
  /** `mcp_servers` of the agent's settings. */
  readonly servers: Loose;
  readonly records: Records;
}

/** By id. Without a definition the connector goes. */
export type Changes = ReadonlyMap<string, ConnectorDef | undefined>;

export interface PersistNeeds {
  readonly records: Pick<ConnectorRecords, 'write'>;
  /** With what the company decides. */
  readonly effective: (def: ConnectorDef) => ConnectorDef;
  readonly collisions: (
    defs: readonly ConnectorDef[],
    records: Records,
  ) => ReadonlyMap<string, readonly ToolCollision[]>;
  readonly toolTimeoutCapMs?: number | undefined;
}

export const isOn = ({ enabled, approval }: ConnectorDef): boolean => enabled && approval !== 'deny';

/** As the user set it, whatever the company says. Nothing when the entry is no connector. */
export function userDefinition(id: string, { servers, records }: Pick<Stored, 'servers' | 'records'>) {
  if (isReservedConnectorId(id) || !Object.hasOwn(servers, id)) return undefined;
  const record = recordOf(records, id);
  const def = fromAgentEntry(id, servers[id], record);
  return def && record.policyEnforced ? { ...def, enabled: record.enabled ?? def.enabled } : def;
}

export const recordOf = (records: Records, id: string): ConnectorRecord =>
  (Object.hasOwn(records, id) ? records[id] : undefined) ?? {};

/** As the agent reads the switch of an entry. */
function isEntryOn(entry: unknown): boolean {
  const { enabled = true }: Loose = isRecord(entry) ? entry : {};
  if (typeof enabled === 'string') return !['false', 'no', 'off', '0'].includes(enabled.trim().toLowerCase());
  return enabled !== false && enabled !== 0;
}

const isForced = (users: ConnectorDef, effective: ConnectorDef) =>
  users.enabled !== effective.enabled || users.approval !== effective.approval;

/** Whether the agent's settings say something else than user and company. */
export function hasDrifted(users: ConnectorDef, effective: ConnectorDef, entry: unknown, record: ConnectorRecord) {
  return isEntryOn(entry) !== isOn(effective) || isForced(users, effective) !== (record.policyEnforced ?? false);
}

/** `changes.records` take the place of what is stored of these connectors. True when agents must read their settings anew. */
export function persist(
  stored: Stored,
  changes: { readonly defs: Changes; readonly records: Records },
  needs: PersistNeeds,
): boolean {
  const { home, servers } = stored;
  const { defs } = changes;
  const stays = (id: string) => !defs.has(id) || defs.get(id) !== undefined;
  const known = { ...stored.records, ...changes.records };
  const added = [...defs.keys()].filter((id) => !Object.hasOwn(servers, id));
  const ids = [...Object.keys(servers), ...added].filter(stays);
  const users = ids.flatMap((id) => defs.get(id) ?? userDefinition(id, { servers, records: known }) ?? []);
  const effective = users.map(needs.effective);
  const collisions = needs.collisions(effective, known);

  const next = new Map(ids.map((id) => [id, servers[id]]));
  const records = new Map(Object.entries(known).filter(([id]) => stays(id)));
  for (const [index, def] of effective.entries()) {
    const usersDef = users[index] ?? def;
    const { id } = def;
    const entry = Object.hasOwn(servers, id) ? servers[id] : undefined;
    const record = recordOf(known, id);
    const excludes = (collisions.get(id) ?? []).filter(({ collided }) => collided).map(({ name }) => text(name));
    const { managedExcludes: previous = [] } = record;
    const isSame = isDeepStrictEqual(excludes, previous) && !hasDrifted(usersDef, def, entry, record);
    if (!defs.has(id) && isSame) continue;
    const { toolTimeoutCapMs } = needs;
    next.set(id, toAgentEntry(def, entry, { toolTimeoutCapMs, excludes, previousManagedExcludes: previous }));
    const { policyEnforced: _, ...others } = record;
    const forced = isForced(usersDef, def) && ({ policyEnforced: true, enabled: usersDef.enabled } as const);
    records.set(id, { ...others, managedExcludes: excludes, ...forced });
  }
  if (defs.size > 0) clearAgentParked(home, [...defs.keys()]);
  return write(stored, Object.fromEntries(next), Object.fromEntries(records), needs);
}

/** The records go first: an entry without its record would count as one that needs no questions. */
function write(stored: Stored, next: Loose, records: Records, needs: PersistNeeds): boolean {
  const { home, servers, records: before } = stored;
  const isChanged = !isDeepStrictEqual(before, records);
  if (isChanged) needs.records.write(records);
  if (isDeepStrictEqual(servers, next)) return false;
  try {
    return writeQuorvaneConfigTopLevelBlock(home, 'mcp_servers', Object.keys(next).length > 0 ? next : undefined);
  } catch (error) {
    if (isChanged) needs.records.write(before);
    throw error;
  }
}
