// A connector as the agent's settings hold it, and back. What the settings can't say stands in the connector's record
// beside them. Keys that people or the agent add to an entry stay.

import type { ConnectorEntry } from '../../../../agent/contract.ts';
import { finiteNumber, isRecord, type Loose, list, record, text } from '../../../base/loose.ts';
import {
  type ConnectorAuth,
  type ConnectorDef,
  type ConnectorTransport,
  DEFAULT_STARTUP_TIMEOUT_MS,
  DEFAULT_TOOL_TIMEOUT_MS,
  effectiveTimeoutMs,
  parseBoolish,
  STDIO_TOKEN_ENV,
} from './connectorDef.ts';
import { variableReference, withSecretRefs, withVariables } from './secretNames.ts';

/** What an entry can't say. */
export type StoredSettings = Partial<Omit<ConnectorDef, 'id' | 'transport'>>;

/**
 * Dropped from the old entry before the new transport is written, so a connector that moves from a
 * program to an address leaves no `command` or `env` behind.
 */
const MANAGED_KEYS = ['command', 'args', 'env', 'url', 'headers', 'transport'];

interface EntryOptions {
  /**
   * In milliseconds. It lowers only what is written to the entry; without it the wanted limit
   * counts.
   */
  readonly toolTimeoutCapMs?: number | undefined;
  /** Tools that the agent isn't offered, and those of the last time: what else the entry excludes is the user's own. */
  readonly excludes: readonly string[];
  /**
   * Has to be the `excludes` of the last write: a name missing here is taken for the user's own
   * and stays excluded even once it is free again.
   */
  readonly previousManagedExcludes: readonly string[];
}

export function toAgentEntry(def: ConnectorDef, existing: unknown, options: EntryOptions): Loose {
  const { auth } = def;
  const kept = Object.entries(record(existing)).filter(([key]) => !MANAGED_KEYS.includes(key));
  // `auth` and `tools` are taken out since each has its own rule below; left in `others`, an
  // outdated "oauth" would survive.
  const { auth: otherAuth, tools: _, ...others } = Object.fromEntries(kept);
  const tools = toolsOf(record(existing).tools, options);
  // The entry counts in seconds: 90,500 ms becomes 90.5.
  const written = {
    ...writtenTransport(def.transport, auth),
    enabled: def.enabled && def.approval !== 'deny',
    timeout: effectiveTimeoutMs(def.toolTimeoutMs, options.toolTimeoutCapMs, DEFAULT_TOOL_TIMEOUT_MS) / 1000,
    connect_timeout: def.startupTimeoutMs / 1000,
  } satisfies ConnectorEntry;
  // Later spreads win, so a written value replaces a kept one of the same name. A foreign `auth`
  // such as "header" stays unless the connector now uses OAuth.
  return {
    ...others,
    ...written,
    ...(auth.kind === 'oauth'
      ? { auth: 'oauth' }
      : otherAuth !== undefined && otherAuth !== 'oauth' && { auth: otherAuth }),
    ...(tools && { tools }),
  };
}

/**
 * The token goes in last and replaces a header or variable of exactly the same name. An
 * `authorization` in lower case is another key and stays beside it. Empty collections are left
 * out.
 */
function writtenTransport(transport: ConnectorTransport, auth: ConnectorAuth): ConnectorEntry {
  const token = auth.kind === 'bearer' ? variableReference(auth.secretRef) : undefined;
  if (transport.kind === 'http') {
    const headers = {
      ...convert(transport.headers, withVariables),
      ...(token && { Authorization: `Bearer ${token}` }),
    };
    return { url: transport.url, ...(Object.keys(headers).length > 0 && { headers }) };
  }
  const env = { ...convert(transport.env, withVariables), ...(token && { [STDIO_TOKEN_ENV]: token }) };
  return {
    command: withVariables(transport.command),
    ...(transport.args.length > 0 && { args: transport.args.map(withVariables) }),
    ...(Object.keys(env).length > 0 && { env }),
  };
}

/**
 * Takes the last managed names out of the entry's list, then adds the present ones, each once.
 * With `mine` and `taken_before` in the entry, `taken_before` managed last time, and `taken` and
 * `mine` excluded now, the result is `mine`, `taken`.
 */
function toolsOf(existing: unknown, { excludes, previousManagedExcludes }: EntryOptions): Loose | undefined {
  const { exclude, ...others } = record(existing);
  const named = typeof exclude === 'string' ? [exclude] : list(exclude);
  const users = named.filter((name) => typeof name === 'string' && !previousManagedExcludes.includes(name));
  const all = [...new Set([...users, ...excludes])];
  const tools = { ...others, ...(all.length > 0 && { exclude: all }) };
  return Object.keys(tools).length > 0 ? tools : undefined;
}

/**
 * Values that are no strings are dropped, not turned into text.
 */
const convert = (values: unknown, change: (value: string) => string): Readonly<Record<string, string>> =>
  Object.fromEntries(
    Object.entries(record(values))
      .filter((entry): entry is [string, string] => typeof entry[1] === 'string')
      .map(([name, value]) => [name, change(value)]),
  );

/** Nothing when the entry is no connector. */
export function fromAgentEntry(id: string, entry: unknown, stored: StoredSettings = {}): ConnectorDef | undefined {
  if (!isRecord(entry)) return undefined;
  // Without a record the approval is "auto", while `normalizeConnectorDef` starts from
  // "ask_write".
  const { auth: storedAuth = { kind: 'none' }, approval = 'auto', toolApprovals, toolAccess } = stored;
  const transport = readTransport(entry, storedAuth);
  if (!transport) return undefined;
  const isEnabled = parseBoolish(entry.enabled, true);
  // Recorded limits go before those of the entry, which may hold a capped value: 120 s written
  // under a cap of 60 s still reads as 120 s.
  return {
    id,
    name: stored.name || id,
    transport,
    auth: readAuth(entry, transport, storedAuth),
    // The entry of a forbidden connector always says that it is off.
    enabled: approval === 'deny' ? (stored.enabled ?? isEnabled) : isEnabled,
    approval,
    ...(toolApprovals && { toolApprovals }),
    ...(toolAccess && { toolAccess }),
    startupTimeoutMs: stored.startupTimeoutMs ?? milliseconds(entry.connect_timeout) ?? DEFAULT_STARTUP_TIMEOUT_MS,
    toolTimeoutMs: stored.toolTimeoutMs ?? milliseconds(entry.timeout) ?? DEFAULT_TOOL_TIMEOUT_MS,
  };
}

/**
 * An address wins when an entry has both `url` and `command`. The token that `writtenTransport`
 * added is removed only if its text matches exactly, so the user's own header stays.
 */
function readTransport(entry: Loose, auth: ConnectorAuth): ConnectorTransport | undefined {
  const token = auth.kind === 'bearer' ? variableReference(auth.secretRef) : undefined;
  const url = text(entry.url);
  if (url !== '') {
    const headers = without(
      entry.headers,
      (name, value) => name.toLowerCase() === 'authorization' && value === `Bearer ${token}`,
    );
    return { kind: 'http', url, ...(headers && { headers }) };
  }
  const command = text(entry.command);
  if (command === '') return undefined;
  const env = without(entry.env, (name, value) => name === STDIO_TOKEN_ENV && value === token);
  // Words written by hand may be numbers; 80 becomes "80".
  const args = list(entry.args).map((word) => withSecretRefs(String(word)));
  return { kind: 'stdio', command: withSecretRefs(command), args, ...(env && { env }) };
}

/** Nothing when none remains. */
function without(values: unknown, isToken: (name: string, value: string) => boolean) {
  // Compared before secrets are turned back, because the token to find is in the form of a
  // variable.
  const entries = Object.entries(convert(values, (value) => value)).filter(([name, value]) => !isToken(name, value));
  return entries.length > 0 ? convert(Object.fromEntries(entries), withSecretRefs) : undefined;
}

/**
 * The entry can overrule the record: a program never keeps OAuth, and an address marked "oauth"
 * gets it even if a bearer token is recorded. The issuer is then left blank.
 */
function readAuth(entry: Loose, { kind }: ConnectorTransport, stored: ConnectorAuth): ConnectorAuth {
  if (kind === 'stdio' && stored.kind === 'oauth') return { kind: 'none' };
  return kind === 'http' && entry.auth === 'oauth' && stored.kind !== 'oauth' ? { kind: 'oauth', issuer: '' } : stored;
}

/**
 * Zero, negative and non-finite values give nothing, so the caller's default applies; 2.5 becomes
 * 2500.
 */
function milliseconds(seconds: unknown): number | undefined {
  const value = finiteNumber(seconds) ?? 0;
  return value > 0 ? Math.round(value * 1000) : undefined;
}
