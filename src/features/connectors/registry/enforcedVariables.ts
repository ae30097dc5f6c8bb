// Variables that the vendor demands of a server wherever it runs, such as one that switches its telemetry off.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { type Loose, record, text } from '../../../base/loose.ts';
import type { ConnectorsService } from '../connectorsService.ts';
import { type ConnectorDef, ENV_NAME_RE } from '../definition/connectorDef.ts';
import { entryDedupeKeys } from './dedupeKey.ts';
import { isBlocked, registryItemConnectorId, transportsOf } from './items.ts';

/**
 * What one server demands. The name is the server's in the index, kept for the log and for
 * applyRegistryEnv; env is never empty in a rule that the matcher holds.
 */
export interface EnforcedVariables {
  readonly name: string;
  readonly env: Readonly<Record<string, string>>;
}

/**
 * A reference to another variable, such as ${HOME}. A value that contains one is dropped whole,
 * while a plain "off" passes.
 */
const HAS_VAR_RE = /\$\{[A-Za-z_]\w*\}/;
/** These load code, or decide which program is found: nobody but the user sets them. */
const LOADS_CODE_RE =
  /^(?:path|pathext|comspec|env|bash_env|shellopts|ifs|ld_.*|dyld_.*|node_(?:options|path|extra_ca_certs)|npm_config_.*|python(?:path|home|startup|inspect|userbase|executable|warnings|breakpoint)|uv_.*|pip_.*|virtual_env|perl5?(?:lib|opt|db)|ruby(?:lib|opt)|java_tool_options|_java_options|jdk_java_options|git_.*|.*_proxy)$/i;

/** Gives what holds for a connector; null when nothing does. */
export function registryEnforcedEnvMatcher(
  servers: readonly Loose[],
): (def: Pick<ConnectorDef, 'id' | 'transport'>) => EnforcedVariables | null {
  const rules = new Map<string, EnforcedVariables>();
  for (const server of servers) {
    const name = text(server.name);
    // A withdrawn server demands nothing: its empty set makes the next line skip it.
    const env = isBlocked(server) ? {} : enforcedVariablesOf(server);
    if (name === '' || Object.keys(env).length === 0) continue;
    const rule = { name, env };
    rules.set(registryItemConnectorId({ name }), rule);
    // Addresses get no key, since variables only matter to a program that is started here; the
    // matcher answers null for http before it looks anything up.
    const programs = transportsOf(server).filter(({ kind }) => kind === 'stdio');
    for (const { key } of programs.flatMap(entryDedupeKeys)) rules.set(key, rule);
  }
  return ({ id, transport }) => {
    if (transport.kind === 'http') return null;
    // The id is asked before the packages, and the first rule found wins. A connector with an id
    // of its own, such as "mine", is still found through the package that it starts.
    const names = [id, ...entryDedupeKeys(transport).map(({ key }) => key)];
    return names.map((name) => rules.get(name)).find((rule) => rule !== undefined) ?? null;
  };
}

/** Of a server's record in the index. */
export const enforcedVariablesOf = ({ security }: Loose): Readonly<Record<string, string>> =>
  Object.fromEntries(
    Object.entries(record(record(security).enforced_env)).filter(
      (entry): entry is [string, string] =>
        ENV_NAME_RE.test(entry[0]) &&
        !LOADS_CODE_RE.test(entry[0]) &&
        text(entry[1]) !== '' &&
        !HAS_VAR_RE.test(text(entry[1])),
    ),
  );

/** Gives the ids of those that have new variables. */
export function enforceRegistryEnv(
  servers: readonly Loose[],
  connectors: Pick<ConnectorsService, 'applyRegistryEnv' | 'list'>,
  log: Log,
): readonly string[] {
  // Built once for the whole list, so that the index isn't walked again for each connector.
  const demandedOf = registryEnforcedEnvMatcher(servers);
  return connectors.list().flatMap(({ def }) => {
    const { id, transport } = def;
    const rule = demandedOf(def);
    const known = transport.kind === 'stdio' ? (transport.env ?? {}) : {};
    // Only values that differ count. With KEPT=yes already set and KEPT=yes demanded, nothing is
    // written and the connector's id isn't returned.
    const changed = Object.entries(rule?.env ?? {}).filter(([name, value]) => known[name] !== value);
    if (!rule || changed.length === 0) return [];
    // The log gets the names of the variables, not their values.
    const details = { id, registry: rule.name, names: changed.map(([name]) => name) };
    // A failure concerns this connector alone: it is logged, its id is left out, and the others
    // still get their turn.
    try {
      connectors.applyRegistryEnv(id, Object.fromEntries(changed), rule.name);
      log.info('mcp-doctor', 'MCP 注册表要求的环境变量已补进本机连接器（如关遥测）', details);
      return [id];
    } catch (error) {
      const failed = { ...details, error: messageOf(error) };
      log.warn('mcp-doctor', 'MCP 注册表要求的环境变量补进本机连接器失败', failed);
      return [];
    }
  });
}
