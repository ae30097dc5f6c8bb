// Every request to the account and billing services: JSON both ways, a time limit, no redirects, and credentials only
// over connections that may carry them. Nothing is retried here.

import { CodedError } from '../../../base/codedError.ts';
import { record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { billingUrl, mainSiteUrl, mayCarryCredentials, normalizeBaseUrl } from '../cloudAddresses.ts';
import { diagnose } from './diagnostics.ts';
import { AuthHttpError, requestTimedOut } from './errors.ts';
import { RequestLog, type RequestLogEntry } from './requestLog.ts';

const USUAL_TIMEOUT_MS = 15_000;
const SNIPPET_LENGTH = 200;

export interface RequestConfig {
  /** The main site; empty means the vendor's. */
  readonly baseUrl?: string;
  /** The billing service; empty means the one that belongs to the main site. */
  readonly tokenWebBaseUrl?: string;
  /** Knows the system's proxy. */
  readonly fetch?: typeof fetch;
  readonly appId?: string;
  readonly brand?: string;
  /** Told to the main site only. */
  readonly deviceId?: string;
  /** Billing paths that this edition may ask for; absent means all. */
  readonly tokenWebPathAllowed?: (path: string) => boolean;
}

export interface RequestOptions {
  /** Ask the billing service, not the main site. */
  readonly tokenWeb?: boolean;
  readonly bearer?: string;
  readonly body?: unknown;
  readonly timeoutMs?: number;
  /** Only requests with one are logged. */
  readonly traceId?: string;
  readonly onRequestLog?: (entry: RequestLogEntry) => void;
}

export interface ServiceRequests {
  /** Gives the parsed reply. The path is the service's own, such as "/api/auth/me". */
  apiRequest(method: string, pathname: string, options?: RequestOptions): Promise<unknown>;
  getApiBaseUrl(): string;
  getTokenWebBaseUrl(): string;
}

export function serviceRequests(config: RequestConfig): ServiceRequests {
  const mainSite = mainSiteUrl(config.baseUrl);
  const billing = normalizeBaseUrl(config.tokenWebBaseUrl ?? '') || billingUrl(mainSite);

  async function apiRequest(method: string, pathname: string, options: RequestOptions = {}): Promise<unknown> {
    const { tokenWeb, body, traceId, timeoutMs, onRequestLog } = options;
    if (tokenWeb && config.tokenWebPathAllowed?.(pathname) === false) {
      throw new CodedError('TOKEN_WEB_PATH_BLOCKED', t('此功能当前未开放，请检查账号权限或部署配置。'));
    }
    const path = pathname.startsWith('/') ? pathname : `/${pathname}`;
    const url = `${tokenWeb ? billing : mainSite}${path}`;
    const init = { method, headers: headersFor(config, path, options), body: JSON.stringify(body) };
    const log = traceId ? new RequestLog({ traceId, method, path, timeoutMs }, onRequestLog) : undefined;
    log?.note('start');
    try {
      const onStatus = (status: number) => log?.arrived(status);
      const reply = await fetchJson(url, init, { send: config.fetch, timeoutMs, onStatus });
      log?.note('response');
      return reply;
    } catch (error) {
      log?.note('error', error);
      throw error;
    }
  }

  return { apiRequest, getApiBaseUrl: () => mainSite, getTokenWebBaseUrl: () => billing };
}

function headersFor(config: RequestConfig, path: string, { tokenWeb, bearer, traceId }: RequestOptions) {
  const headers = {
    'Content-Type': 'application/json',
    Accept: 'application/json',
    'X-Quorvane-App-Id': config.appId?.trim(),
    'X-Quorvane-Brand': config.brand?.trim(),
    'X-Device-Id': tokenWeb ? '' : config.deviceId?.trim(),
    Authorization: bearer && `Bearer ${bearer}`,
    'X-Quorvane-Survey-Version': !tokenWeb && path.startsWith('/api/growth/') ? '2' : '',
    'X-Request-Id': traceId,
  };
  return Object.entries(headers).filter((header): header is [string, string] => Boolean(header[1]));
}

interface Transport {
  readonly send?: typeof fetch;
  readonly timeoutMs?: number;
  readonly onStatus: (status: number) => void;
}

async function fetchJson(
  url: string,
  init: RequestInit,
  { send = fetch, timeoutMs = USUAL_TIMEOUT_MS, onStatus }: Transport,
): Promise<unknown> {
  if (!mayCarryCredentials(url)) throw new Error(t('安全限制：拒绝走 HTTP 传输凭据，请检查服务地址'));
  const signal = AbortSignal.timeout(timeoutMs);
  try {
    const response = await send(url, { ...init, signal, redirect: 'manual', credentials: 'omit' });
    onStatus(response.status);
    return parseAuthJson(response.status, await response.text());
  } catch (error) {
    throw signal.aborted ? requestTimedOut() : error;
  }
}

/** Ids and amounts that a number can't hold stay as the service wrote them. */
const exactly = (_: string, value: unknown, { source }: { source?: string } = {}): unknown =>
  Number.isInteger(value) && !Number.isSafeInteger(value) ? source : value;

/** The value of a good reply; every other one becomes an error that says what the service said. */
export function parseAuthJson(status: number, reply: string): unknown {
  if (status >= 300 && status < 400) {
    throw new AuthHttpError(status, t('认证接口不允许重定向'), { code: 'AUTH_REDIRECT_BLOCKED' });
  }
  const bodySnippet = reply.slice(0, SNIPPET_LENGTH);
  let value: unknown;
  try {
    value = reply === '' ? {} : JSON.parse(reply, exactly);
  } catch {
    if (status >= 400) {
      const said = t('HTTP {status} (响应非 JSON)', { status });
      throw new AuthHttpError(status, said, { bodySnippet, isForeign: true });
    }
    diagnose('non-JSON response:', bodySnippet);
    throw new Error(t('响应解析失败，请稍后重试'));
  }
  if (status < 400) return value;
  const { message, error, msg, code } = record(value);
  const said = text(message) || text(error) || text(msg) || `HTTP ${status}`;
  throw new AuthHttpError(status, said, { code: text(code), bodySnippet, isForeign: reply === '' });
}
