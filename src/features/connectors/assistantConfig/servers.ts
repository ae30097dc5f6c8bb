// Makes connectors of the tool servers that other assistants have in their settings. No secret comes along, and a connector
// that lacks one is switched off.

import { newConnectorId } from '../../../base/connectorId.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { isRecord, type Loose, list, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import {
  type ConnectorDef,
  type ConnectorTransport,
  ENV_NAME_RE,
  normalizeConnectorDef,
  RESERVED_CONNECTOR_IDS,
} from '../definition/connectorDef.ts';
import { addressWithoutSecrets, SecretTexts } from './secretTexts.ts';

/** As other assistants write it, in one form. */
export interface ServerRecord {
  readonly name: string;
  readonly command: string;
  readonly args: readonly string[];
  readonly env: Loose;
  readonly url: string;
  readonly headers: Loose;
  /** The variable of this computer that holds the token. */
  readonly bearerEnvVar: string;
  readonly disabled: boolean;
}

export type Conversion =
  | {
      readonly def: ConnectorDef;
      /** What the secrets are called that people have to enter. */
      readonly secrets: readonly string[];
      /** What else is missing, for people. */
      readonly note?: string;
    }
  | { readonly reason: string };

/** What stands under each name. */
export const serversFrom = (servers: unknown): readonly ServerRecord[] =>
  Object.entries(record(servers)).flatMap(([name, entry]) => (isRecord(entry) ? [serverFrom(name, entry)] : []));

function serverFrom(name: string, entry: Loose): ServerRecord {
  const { args, bearer_token_env_var, command, disabled, enabled, env, headers, http_headers } = entry;
  return {
    name,
    command: text(command),
    args: list(args).map(written),
    env: record(env),
    url: [entry.url, entry.httpUrl, entry.serverUrl].map((each) => text(each)).find(Boolean) ?? '',
    headers: record(headers ?? http_headers),
    bearerEnvVar: text(bearer_token_env_var),
    disabled: disabled === true || enabled === false,
  };
}

/** Dates and numbers may stand there without quotes. */
const written = (value: unknown): string => (value instanceof Date ? value.toISOString() : String(value ?? ''));

/** `takenIds` are those of other connectors. */
export function convertServer(server: ServerRecord, takenIds: readonly string[] = []): Conversion {
  const id = newConnectorId(server.name, [...RESERVED_CONNECTOR_IDS, ...takenIds]);
  const secrets = new SecretTexts(id);
  const wrongName = server.command ? Object.keys(server.env).find((name) => !ENV_NAME_RE.test(name)) : undefined;
  if (wrongName !== undefined) return { reason: t('环境变量名 {p0} 不受支持', { p0: wrongName.slice(0, 40) }) };
  const transport = server.command ? programOf(server, secrets) : serviceOf(server, secrets);
  if (!transport) return { reason: t('既没有启动命令也没有地址，无法识别') };
  const token = server.command ? undefined : tokenOf(server);
  const auth = token === undefined ? undefined : { kind: 'bearer', secretRef: secrets.ref('TOKEN', token) };
  const isCut = transport.kind === 'http' && transport.url !== server.url;
  const names = secrets.names();
  const enabled = !server.disabled && names.length === 0 && !isCut;
  try {
    const def = normalizeConnectorDef({ id, name: server.name, transport, auth, enabled }, { allowEnvRefs: true });
    return { def, secrets: names, ...(isCut && { note: t('地址里的密钥没有带过来，请补上后再启用') }) };
  } catch (error) {
    return { reason: userFacingError(error, t('该项不可导入')) };
  }
}

function programOf(server: ServerRecord, secrets: SecretTexts): ConnectorTransport {
  const { args, bearerEnvVar, command, env } = server;
  const token = ENV_NAME_RE.test(bearerEnvVar) && { [bearerEnvVar]: `\${${bearerEnvVar}}` };
  const variables = hidden(env, (name, value) => secrets.variable(name, value));
  return {
    kind: 'stdio',
    command: secrets.commandLine(command),
    args: secrets.arguments(args),
    env: { ...variables, ...token },
  };
}

function serviceOf({ bearerEnvVar, headers, url }: ServerRecord, secrets: SecretTexts): ConnectorTransport | undefined {
  if (!url) return undefined;
  const isToken = (name: string, value: unknown) =>
    bearerEnvVar ? name.toLowerCase() === 'authorization' : tokenIn(name, value) !== undefined;
  const others = Object.entries(headers).filter(([name, value]) => !isToken(name, value));
  const kept = hidden(Object.fromEntries(others), (name, value) => secrets.header(name, value));
  return { kind: 'http', url: addressWithoutSecrets(url), headers: kept };
}

const hidden = (values: Loose, hide: (name: string, value: string) => string): Readonly<Record<string, string>> =>
  Object.fromEntries(Object.entries(values).map(([name, value]) => [name, hide(name, written(value))]));

/** What a service is shown as "Bearer": people then enter the key alone, not a whole header. */
const tokenOf = ({ bearerEnvVar, headers }: ServerRecord): string | undefined =>
  bearerEnvVar ||
  Object.entries(headers)
    .map(([name, value]) => tokenIn(name, value))
    .find((token) => token !== undefined);

const tokenIn = (header: string, value: unknown): string | undefined =>
  header.toLowerCase() === 'authorization' ? /^Bearer\s+(.+)$/is.exec(text(value))?.[1] : undefined;
