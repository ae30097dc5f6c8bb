// The same tickets as a service on the web, for those who have signed in: its page agrees at once.

import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { createMcpHandler } from '@modelcontextprotocol/server';
import { oneRequestEach } from '../../src/base/loopbackServer.ts';
import { ticketServer } from './connectorProgram.ts';

export interface ConnectorService extends AsyncDisposable {
  readonly address: string;
  /** What was asked of the service's sign-in, in order. */
  readonly log: readonly string[];
  /** Tokens given so far count no more. */
  expire(): void;
  /** As after a new start: the next request belongs to a session that it doesn't know. */
  forget(): void;
}

export interface ConnectorServiceOptions {
  /** Refuses to renew a token, after this. */
  readonly beforeRefusal?: () => void;
}

/**
 * The whole state lies in these variables: one token counts at a time, and an empty one means that
 * nobody is signed in. A client is refused at `/mcp`, finds the sign-in through the two
 * `.well-known` pages, registers, is sent back with a code, and trades it for a token.
 */
export async function startConnectorService({
  beforeRefusal,
}: ConnectorServiceOptions = {}): Promise<ConnectorService> {
  // Given out as it is, so a test sees it grow. Its length also numbers the tokens.
  const log: string[] = [];
  let token = '';
  let hasForgotten = false;
  const tickets = createMcpHandler(() => ticketServer());
  const server = createServer(oneRequestEach, async (request, response) => {
    // The port is known only once the server listens, so all addresses are built from the host
    // that the client called.
    const own = `http://${request.headers.host}`;
    const url = new URL(request.url ?? '', own);
    const answer = (status: number, body: unknown, headers = {}) =>
      response.writeHead(status, { 'content-type': 'application/json', ...headers }).end(JSON.stringify(body));
    const body = await text(request);
    if (url.pathname === '/mcp') {
      if (!token || request.headers.authorization !== `Bearer ${token}`) {
        // Tells the client where to learn who gives out tokens; the sign-in starts from this
        // header.
        const where = `Bearer resource_metadata="${own}/.well-known/oauth-protected-resource/mcp"`;
        return answer(401, {}, { 'www-authenticate': where });
      }
      // Comes after the check of the token, so a refused request doesn't use it up. It answers 404
      // just once, and the request after that is served again.
      if (hasForgotten) {
        hasForgotten = false;
        return answer(404, { jsonrpc: '2.0', id: null, error: { code: -32001, message: 'Session not found' } });
      }
      const headers = Object.entries(request.headers).map(([name, value]): [string, string] => [name, String(value)]);
      const { method = 'GET' } = request;
      // A `Request` with the method GET may not have a body, not even an empty one, so only POST
      // passes it on.
      const reply = await tickets.fetch(new Request(url, { method, headers, ...(method === 'POST' && { body }) }));
      response.writeHead(reply.status, Object.fromEntries(reply.headers));
      return response.end(Buffer.from(await reply.arrayBuffer()));
    }
    // Only the beginning is compared, because clients may add the path of the service, as in the
    // address given above.
    if (url.pathname.startsWith('/.well-known/oauth-protected-resource')) {
      return answer(200, { resource: `${own}/mcp`, authorization_servers: [own] });
    }
    if (url.pathname.startsWith('/.well-known/oauth-authorization-server')) {
      return answer(200, {
        issuer: own,
        authorization_endpoint: `${own}/authorize`,
        token_endpoint: `${own}/token`,
        registration_endpoint: `${own}/register`,
        response_types_supported: ['code'],
        code_challenge_methods_supported: ['S256'],
        token_endpoint_auth_methods_supported: ['none'],
      });
    }
    if (url.pathname === '/register') {
      log.push('register');
      // Sends the client's own registration back; the id comes last, so it wins over one that was
      // sent along.
      return answer(201, { ...JSON.parse(body), client_id: 'quorvane-test' });
    }
    if (url.pathname === '/authorize') {
      log.push('authorize');
      const back = new URL(url.searchParams.get('redirect_uri') ?? '');
      back.searchParams.set('code', 'code-1');
      // The client compares `state` with what it sent, and would refuse an answer without it.
      back.searchParams.set('state', url.searchParams.get('state') ?? '');
      return response.writeHead(302, { location: back.href }).end();
    }
    if (url.pathname === '/token') {
      const kind = new URLSearchParams(body).get('grant_type') ?? '';
      log.push(kind);
      // With `beforeRefusal` no token is ever renewed, and the client has to sign in anew. The
      // callback runs before the answer goes out, so a test can change something at just that
      // moment.
      if (kind === 'refresh_token' && beforeRefusal) {
        beforeRefusal();
        return answer(400, { error: 'invalid_grant' });
      }
      // After `register`, `authorize` and `authorization_code` the log has 3 entries, which gives
      // `token-3`; a renewal right after gives `token-4`. Each token is new, and the one before it
      // stops counting.
      token = `token-${log.length}`;
      return answer(200, { access_token: token, token_type: 'Bearer', refresh_token: 'again', expires_in: 3600 });
    }
    return answer(404, {});
  });
  // Port 0 lets the system choose a free one, so several services can run side by side. The
  // address can be read only after this.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`,
    log,
    expire: () => {
      token = '';
    },
    forget: () => {
      hasForgotten = true;
    },
    async [Symbol.asyncDispose]() {
      // `close` waits for open connections, and one that a client keeps open would hold up the end
      // of the test.
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}
