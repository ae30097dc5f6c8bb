// Plain requests to the vendor's services for companies: who may use what, and later the library of solutions. Everything is
// asked in the name of whoever is signed in.

import { brandRequestHeaders } from '../../../base/brand/accountService.ts';
import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { jsonIn, type Loose, list, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { mayCarryCredentials } from '../cloudAddresses.ts';

const USUAL_TIMEOUT_MS = 20_000;
const SNIPPET_LENGTH = 300;
/** What a service says about a path that it doesn't know. */
const unknownPath = /^Cannot (?:GET|POST|PATCH|DELETE|PUT) /;
/** Some messages begin with their code: "QUOTA_EXCEEDED: …". */
const leadingCode = /^([A-Z][A-Z0-9_]{2,}):\s*(.+)$/s;

export interface LibraryAccess {
  /** Both are asked at each request. */
  readonly baseUrl: () => string;
  readonly token: () => string | undefined;
  /** Knows the system's proxy. */
  readonly fetch?: typeof fetch;
  readonly timeoutMs?: number;
}

/** The service answered, and said no. */
export class ServerError extends CodedError {
  readonly status: number;

  constructor(status: number, code: string, message: string) {
    super(code, message);
    this.status = status;
  }
}

/** The service speaks JSON: this came from something on the way, such as a company's web filter. */
const foreignReply = () => new CodedError('SERVER_FOREIGN_REPLY', t('服务暂时不可用，请稍后重试'));

/** The service is older, or another one: it doesn't have this at all. */
export class ServerUnsupportedError extends CodedError {
  constructor() {
    super('SERVER_UNSUPPORTED', t('服务端暂不支持这项功能'));
  }
}

export class LibraryClient {
  readonly #access: LibraryAccess;

  constructor(access: LibraryAccess) {
    this.#access = access;
  }

  /** Gives the parsed answer; null for an empty one. The path is the one below the service's "/api". */
  async request(method: string, path: string, json?: unknown, timeoutMs?: number): Promise<unknown> {
    const { fetch: send = fetch, timeoutMs: usual = USUAL_TIMEOUT_MS } = this.#access;
    const url = `${this.#access.baseUrl()}/api${path}`;
    const headers = this.#headers(json === undefined ? {} : { 'Content-Type': 'application/json' });
    if (!mayCarryCredentials(url)) throw new Error(t('安全限制：拒绝走 HTTP 传输凭据，请检查服务地址'));
    const signal = AbortSignal.timeout(timeoutMs ?? usual);
    const init = { method, headers, body: JSON.stringify(json), signal, redirect: 'error' } as const;
    const reply = await send(url, init)
      .then(async (response) => ({ status: response.status, said: await response.text() }))
      .catch((error) => {
        if (signal.aborted) throw new CodedError('SERVER_TIMEOUT', t('连接服务端超时'), { cause: error });
        const said = t('连接服务端失败：{p0}', { p0: messageOf(error) });
        throw new CodedError('SERVER_UNREACHABLE', said, { cause: error });
      });
    return contentOf(reply);
  }

  #headers(more: Record<string, string>): Record<string, string> {
    const token = this.#access.token();
    if (!token) throw new CodedError('AUTH_REQUIRED', t('请先登录'));
    return {
      Authorization: `Bearer ${token}`,
      Accept: 'application/json',
      'X-Quorvane-App-Id': 'quorvane-yelvo-app',
      ...brandRequestHeaders(),
      ...more,
    };
  }
}

function contentOf({ status, said }: { readonly status: number; readonly said: string }): unknown {
  const body = said === '' ? null : jsonIn(said);
  if (status >= 200 && status < 300) {
    if (body === undefined) throw foreignReply();
    return body;
  }
  const { code, error, message }: Loose =
    body === undefined ? { message: said.slice(0, SNIPPET_LENGTH) } : record(body);
  const whole = Array.isArray(message) ? list(message).join('; ') : text(message) || text(error);
  if ((status === 404 || status === 405) && unknownPath.test(whole)) throw new ServerUnsupportedError();
  const [, found = '', rest = whole] = leadingCode.exec(whole) ?? [];
  throw new ServerError(status, text(code) || found, rest || t('服务端返回 {p0}', { p0: status }));
}
