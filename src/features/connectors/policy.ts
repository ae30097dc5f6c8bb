// What the company decides about connectors: which are on, and what their calls need. Its word replaces the user's own,
// which returns when the company takes it back.

import { record } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import { assertNotLocked, forcedValue, type Lookup } from '../../core/governance/locks.ts';
import type { ConnectorApproval, ConnectorDef } from './definition/connectorDef.ts';
import { APPROVAL_STRICTNESS, isConnectorApproval } from './definition/toolAccess.ts';

export interface Forced {
  readonly enabled?: boolean;
  readonly approval?: ConnectorApproval;
}

/** Nothing when the company leaves the connector to its user. */
export function forcedFor(governance: Lookup, id: string): Forced | undefined {
  const key = `connectors.${id}`;
  const all = record(forcedValue(governance, ['connectors'])?.value);
  const whole = forcedValue(governance, [key])?.value ?? (Object.hasOwn(all, id) ? all[id] : undefined);
  const own = (field: string) => forcedValue(governance, [`${key}.${field}`])?.value;
  const enabled = [own('enabled'), whole === false ? false : record(whole).enabled].find(
    (value) => typeof value === 'boolean',
  );
  const approval = [own('approval'), record(whole).approval].find(isConnectorApproval);
  if (enabled === undefined && approval === undefined) return undefined;
  return { ...(enabled !== undefined && { enabled }), ...(approval && { approval }) };
}

/** A tool's own level stays where it is at least as strict. */
export function applyForced(def: ConnectorDef, forced: Forced | undefined): ConnectorDef {
  if (!forced) return def;
  const { approval } = forced;
  if (!approval) return { ...def, ...forced };
  const { toolApprovals = {}, ...others } = def;
  const kept = Object.entries(toolApprovals).filter(
    ([, level]) => approval !== 'deny' && APPROVAL_STRICTNESS[level] >= APPROVAL_STRICTNESS[approval],
  );
  return { ...others, ...forced, ...(kept.length > 0 && { toolApprovals: Object.fromEntries(kept) }) };
}

export type LockedField = 'enabled' | 'approval';

export interface Change {
  /** For the audit trail, such as "connector.update". */
  readonly action: string;
  readonly fields?: readonly LockedField[];
  readonly actor?: string;
}

/** Fails when the company keeps this from being changed here. */
export function assertWritable(governance: Lookup, id: string, { action, fields, actor }: Change): void {
  const key = `connectors.${id}`;
  const fieldKeys = (fields ?? ['enabled', 'approval']).map((field) => `${key}.${field}`);
  assertNotLocked(governance, ['connectors', ...(id ? [key, ...fieldKeys] : [])], {
    action,
    subject: id,
    message: t('连接器由企业策略管理，不能在本机修改'),
    ...(actor && { actor }),
  });
}
