// The connectors in the agent's settings: what is started for one, and which of its tools employees may use.

import { sha256Hex } from '../../src/base/digest.ts';
import { isRecord, type Loose, list, number, record, text } from '../../src/base/loose.ts';
import { CONNECTOR_SECRET_PREFIX, type ConnectorEntry } from '../contract.ts';
import type { AgentHome } from '../home/agentHome.ts';

export interface Connector {
  readonly id: string;
  readonly entry: ConnectorEntry;
  /** Another one as soon as something else would be started. */
  readonly stamp: string;
  /** Stays while only its port, keys and other settings change: its tools stay the same then. */
  readonly kind: string;
}

/** People write such words by hand. */
const isOff = (enabled: unknown) => /^(?:false|0|no|off)$/i.test(String(enabled).trim());
/** Names of files are made of them. */
const isPlainId = (id: string) => !/[/\\\0]/.test(id);

/** Those that are on, in the order of the settings. */
export const connectorsIn = (config: Loose): readonly Connector[] =>
  Object.entries(record(config.mcp_servers)).flatMap(([id, stored]) => {
    if (!isRecord(stored) || !isPlainId(id) || isOff(stored.enabled)) return [];
    const entry = readEntry(stored);
    const { command, args, env, url, headers, auth, oauth } = entry;
    if (!command && !url) return [];
    const stamp = digestOf(command, args, env, url, headers, auth, oauth);
    return [{ id, entry, stamp, kind: digestOf(command, args, url?.replace(/:\d+(?=\/|$)/, '')) }];
  });

const digestOf = (...parts: readonly unknown[]) => sha256Hex(JSON.stringify(parts));

function readEntry(stored: Loose): ConnectorEntry {
  const { include, exclude } = record(stored.tools);
  const included = texts(include);
  return {
    command: text(stored.command),
    args: list(stored.args).map(String),
    env: textsByName(stored.env),
    url: text(stored.url),
    headers: textsByName(stored.headers),
    ...(stored.auth === 'oauth' && { auth: stored.auth }),
    oauth: textsByName(stored.oauth),
    timeout: number(stored.timeout),
    connect_timeout: number(stored.connect_timeout),
    tools: { ...(included.length > 0 && { include: included }), exclude: texts(exclude) },
  };
}

const texts = (value: unknown): readonly string[] =>
  (typeof value === 'string' ? [value] : list(value)).filter((name) => typeof name === 'string');

const textsByName = (value: unknown): Readonly<Record<string, string>> =>
  Object.fromEntries(
    Object.entries(record(value)).flatMap(([name, one]) => (isRecord(one) ? [] : [[name, String(one ?? '')]])),
  );

export const mayUseTool = ({ entry: { tools } }: Connector, name: string): boolean =>
  (!tools?.include || tools.include.includes(name)) && !tools?.exclude?.includes(name);

/** `${NAME}` stands for a variable. Of our own, connectors get no more than their stored secrets. */
export const withValues = (value: string, variables: AgentHome['variables']): string =>
  value.replace(/\$\{([^}]{0,256})\}/g, (whole, name: string) =>
    name.startsWith('QUORVANE_') && !name.startsWith(CONNECTOR_SECRET_PREFIX) ? whole : (variables[name] ?? whole),
  );
