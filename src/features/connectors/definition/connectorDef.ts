// What a connector is, and the limits of a valid one. Whatever comes from outside passes `normalizeConnectorDef`.

import { CodedError } from '../../../base/codedError.ts';
import { isRecord, type Loose, list, numeric, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type {
  ConnectorApproval,
  ConnectorAuth,
  ConnectorDef,
  ConnectorRuntime,
  ConnectorTransport,
  ToolAccess,
} from '../../../bridge/requests/connectors.ts';
import { isConnectorApproval, sanitizeToolAccess, sanitizeToolApprovals } from './toolAccess.ts';

export type { ConnectorApproval, ConnectorAuth, ConnectorDef, ConnectorRuntime, ConnectorTransport, ToolAccess };

export const CONNECTOR_ID_RE = /^[\w.-]{1,64}$/;
/** The application's own server of tools stands under the first; the second is kept free for it. */
export const RESERVED_CONNECTOR_IDS: readonly string[] = ['app-bridge', 'desktop-bridge'];
export const isReservedConnectorId = (id: string): boolean => RESERVED_CONNECTOR_IDS.includes(id);

export const DEFAULT_STARTUP_TIMEOUT_MS = 60_000;
export const DEFAULT_TOOL_TIMEOUT_MS = 120_000;
export const MIN_TIMEOUT_MS = 1000;
export const MAX_STARTUP_TIMEOUT_MS = 3_600_000;
export const MAX_TOOL_TIMEOUT_MS = 3_600_000;

/** In the environment of a connector's program: the token of a connector with "bearer". */
export const STDIO_TOKEN_ENV = 'QUORVANE_CONNECTOR_TOKEN';

/** A name under which a secret is stored. */
const SECRET_REF_RE = /^[\w.:-]{1,64}$/;
export const ENV_NAME_RE = /^[A-Za-z_]\w{0,127}$/;
export const HEADER_NAME_RE = /^[\w`!#$%&'*+.^|~-]{1,128}$/;
/** Control characters but the tab. */
export const CTRL_RE = /[\0-\x08\n-\x1f\x7f]/;
/** Whatever stands between "${" and "}". Longer than any name, it is none; without an end, each "${" would be searched to the end. */
export const ENV_REF_RE = /\$\{([^}]{0,256})\}/g;
const SECRET = 'secret:';
const MAX_NAME = 128;

export const isSecretRef = (ref: string): boolean => SECRET_REF_RE.test(ref);

interface AllowedRefs {
  /** Only definitions that the user makes himself may read variables of this computer. */
  readonly allowEnvRefs: boolean;
}

const invalid = (message: string) => new CodedError('INVALID_CONNECTOR', message);

/** Fails with a sentence for people, which names the place. */
export function checkRefs(value: string, { allowEnvRefs }: AllowedRefs, place: string): void {
  for (const [whole, inside = ''] of value.matchAll(ENV_REF_RE)) {
    const values = { p0: place, p1: whole };
    if (inside.startsWith(SECRET)) {
      if (!isSecretRef(inside.slice(SECRET.length))) throw invalid(t('{p0} 里的凭据引用无效：{p1}', values));
    } else if (!allowEnvRefs) {
      throw invalid(t('{p0} 不允许引用环境变量 {p1}（请改用凭据引用 ${secret:名称}）', values));
    } else if (!ENV_NAME_RE.test(inside)) {
      throw invalid(t('{p0} 里的环境变量引用无效：{p1}', values));
    }
  }
}

/** The names of the secrets in a text. */
export const secretRefsIn = (value: string): readonly string[] =>
  [...value.matchAll(ENV_REF_RE)]
    .map(([, inside = '']) => (inside.startsWith(SECRET) ? inside.slice(SECRET.length) : ''))
    .filter(isSecretRef);

/** Each once. */
export function connectorSecretRefs({ transport, auth }: Pick<ConnectorDef, 'transport' | 'auth'>): readonly string[] {
  const texts =
    transport.kind === 'stdio'
      ? [transport.command, ...transport.args, ...Object.values(transport.env ?? {})]
      : Object.values(transport.headers ?? {});
  return [...new Set([...texts.flatMap(secretRefsIn), ...(auth.kind === 'bearer' ? [auth.secretRef] : [])])];
}

export function parseBoolish(value: unknown, otherwise: boolean): boolean {
  if (typeof value === 'boolean') return value;
  if (typeof value === 'number') return value !== 0;
  const word = text(value).trim().toLowerCase();
  if (['true', '1', 'yes', 'on'].includes(word)) return true;
  return ['false', '0', 'no', 'off'].includes(word) ? false : otherwise;
}

/** The limit that counts: the wanted one as far as the cap allows. */
export function effectiveTimeoutMs(wanted: unknown, cap: number | undefined, otherwise: number): number {
  const value = numeric(wanted) ?? 0;
  return Math.min(value > 0 ? value : otherwise, cap && cap > 0 ? cap : Number.POSITIVE_INFINITY);
}

interface Given extends AllowedRefs {
  /** It stands in the agent's settings already, perhaps written by hand: then its id stays as it is. */
  readonly isKnown?: boolean;
}

/** Whatever a page, a catalogue or a package gives as a connector. Fails with a sentence for people. */
export function normalizeConnectorDef(input: unknown, { isKnown = false, ...refs }: Given): ConnectorDef {
  const given = record(input);
  const id = text(given.id).trim();
  // Names such as ".." mean something else in addresses.
  if (!CONNECTOR_ID_RE.test(id) || !(isKnown || /^[A-Za-z0-9]/.test(id))) {
    throw invalid(t('连接器 ID 只能包含字母、数字、“_”、“.”和“-”，以字母或数字开头，最多 64 个字符'));
  }
  if (isReservedConnectorId(id)) throw invalid(t('连接器 ID「{p0}」由应用自己使用，请换一个', { p0: id }));
  const transport = transportOf(given.transport, refs);
  const { approval = 'ask_write' } = given;
  if (!isConnectorApproval(approval)) throw invalid(WRONG_APPROVAL());
  const name = text(given.name).replace(/\s+/g, ' ').trim().slice(0, MAX_NAME);
  const toolApprovals = sanitizeToolApprovals(given.toolApprovals);
  const toolAccess = sanitizeToolAccess(given.toolAccess);
  return {
    id,
    name: name || id,
    transport,
    auth: authOf(given.auth, transport),
    enabled: parseBoolish(given.enabled, true),
    approval,
    ...(toolApprovals && { toolApprovals }),
    ...(toolAccess && { toolAccess }),
    startupTimeoutMs: timeoutOf(given.startupTimeoutMs, DEFAULT_STARTUP_TIMEOUT_MS, MAX_STARTUP_TIMEOUT_MS),
    toolTimeoutMs: timeoutOf(given.toolTimeoutMs, DEFAULT_TOOL_TIMEOUT_MS, MAX_TOOL_TIMEOUT_MS),
  };
}

export const WRONG_APPROVAL = () => t('审批档只能是 auto / ask / ask_write / deny');

const timeoutOf = (value: unknown, otherwise: number, longest: number): number =>
  Math.round(Math.min(Math.max(numeric(value) ?? otherwise, MIN_TIMEOUT_MS), longest));

function transportOf(input: unknown, refs: AllowedRefs): ConnectorTransport {
  const { kind, command, args, env, url, headers } = record(input);
  if (kind === 'http') {
    const address = text(url).trim();
    if (!/^https?:$/.test(URL.parse(address)?.protocol ?? '')) throw invalid(t('请输入以 http 开头的网址'));
    const named = textsOf(headers, HEADER_NAME_RE, refs);
    return { kind, url: address, ...(named && { headers: named }) };
  }
  if (kind !== 'stdio') throw invalid(t('请选择连接器的类型：本机程序或网址'));
  const program = text(command).trim();
  if (program === '') throw invalid(t('请填写启动命令'));
  const words = list(args).map((word) => String(word ?? ''));
  for (const [place, value] of [[t('启动命令'), program], ...words.map((word) => [t('参数'), word])] as const) {
    checkValue(value ?? '', refs, place ?? '');
  }
  const named = textsOf(env, ENV_NAME_RE, refs);
  return { kind, command: program, args: words, ...(named && { env: named }) };
}

function textsOf(input: unknown, names: RegExp, refs: AllowedRefs): Readonly<Record<string, string>> | undefined {
  const entries = Object.entries(record(input)).map(([name, value]) => [name.trim(), String(value ?? '')] as const);
  for (const [name, value] of entries) {
    if (!names.test(name))
      throw invalid(t('名称「{p0}」无效：只能使用英文字母、数字和符号', { p0: name.slice(0, 40) }));
    checkValue(value, refs, name);
  }
  return entries.length > 0 ? Object.fromEntries(entries) : undefined;
}

function checkValue(value: string, refs: AllowedRefs, place: string): void {
  if (CTRL_RE.test(value)) throw invalid(t('{p0} 里有换行或其他控制字符，请删除后再保存', { p0: place }));
  checkRefs(value, refs, place);
}

function authOf(input: unknown, transport: ConnectorTransport): ConnectorAuth {
  const auth = storedAuth(input);
  if (!auth && isRecord(input)) throw invalid(t('连接器的凭据设置无效，请重新填写'));
  // Only services have a page where people sign in.
  return !auth || (auth.kind === 'oauth' && transport.kind === 'stdio') ? { kind: 'none' } : auth;
}

/** Nothing when it is none. */
export function storedAuth(input: unknown): ConnectorAuth | undefined {
  const { kind, secretRef, issuer }: Loose = record(input);
  if (kind === 'none') return { kind };
  if (kind === 'oauth') return { kind, issuer: text(issuer) };
  return kind === 'bearer' && isSecretRef(text(secretRef)) ? { kind, secretRef: text(secretRef) } : undefined;
}
