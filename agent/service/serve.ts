// The agent's local HTTP service: health, the models it can reach, single completions, and corrections of histories.
// Every request carries the token that the desktop made for this process.

import { timingSafeEqual } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { parseArgs } from 'node:util';
import { sha256Hex } from '../../src/base/digest.ts';
import { type Loose, record } from '../../src/base/loose.ts';
import { CAPABILITIES, ENVIRONMENT, SERVICE_PATHS } from '../contract.ts';
import { sandboxReport } from '../tools/sandbox.ts';
import { complete, providers } from './completions.ts';
import { deleteConversation, deleteMessages } from './conversations.ts';
import { Refusal } from './refusal.ts';

const MAX_BODY_BYTES = 64 * 1024 * 1024;

interface Call {
  readonly home: string;
  /** What the path holds in place of "{id}". */
  readonly id: string;
  readonly body: Loose;
  /** Fires when the caller hangs up. */
  readonly signal: AbortSignal;
}

type Route = readonly [method: string, path: string, answer: (call: Call) => unknown];

const routesFor = (version: string): readonly Route[] => [
  ['GET', SERVICE_PATHS.health, () => ({ version, features: CAPABILITIES, sandbox: sandboxReport() })],
  [
    'GET',
    SERVICE_PATHS.pool,
    () => ({ pool_supported: false, pool_available: false, idle_workers: 0, busy_workers: 0, total_workers: 0 }),
  ],
  ['GET', SERVICE_PATHS.providers, ({ home }) => providers(home)],
  ['POST', SERVICE_PATHS.completions, ({ home, body, signal }) => complete(home, body, signal)],
  ['DELETE', `${SERVICE_PATHS.conversation}/{id}`, ({ home, id }) => deleteConversation(home, id)],
  [
    'POST',
    `${SERVICE_PATHS.conversation}/{id}/messages/delete`,
    ({ home, id, body }) => deleteMessages(home, id, body),
  ],
];

export async function serve(args: readonly string[], home: string, version: string): Promise<void> {
  const { values } = parseArgs({
    args: [...args],
    strict: false,
    options: { host: { type: 'string' }, port: { type: 'string' } },
  });
  const token = process.env[ENVIRONMENT.serviceToken];
  if (!token) throw new Error(`${ENVIRONMENT.serviceToken} is not set: the service would answer anybody.`);
  const expected = Buffer.from(sha256Hex(`Bearer ${token}`));
  const routes = routesFor(version);

  createServer(async (request, response) => {
    try {
      const given = Buffer.from(sha256Hex(request.headers.authorization ?? ''));
      if (!timingSafeEqual(given, expected)) throw new Refusal(401, 'unauthorized', 'The token is missing or wrong');
      send(response, 200, await answer(routes, home, request, response));
    } catch (error) {
      // Nobody waits for the answer any more.
      if (response.destroyed) return;
      const { status, code, message, retryAfter } = Refusal.from(error);
      if (status === 500) console.error(error);
      if (retryAfter !== undefined) response.setHeader('retry-after', Math.ceil(retryAfter));
      send(response, status, { detail: message, ...(code && { code }) });
    }
  }).listen(Number(values.port), String(values.host ?? '127.0.0.1'));
}

async function answer(
  routes: readonly Route[],
  home: string,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<unknown> {
  const path = new URL(request.url ?? '/', 'http://agent').pathname;
  for (const [method, pattern, handle] of routes) {
    const found = new RegExp(`^${pattern.replace('{id}', '([^/]+)')}$`).exec(path);
    if (!found || method !== request.method) continue;
    const body = await readBody(request);
    const hangUp = new AbortController();
    response.on('close', () => hangUp.abort());
    return handle({ home, id: decodeURIComponent(found[1] ?? ''), body, signal: hangUp.signal });
  }
  // The desktop reads exactly this as "not supported".
  throw new Refusal(404, '', 'Not Found');
}

async function readBody(request: IncomingMessage): Promise<Loose> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request) {
    size += chunk.length;
    if (size > MAX_BODY_BYTES) throw new Refusal(413, 'too_large', 'The request is too large');
    chunks.push(chunk);
  }
  try {
    return record(JSON.parse(Buffer.concat(chunks).toString() || '{}'));
  } catch {
    throw new Refusal(400, 'invalid_json', 'The request is not valid JSON');
  }
}

function send(response: ServerResponse, status: number, body: unknown): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
}
