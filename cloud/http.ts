// How the cloud speaks HTTP: services are tables of routes, a handler gives a JSON value or a whole response, and what
// it throws as a refusal becomes that service's error reply. Loopback only.

import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text as wholeText } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { ReadableStream } from 'node:stream/web';
import { CodedError } from '../src/base/codedError.ts';
import { oneRequestEach } from '../src/base/loopbackServer.ts';
import { type Loose, record } from '../src/base/loose.ts';
import { sameText } from './sameText.ts';

export interface Call {
  readonly method: string;
  /** With the cloud's own address as origin, whatever the caller names as host. */
  readonly url: URL;
  /** Without the secret that may stand first. */
  readonly path: string;
  /** Named parts of the route's path. */
  readonly params: Readonly<Record<string, string | undefined>>;
  /** Bearer credential, or the key header of Anthropic clients. */
  readonly credential: string;
  readonly headers: IncomingHttpHeaders;
  readonly body: Loose;
  /** Fires when the caller hangs up. */
  readonly signal: AbortSignal;
}

export type Route = readonly [method: string, path: string, handle: (call: Call) => unknown];

export interface Service {
  readonly routes: readonly Route[];
  /** Every route asks for a key by itself, so its callers needn't know the cloud's secret. */
  readonly asksForKeys?: true;
  /** For services whose clients expect another form than {message, code}. */
  readonly refusalBody?: (refusal: Refusal) => unknown;
}

/** Stands around every answer of a known route. */
export type Intercept = (call: Call, answer: () => Promise<Response>) => Promise<Response>;

/** What a caller is told in place of an answer. */
export class Refusal extends CodedError {
  readonly status: number;
  readonly headers: Readonly<Record<string, string>>;

  constructor(status: number, code: string, message: string, headers: Readonly<Record<string, string>> = {}) {
    super(code, message);
    this.status = status;
    this.headers = headers;
  }
}

/** A response that ends when the chunks end, and breaks off when they throw. */
export function streamed(chunks: AsyncIterable<Uint8Array>, like: ResponseInit): Response {
  return new Response(ReadableStream.from(chunks) as BodyInit, like);
}

export function eventStream(lines: AsyncIterable<string>): Response {
  async function* bytes() {
    for await (const line of lines) yield Buffer.from(line);
  }
  return streamed(bytes(), { headers: { 'content-type': 'text/event-stream', 'cache-control': 'no-cache' } });
}

interface Listening {
  readonly url: string;
  close(): Promise<void>;
}

interface ListenOptions {
  readonly port: number;
  /** Stands first in paths: only who knows it is answered, since other users of the machine reach the port, too. */
  readonly secret: string;
  readonly services: readonly Service[];
  readonly log: (line: string) => void;
  readonly intercept?: Intercept;
}

const plainRefusalBody = ({ message, code }: Refusal) => ({ message, code });
const withoutChange: Intercept = (_call, answer) => answer();
/** Any web page can send requests here, and its own name may be made to lead to this machine. */
const OWN_NAME = /^(?:http:\/\/)?(?:127\.0\.0\.1|localhost|\[::1\])(?::\d+)?$/i;

export async function listen({
  port,
  secret,
  services,
  log,
  intercept = withoutChange,
}: ListenOptions): Promise<Listening> {
  const table = services.flatMap(({ routes, asksForKeys, refusalBody = plainRefusalBody }) =>
    routes.map(([method, path, handle]) => ({
      method,
      pattern: new URLPattern({ pathname: path }),
      handle,
      asksForKeys,
      refusalBody,
    })),
  );

  async function answer(request: IncomingMessage, signal: AbortSignal): Promise<Response> {
    const { method = 'GET', headers } = request;
    if (![headers.host ?? '', headers.origin ?? 'localhost'].every((name) => OWN_NAME.test(name)))
      return Response.json({ message: 'Not for other machines' }, { status: 403 });
    const url = new URL(`http://127.0.0.1:${request.socket.localPort}${request.url}`);
    const [, first = '', rest = '/'] = /^\/([^/]*)(\/.*)?$/.exec(url.pathname) ?? [];
    const isTrusted = sameText(first, secret);
    const path = isTrusted ? rest : url.pathname;
    const route = table.find(
      (one) => (isTrusted || one.asksForKeys) && one.method === method && one.pattern.test({ pathname: path }),
    );
    if (!route && !isTrusted)
      return Response.json({ message: 'Use the whole address that the cloud gave when it started' }, { status: 403 });
    if (!route) return Response.json({ message: `Cannot ${method} ${path}` }, { status: 404 });
    try {
      const call: Call = {
        method,
        url,
        path,
        params: route.pattern.exec({ pathname: path })?.pathname.groups ?? {},
        credential: headers.authorization?.replace(/^Bearer\s+/i, '') ?? String(headers['x-api-key'] ?? ''),
        headers,
        body: jsonBody(await wholeText(request)),
        signal,
      };
      return await intercept(call, async () => {
        const reply = await route.handle(call);
        return reply instanceof Response ? reply : Response.json(reply);
      });
    } catch (error) {
      const refusal = error instanceof Refusal ? error : failed(error, `${method} ${path}`);
      return Response.json(route.refusalBody(refusal), { status: refusal.status, headers: refusal.headers });
    }
  }

  function failed(error: unknown, what: string): Refusal {
    log(`${what} failed: ${error instanceof Error ? error.stack : error}`);
    return new Refusal(500, 'INTERNAL_ERROR', '本地云出错了，请查看它的输出');
  }

  const server = createServer(oneRequestEach, (request, response) => {
    const hungUp = new AbortController();
    response.on('close', () => hungUp.abort());
    // The caller hung up, or its stream broke half-way: the connection is closed and there is nobody left to tell.
    answer(request, hungUp.signal)
      .then((reply) => send(reply, response))
      .catch(() => response.destroy());
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(port, '127.0.0.1', resolve);
  });
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/${secret}`,
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}

function jsonBody(body: string): Loose {
  if (body.trim() === '') return {};
  try {
    return record(JSON.parse(body));
  } catch {
    throw new Refusal(400, 'INVALID_JSON', '请求内容不是有效的 JSON');
  }
}

async function send(reply: Response, response: ServerResponse): Promise<void> {
  response.writeHead(reply.status, Object.fromEntries(reply.headers)).flushHeaders();
  if (reply.body) await pipeline(reply.body, response);
  else response.end();
}
