// The browser's way back from a gateway's sign-in page: a small server on this computer that takes one answer and ends.
// An answer that doesn't belong to this sign-in changes nothing.

import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { t } from '../../../base/texts/translate.ts';
import { GatewayOAuthError } from './signInError.ts';

const CALLBACK_PATH = '/callback';
const LOGIN_TIMEOUT_MS = 5 * 60_000;
const MAX_DETAIL = 200;

export interface LoopbackCallback {
  readonly redirectUri: string;
  /** Fails when the gateway refuses, nobody answers in time, or the signal fires (with its reason). */
  readonly code: Promise<string>;
}

/**
 * Port 0 lets the system pick a free port, so the redirect address is known only once the server
 * listens.
 */
export async function startLoopbackCallback(
  expectedState: string,
  signal: AbortSignal,
  timeoutMs = LOGIN_TIMEOUT_MS,
): Promise<LoopbackCallback> {
  // Settled by whichever comes first: a good callback, a refusal with the right state, the timer
  // or the signal. Later calls to resolve or reject have no effect.
  const { promise: code, resolve, reject } = Promise.withResolvers<string>();
  const server = createServer(({ url = '' }, response) => {
    const address = URL.parse(url, 'http://127.0.0.1');
    if (!address?.pathname.startsWith(CALLBACK_PATH)) {
      response.writeHead(404).end();
      return;
    }
    try {
      const found = parseAuthorizationCallback(address, expectedState);
      answer(response, 200, callbackPage(t('登录完成'), t('可以关闭此页面，回到应用继续。')));
      resolve(found);
    } catch (error) {
      const failure = error as GatewayOAuthError;
      answer(response, 400, callbackPage(t('登录未完成'), failure.message));
      // The parser reports a refusal before it looks at the state, so the state is compared again
      // here. A request for /callback?error=access_denied without a state gets the 400 page, and
      // the wait goes on.
      if (address.searchParams.get('state') === expectedState) reject(failure);
    }
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');

  const cancel = () => reject(signal.reason);
  const timer = setTimeout(() => reject(new GatewayOAuthError('timeout', t('等待浏览器授权超时，请重试'))), timeoutMs);
  const end = () => {
    clearTimeout(timer);
    signal.removeEventListener('abort', cancel);
    // The answer leaves first.
    setImmediate(() => server.close().closeAllConnections());
  };
  // Both outcomes lead to the same cleanup. This also counts as handling a rejection, so a sign-in
  // that fails before the caller awaits the code raises no unhandled rejection.
  code.then(end, end);
  signal.addEventListener('abort', cancel);
  // A signal that fired while the server was starting sends no further event to a listener added
  // now.
  if (signal.aborted) cancel();
  const { port } = server.address() as AddressInfo;
  return { redirectUri: `http://127.0.0.1:${port}${CALLBACK_PATH}`, code };
}

/** The code that the gateway sends back. */
export function parseAuthorizationCallback({ searchParams }: URL, expectedState: string): string {
  const refusal = searchParams.get('error');
  if (refusal) {
    // An empty description falls back to the error code. The cut keeps a long text from filling
    // the page and the message.
    const p0 = (searchParams.get('error_description') || refusal).slice(0, MAX_DETAIL);
    throw new GatewayOAuthError('authorization_denied', t('网关拒绝了授权：{p0}', { p0 }));
  }
  // Without an expected state nothing passes, not even a callback whose state is empty too.
  if (!expectedState || searchParams.get('state') !== expectedState) {
    throw new GatewayOAuthError('state_mismatch', t('授权回调校验失败（state 不一致），已拒绝'));
  }
  const code = searchParams.get('code');
  if (!code) throw new GatewayOAuthError('missing_code', t('授权回调没有带回授权码'));
  return code;
}

function answer(response: ServerResponse, status: number, page: string): void {
  response.writeHead(status, { 'content-type': 'text/html; charset=utf-8' }).end(page);
}

export function callbackPage(title: string, message: string): string {
  // The message can hold text from the query, so characters with a meaning in HTML become numeric
  // references: an ampersand turns into the one for 38.
  const [heading, paragraph] = [title, message].map((text) =>
    text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`),
  );
  return `<!doctype html><html dir="auto"><meta charset="utf-8"><title>${heading}</title><h1>${heading}</h1><p>${paragraph}</p></html>`;
}
