// An HTTP server for programs on this computer. Whoever else reaches its port, such as a web page that was given a name for
// this machine, is turned away: it answers only by the machine's own names, and as a rule only to who knows its token.

import { randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { isRecord, type Loose } from './loose.ts';

export interface LoopbackOptions {
  /** May take as long as a person needs. When it fails before it has answered, the caller gets a 500. */
  readonly answer: (request: IncomingMessage, response: ServerResponse) => unknown;
  /** A free one unless given. */
  readonly port?: number;
  /** For callers that can't send the token as `Authorization`. */
  readonly isAuthorized?: (request: IncomingMessage, token: string) => boolean;
  readonly onError?: (error: unknown) => void;
}

export interface LoopbackServer {
  readonly port: number;
  /** 64 hexadecimal digits, new each time. */
  readonly token: string;
  /** Resolves when it has closed. Calls under way are cut off. */
  stop(): Promise<void>;
}

const OWN_NAME = /^(?:127\.0\.0\.1|localhost)(?::\d+)?$/i;
const BEARER = /^Bearer ([\da-f]{64})$/;
const HEADERS_TIMEOUT_MS = 10_000;
/**
 * For `createServer`: so short that clients open a connection for each request. One that is kept may close just when a client
 * that was busy uses it again, and that request would be lost.
 */
export const oneRequestEach = { keepAliveTimeout: 1000 } as const;
const MAX_BODY_BYTES = 16 * 1024 * 1024;

/** Fails when the port is taken. The server doesn't keep the process alive. */
export async function startLoopbackServer(options: LoopbackOptions): Promise<LoopbackServer> {
  const { answer, port = 0, isAuthorized = ({ headers }, token) => carriesToken(headers, token), onError } = options;
  const token = randomBytes(32).toString('hex');
  const server = createServer(
    { ...oneRequestEach, headersTimeout: HEADERS_TIMEOUT_MS, requestTimeout: 0 },
    async (request, response) => {
      if (!isForThisMachine(request.headers) || !isAuthorized(request, token)) {
        sendJson(response, 401, { error: 'unauthorized' });
        return;
      }
      try {
        await answer(request, response);
      } catch (error) {
        onError?.(error);
        if (response.headersSent) response.destroy();
        else sendJson(response, error instanceof BadRequest ? 400 : 500, { error: 'failed' });
      }
    },
  );
  await once(server.listen(port, '127.0.0.1'), 'listening');
  server.unref();
  return {
    port: (server.address() as AddressInfo).port,
    token,
    stop: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}

/** Browsers send the name by which they came, which may belong to anybody. */
const isForThisMachine = ({ host = '' }: IncomingHttpHeaders): boolean => OWN_NAME.test(host);

export function carriesToken({ authorization = '' }: IncomingHttpHeaders, token: string): boolean {
  const given = BEARER.exec(authorization)?.[1];
  return (
    given !== undefined && given.length === token.length && timingSafeEqual(Buffer.from(given), Buffer.from(token))
  );
}

class BadRequest extends Error {}

/** The object that was sent. */
export async function readJson(request: IncomingMessage, mostBytes = MAX_BODY_BYTES): Promise<Loose> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request) {
    size += chunk.length;
    if (size > mostBytes) throw new BadRequest('The request is too large');
    chunks.push(chunk);
  }
  let body: unknown;
  try {
    body = JSON.parse(Buffer.concat(chunks).toString());
  } catch {
    throw new BadRequest('The request is no JSON');
  }
  if (!isRecord(body)) throw new BadRequest('The request is no object');
  return body;
}

export function sendJson(response: ServerResponse, status: number, body: unknown): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
}

/** What was sent; nothing when it is more than this. Then the rest is passed over, so that the caller can be answered. */
export function readSent(request: IncomingMessage, mostBytes: number): Promise<string | undefined> {
  const { promise, resolve, reject } = Promise.withResolvers<string | undefined>();
  const chunks: Buffer[] = [];
  let size = 0;
  request.on('data', (chunk: Buffer) => {
    size += chunk.length;
    if (size <= mostBytes) chunks.push(chunk);
    else {
      chunks.length = 0;
      resolve(undefined);
    }
  });
  request.on('end', () => resolve(Buffer.concat(chunks).toString()));
  request.on('error', reject);
  return promise;
}

/** Fires when the caller has hung up. */
export function hangUpOf(response: ServerResponse): AbortSignal {
  const hungUp = new AbortController();
  response.on('close', () => hungUp.abort());
  return hungUp.signal;
}
