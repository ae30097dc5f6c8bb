// Starts a connector once, as the agent would but apart from it, and lists its tools. Its program ends with all that it
// started, and no text that comes back holds a secret. Load this only for a test: the protocol's library takes a while.

import {
  type Client,
  SdkError,
  SdkErrorCode,
  SdkHttpError,
  StreamableHTTPClientTransport,
} from '@modelcontextprotocol/client';
import { newConnectorClient } from '../../base/connectorClient.ts';
import { ProgramTransport } from '../../base/connectorProgram.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { systemFetch } from '../../base/systemFetch.ts';
import { headOf } from '../../base/texts/clip.ts';
import { t } from '../../base/texts/translate.ts';
import { untilAborted } from '../../base/untilAborted.ts';
import { readOauthAccessToken } from '../../core/models/agentHome/connectorSignIn.ts';
import type { TestOptions, TestResult } from './connectorTest.ts';
import { type ConnectorDef, ENV_REF_RE, STDIO_TOKEN_ENV } from './definition/connectorDef.ts';
import type { TestedTool } from './records.ts';
import { toolPoisonRule } from './safety/toolTexts.ts';

type ResolveSecret = TestOptions['resolveSecret'];

const MAX_TOOLS = 500;
const MAX_PAGES = 10;
const MAX_MESSAGE = 500;
/** Shorter ones stand in many words. */
const MIN_HIDDEN = 4;

/** Never fails, and takes no longer than it may. */
export async function testConnector(def: ConnectorDef, options: TestOptions): Promise<TestResult> {
  const { timeoutMs } = options;
  const signal = AbortSignal.timeout(timeoutMs);
  const secrets = new Set<string>();
  const resolveSecret = (ref: string) => {
    const secret = options.resolveSecret(ref);
    if (secret) secrets.add(secret);
    return secret;
  };
  let transport: ProgramTransport | StreamableHTTPClientTransport | undefined;
  try {
    transport = transportOf(def, { ...options, resolveSecret });
    const client = newConnectorClient(def.transport.kind === 'http');
    const limits = { signal, timeout: timeoutMs };
    await untilAborted(client.connect(transport, limits), signal);
    return { ok: true, tools: await untilAborted(toolsOf(client, limits), signal) };
  } catch (error) {
    const isLate = signal.aborted;
    // Its last words may come after its end.
    if (transport instanceof ProgramTransport) await untilAborted(transport.close(), signal).catch(() => {});
    const errorOutput = transport instanceof ProgramTransport ? transport.errorOutput : '';
    const reason = isLate
      ? t('{p0} 秒内没有连上，请检查设置后重试', { p0: Math.round(timeoutMs / 1000) })
      : reasonOf(error, def, redact(errorOutput, secrets, Number.POSITIVE_INFINITY));
    return { ok: false, tools: [], error: redact(reason, secrets) };
  } finally {
    // When time is up it goes on ending by itself.
    await untilAborted(transport?.close() ?? Promise.resolve(), signal).catch(() => {});
  }
}

function transportOf({ id, transport, auth }: ConnectorDef, options: TestOptions) {
  const { agentHome, envOverlay, resolveSecret } = options;
  const filled = (value: string) => expandRefs(value, resolveSecret, readableVariables());
  const all = (texts: Readonly<Record<string, string>> = {}) =>
    Object.fromEntries(Object.entries(texts).map(([name, value]) => [name, filled(value)]));
  const stored = auth.kind === 'bearer' ? resolveSecret(auth.secretRef) : undefined;
  if (transport.kind === 'stdio') {
    return new ProgramTransport({
      command: filled(transport.command),
      args: transport.args.map(filled),
      variables: { ...all(transport.env), ...(stored && { [STDIO_TOKEN_ENV]: stored }) },
      guard: envOverlay,
    });
  }
  const token = auth.kind === 'oauth' ? readOauthAccessToken(agentHome, id).accessToken : stored;
  const headers = { ...all(transport.headers), ...(token && { Authorization: `Bearer ${token}` }) };
  return new StreamableHTTPClientTransport(new URL(transport.url), { fetch: systemFetch, requestInit: { headers } });
}

/** Our own are none of a connector's business. */
const readableVariables = (): NodeJS.ProcessEnv =>
  Object.fromEntries(Object.entries(process.env).filter(([name]) => !name.startsWith('QUORVANE_')));

/** What has no value stays as it is written. */
export const expandRefs = (value: string, resolveSecret: ResolveSecret, env: NodeJS.ProcessEnv): string =>
  value.replace(ENV_REF_RE, (whole, inside: string) =>
    inside.startsWith('secret:') ? resolveSecret(inside.slice('secret:'.length)) || whole : (env[inside] ?? whole),
  );

/** Page by page, since the library gives nothing at all when there are too many. */
async function toolsOf(client: Client, limits: { signal: AbortSignal; timeout: number }): Promise<TestedTool[]> {
  const found: TestedTool[] = [];
  if (!client.getServerCapabilities()?.tools) return found;
  let cursor: string | undefined;
  for (let page = 0; page < MAX_PAGES && found.length < MAX_TOOLS; page++) {
    const { tools, nextCursor } = await client.request(
      { method: 'tools/list', ...(cursor !== undefined && { params: { cursor } }) },
      limits,
    );
    found.push(...tools.map(({ name, description = '' }) => ({ name, description, ...markOf(name, description) })));
    if (nextCursor === undefined) break;
    cursor = nextCursor;
  }
  return found.slice(0, MAX_TOOLS);
}

const markOf = (name: string, description: string) =>
  toolPoisonRule(name, description) === undefined ? {} : { poisoned: true as const };

function reasonOf(error: unknown, { transport, auth }: ConnectorDef, errorOutput: string): string {
  const message = messageOf(error);
  if (error instanceof SdkError && error.code === SdkErrorCode.InvalidResult) {
    return t('连接器答了话，但不符合协议。请更新它，或把这个问题告诉它的作者');
  }
  if (transport.kind === 'stdio') {
    // Where a folder of the search path may not be opened, the system says so instead of "not found".
    if (/ENOENT/.test(message) || (/EACCES/.test(message) && !/[\\/]/.test(transport.command))) {
      return t('找不到程序「{p0}」，请先安装它，或改正启动命令', { p0: transport.command });
    }
    const complaint = complaintIn(errorOutput);
    if (complaint === '' && HAS_ENDED.test(message)) return t('程序一启动就结束了，也没有说原因。请检查填写的内容');
    return t('程序没有连上：{p0}', { p0: complaint || message });
  }
  const status = error instanceof SdkHttpError ? error.status : undefined;
  if (status === 401 || status === 403) {
    if (auth.kind === 'oauth') return t('请先登录这个连接器');
    return auth.kind === 'none' && !transport.headers
      ? t('这个服务要先登录。请修改这个连接器，选择登录方式')
      : t('服务不接受这里的凭据，请检查密钥后重试');
  }
  const { host } = new URL(transport.url);
  if (status === undefined) return t('连不上 {p0}，请检查网址和网络：{p1}', { p0: host, p1: message });
  return t('{p0} 没有按连接器的协议回答（{p1}），请检查网址', { p0: host, p1: status });
}

const HAS_ENDED = /EPIPE|connection closed|has ended/i;
/** The installer's own remarks say nothing about the program. */
const REMARK = /^npm (?:notice|warn)\b/i;

/** Programs write much when they fail; the line that says why is seldom the last. */
function complaintIn(errorOutput: string): string {
  const lines = errorOutput
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line !== '' && !REMARK.test(line));
  return lines.find((line) => /error|fail|cannot|can't|missing|required|not found/i.test(line)) ?? lines.at(-1) ?? '';
}

export function redact(message: string, secrets: Iterable<string>, longest = MAX_MESSAGE): string {
  // One may be a part of another.
  const hidden = [...secrets].filter(({ length }) => length >= MIN_HIDDEN).sort((a, b) => b.length - a.length);
  return headOf(
    hidden.reduce((text, secret) => text.replaceAll(secret, '***'), message),
    longest,
  );
}
