// Connectors by their definition, as assistants and handbooks write it, or by the name of their package. They join the one
// list of connectors, under its rules: whatever the company locks or the safety check refuses is refused here too.

import { CodedError } from '../../base/codedError.ts';
import { newConnectorId } from '../../base/connectorId.ts';
import { userFacingError } from '../../base/errors/userFacing.ts';
import { type Loose, list, present, record, text } from '../../base/loose.ts';
import { i18nKey, t } from '../../base/texts/translate.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import { requireFields, validatePayload } from '../../bridge/payloadChecks.ts';
import { rateLimit } from '../../bridge/rateLimit.ts';
import type { ConnectorRuntime } from '../../bridge/requests/connectors.ts';
import { installConnector } from '../connectors/catalog/addition.ts';
import { listConnectorCatalog } from '../connectors/catalog/catalog.ts';
import type { ConnectorsService } from '../connectors/connectorsService.ts';
import { secretRefsIn } from '../connectors/definition/connectorDef.ts';
import { withSecretsApart } from '../connectors/typedSecrets.ts';
import { doctorRuleReason } from '../skills/scanner/reasons.ts';
import type { CommandNeeds } from './register.ts';

export interface ConnectorCommandNeeds extends CommandNeeds {
  readonly connectors: Pick<ConnectorsService, 'get' | 'list' | 'save' | 'setEnabled' | 'setSecret' | 'test'>;
}

const PLAN_TIMEOUT_MS = 90_000;
const WECHAT = 'wechat-desktop';

/** By the code of the runtime's refusal. */
const planRefusals: Readonly<Record<string, string>> = {
  package_name_invalid: i18nKey('这不是包的名称'),
  package_not_found: i18nKey('没有找到这个包，请检查名称'),
  registry_silent: i18nKey('软件包仓库没有回应，请检查网络后重试'),
  no_installer: i18nKey('这台电脑上没有 Node.js 或 uv，装不了它'),
};

/**
 * Three ways lead to a stored connector: a definition or preset, a package, and the switches of
 * the WeChat connector. Definitions, packages and switches go through save, while a preset is
 * installed from the catalog; all of them answer with the connector as it stands afterwards.
 */
export function registerConnectorCommands({ handle }: Registrar, needs: ConnectorCommandNeeds): void {
  const { connectors, door, log } = needs;

  handle('YELVO_API_MCP_UPSERT', async (payload) => {
    rateLimit('YELVO_API_MCP_UPSERT', 30);
    requireFields(payload, 'YELVO_API_MCP_UPSERT');
    const name = text(payload.name).trim();
    const preset = text(payload.preset).trim();
    // Blank text counts as absent, since both fields were trimmed. When both are given, the name
    // wins and the preset is only logged.
    if (name === '' && preset === '') throw invalid('YELVO_API_MCP_UPSERT: 需提供 name(自定义) 或 preset(内置)');
    door.ensureAuth();
    log.audit('yelvo-api', '增/改 MCP server', { name, preset });
    if (name === '') return addPreset(preset, payload);
    const server = record(payload.server);
    // A name that matches the id or the name of a stored connector means a change to it, not a
    // second one beside it.
    const known = connectors.list().find(({ def }) => def.id === name || def.name === name)?.def;
    // The server's own env and headers are spread last and replace those given beside it as a
    // whole; the two are not merged key by key.
    const transport = transportOf({ ...present({ env: payload.env, headers: payload.headers }), ...server });
    // Starts from the known connector, so fields not listed here survive. Its id and name are
    // kept, while auth is dropped when the transport now leads to another service. Leaving out
    // enabled switches the connector on.
    return save({
      ...known,
      id: known?.id ?? newId(name),
      name: known?.name ?? name,
      transport,
      auth: known && isSameService(known.transport, transport) ? known.auth : undefined,
      enabled: payload.enabled !== false,
    });
  });

  handle('YELVO_API_MCP_INSTALL', async ({ env, runtime, spec: wanted }) => {
    rateLimit('YELVO_API_MCP_INSTALL', 10);
    door.ensureAuth();
    const spec = text(wanted).trim();
    if (spec === '') throw invalid('YELVO_API_MCP_INSTALL: 需要 spec');
    // Nothing is stored until the plan has come back and its scan verdict has been looked at.
    const { name, rendered, security } = await plan(present({ spec, env, runtime }));
    // A block ends the command before the audit line and before any save.
    if (record(security).scan_verdict === 'block') throw refused(spec, doctorRuleReason('mcp-registry-block'));
    log.audit('yelvo-api', '从 MCP 仓安装', { spec });
    const packageName = text(name);
    const planned = transportOf(record(rendered));
    // Installing a package that a connector already runs updates that connector. Its id, name and
    // other settings stay, and just the transport is renewed.
    const known = connectors.list().find(({ def }) => runs(def.transport, planned, packageName))?.def;
    if (known) return save({ ...known, transport: inNewVersion(known.transport, planned, packageName) });
    const shortName = packageName.split('/').at(-1) ?? packageName;
    return save({ id: newId(shortName), name: shortName, transport: planned });
  });

  handle('YELVO_API_WECHAT_MCP_CONFIGURE', async (payload) => {
    rateLimit('YELVO_API_WECHAT_MCP_CONFIGURE', 30);
    const fields = { enabled: 'boolean', allowSend: 'boolean', allowNativeText: 'boolean' } as const;
    validatePayload(payload, 'YELVO_API_WECHAT_MCP_CONFIGURE', fields);
    door.ensureAuth();
    const { allowNativeText, allowSend, enabled } = payload;
    const def = connectors.get(WECHAT)?.def;
    // Covers both a connector that is missing and one that is reached by address, as only a local
    // program has the env that is set below.
    if (def?.transport.kind !== 'stdio') {
      throw new CodedError('UNKNOWN_CONNECTOR', t('这台电脑上没有桌面微信连接器，请先安装它'));
    }
    log.audit('yelvo-api', '配置桌面微信 MCP', { enabled, allowSend, allowNativeText });
    // Sending waits for a person's word each time: there is no switch for it.
    const env = { QUORVANE_WECHAT_ALLOW_NATIVE_TEXT: allowNativeText ? '1' : '0', QUORVANE_WECHAT_ATTACH_ONLY: '0' };
    return save({ ...def, enabled, transport: { ...def.transport, env } });
  });

  // The ids are read at each call, so a new id is chosen against the connectors stored at that
  // moment.
  const newId = (name: string) =>
    newConnectorId(
      name,
      connectors.list().map(({ def }) => def.id),
    );

  /** Keys are stored apart. Fails with the rule that the connector breaks. */
  function save(wanted: Loose): ConnectorRuntime {
    // The secrets are taken out before the definition is stored. They are written after
    // connectors.save, so when it throws, no key of a refused connector is left behind.
    const { connector, secrets } = withSecretsApart(wanted);
    connectors.save(connector);
    for (const [ref, value] of Object.entries(secrets)) connectors.setSecret(ref, value);
    return standing(text(connector.id));
  }

  async function addPreset(preset: string, { enabled, env, headers }: Loose): Promise<ConnectorRuntime> {
    const entry = listConnectorCatalog(t).find(({ id }) => id === preset);
    if (!entry) throw new CodedError('UNKNOWN_CONNECTOR', t('没有内置的连接器「{p0}」', { p0: preset }));
    // Env and headers become one set of values for the catalog entry; on the same key the header
    // wins. Values are made strings, so a port given as 8080 arrives as text.
    const given = Object.entries({ ...record(env), ...record(headers) }).map(([key, value]) => [key, String(value)]);
    const problem = await installConnector(connectors, entry, Object.fromEntries(given));
    // A problem is fatal only if no connector is stored under the entry's id. If there is one, the
    // command goes on and returns its state.
    if (problem !== undefined && !connectors.get(entry.id)) throw new CodedError('INVALID_CONNECTOR', problem);
    // Only an explicit false switches it off; leaving the field out changes nothing.
    if (enabled === false) connectors.setEnabled(entry.id, false);
    return standing(entry.id);
  }

  // Reads the connector back instead of echoing the input, and fails if it isn't there.
  function standing(id: string): ConnectorRuntime {
    const connector = connectors.get(id);
    if (connector) return connector;
    throw new CodedError('UNKNOWN_CONNECTOR', t('连接器没有保存下来，请重试'));
  }

  /** What would start. Nothing is installed on a plan that nobody could make. */
  async function plan(order: Loose): Promise<Loose> {
    // Kept outside the try: when the service isn't ready, its own message reaches the user without
    // being wrapped as a failed plan.
    const client = door.ensureReady('mcp-install');
    try {
      return record(await client.postRaw('/v1/mcp/plan', order, PLAN_TIMEOUT_MS));
    } catch (error) {
      const { spec } = order;
      log.warn('mcp-guard', '安装前安全预演失败，已拒绝安装', { spec, error: String(error) });
      // Known codes get a fixed sentence; other errors go through userFacingError, with a general
      // sentence to fall back on. The raw error is in the log line above.
      const known = planRefusals[text(record(error).errorCode)];
      const p1 = known ? t(known) : userFacingError(error, t('操作失败，请稍后重试'));
      const message = t('MCP「{p0}」安装前安全预演失败，已拒绝安装：{p1}', { p0: text(spec), p1 });
      throw new CodedError('CONNECTOR_PLAN_FAILED', message);
    }
  }
}

const invalid = (message: string) => new CodedError('INVALID_PAYLOAD', message);

const refused = (spec: string, reason: string) =>
  new CodedError('UNSAFE_CONNECTOR', t('MCP「{p0}」未通过安全检查，已拒绝安装：{p1}', { p0: spec, p1: reason }));

/** An address goes before a program. Whoever wrote a handbook has no business with the keys of other connectors. */
function transportOf({ args, command, env, headers, url }: Loose): Loose {
  // Searches the JSON text, so a reference is found however deep it sits in args, env or headers.
  // The first one found is named in the error.
  const [p0] = secretRefsIn(JSON.stringify({ args, command, env, headers }));
  if (p0)
    throw new CodedError('FOREIGN_SECRET', t('这段配置想使用已保存的密钥「{p0}」，没有添加。请直接填写密钥', { p0 }));
  // An address that is blank after trimming counts as none, and the definition is then read as a
  // local program. With both given, the command is dropped.
  const address = text(url).trim();
  return address
    ? { kind: 'http', url: address, headers }
    : { kind: 'stdio', command: text(command).trim(), args: list(args).map(String), env };
}

type Transport = ConnectorRuntime['def']['transport'];

const namesPackage = (word: string, name: string) => word === name || word.startsWith(`${name}@`);

/** The same package of another installer is another program. */
const runs = (transport: Transport, planned: Loose, name: string): boolean =>
  transport.kind === 'stdio' &&
  transport.command === planned.command &&
  transport.args.some((word) => namesPackage(word, name));

/** What people gave the program stays: keys, and words such as its folders. */
function inNewVersion(before: Transport, planned: Loose, name: string): Loose {
  // Narrows the type for the lines below; a connector found by runs is already a stdio one.
  if (before.kind !== 'stdio') return planned;
  const version = list(planned.args).find((word) => namesPackage(text(word), name));
  const args = before.args.map((word) => (namesPackage(word, name) ? version : word));
  // The planned env is spread last: a value given with this install replaces the old one, and
  // other old entries stay.
  return { ...before, args, env: { ...before.env, ...record(planned.env) } };
}

/** A token is for the service that it was given for, and goes to no other. */
const isSameService = (before: Transport, now: Loose): boolean =>
  before.kind === now.kind &&
  (before.kind !== 'http' || URL.parse(before.url)?.origin === URL.parse(text(now.url))?.origin);
