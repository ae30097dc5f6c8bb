// Signing in with a connector's service. The person does it on a page of that service, which then sends the browser back
// to us. What comes of it lies in the agent's home, for all agents; they renew it by themselves as long as they can.

import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { join } from 'node:path';
import {
  type AuthProvider,
  auth,
  extractWWWAuthenticateParams,
  type OAuthClientMetadata,
  type OAuthClientProvider,
  type StoredOAuthClientInformation,
  type StoredOAuthTokens,
} from '@modelcontextprotocol/client';
import { writeJsonAtomic } from '../../src/base/files/atomicWrite.ts';
import { startLoopbackServer } from '../../src/base/loopbackServer.ts';
import { jsonIn, present, record, text } from '../../src/base/loose.ts';
import { openAddress } from '../../src/base/openAddress.ts';
import { systemFetch } from '../../src/base/systemFetch.ts';
import { CONNECTOR_FILES, type ConnectorLoginPage, type ConnectorSignIn } from '../contract.ts';
import { knownLanguage } from '../home/language.ts';
import { signInPage } from './signInPage.ts';

type Stored = ConnectorSignIn & Partial<StoredOAuthTokens> & { readonly client?: StoredOAuthClientInformation };
type OwnClient = { readonly client_id?: string; readonly client_secret?: string; readonly scope?: string };

const PAGE_OPEN_MS = 5 * 60_000;

/** Nobody was asked: a page may only open when somebody wants this very connector. */
export class SignInNeeded extends Error {}

export class SignIn implements AuthProvider {
  readonly #id: string;
  readonly #address: string;
  readonly #home: string;
  readonly #folder: string;
  readonly #own: OwnClient;
  #challenge: { readonly resourceMetadataUrl?: URL; readonly scope?: string } = {};
  #sent = '';

  constructor(home: string, id: string, address: string, own: OwnClient = {}) {
    this.#id = id;
    this.#address = address;
    this.#home = home;
    this.#folder = join(home, CONNECTOR_FILES.signIns);
    this.#own = own;
  }

  async token(): Promise<string | undefined> {
    this.#sent = this.#stored.access_token ?? '';
    return this.#sent || undefined;
  }

  /** The service doesn't take the token: with a new one the request is made again. */
  async onUnauthorized({ response }: { readonly response: Response }): Promise<void> {
    const { resourceMetadataUrl, scope } = extractWWWAuthenticateParams(response);
    this.#challenge = present({ resourceMetadataUrl, scope });
    const isRenewed = () => this.#stored.access_token !== undefined && this.#stored.access_token !== this.#sent;
    // Another agent may have done it.
    if (isRenewed()) return;
    if (!this.#stored.refresh_token) throw new SignInNeeded();
    try {
      await this.#authorise(this.#renewal());
    } catch (error) {
      if (isRenewed()) return;
      if (error instanceof SignInNeeded) rmSync(this.#file('.json'), { force: true });
      throw error;
    }
  }

  /** Opens the service's page and waits until the person is done. */
  async ask(): Promise<void> {
    const back = Promise.withResolvers<URLSearchParams>();
    const state = crypto.randomUUID();
    const server = await startLoopbackServer({
      isAuthorized: () => true,
      answer: (request, response) => takeAnswer(this.#home, request, response, state, back.resolve),
    });
    const timeUp = setTimeout(() => back.reject(new Error('Nobody signed in within five minutes')), PAGE_OPEN_MS);
    try {
      const provider = this.#newSignIn(`http://127.0.0.1:${server.port}/callback`, state);
      await this.#authorise(provider);
      const answer = await back.promise;
      const refusal = answer.get('error_description') ?? answer.get('error');
      if (refusal) throw new Error(`The service refused the sign-in: ${refusal}`);
      const iss = answer.get('iss') ?? undefined;
      await this.#authorise(provider, present({ authorizationCode: answer.get('code') ?? '', iss }));
    } finally {
      clearTimeout(timeUp);
      rmSync(this.#file('.login.json'), { force: true });
      // The browser still reads the answer.
      setTimeout(() => void server.stop(), 1000).unref();
    }
  }

  #authorise(provider: OAuthClientProvider, answer: { authorizationCode?: string; iss?: string } = {}) {
    return auth(provider, { serverUrl: this.#address, ...this.#challenge, ...answer, fetchFn: systemFetch });
  }

  /** With what is stored, or not at all. */
  #renewal(): OAuthClientProvider {
    const giveUp = () => {
      throw new SignInNeeded();
    };
    return {
      redirectUrl: 'http://127.0.0.1/callback',
      clientMetadata: this.#metadata('http://127.0.0.1/callback'),
      clientInformation: () => this.#ownClient ?? this.#stored.client ?? giveUp(),
      tokens: () => this.#stored as StoredOAuthTokens,
      saveTokens: (tokens) => this.#save(tokens, this.#stored.client),
      invalidateCredentials: giveUp,
      redirectToAuthorization: giveUp,
      saveCodeVerifier: () => {},
      codeVerifier: giveUp,
    };
  }

  #newSignIn(redirectUrl: string, state: string): OAuthClientProvider {
    let client = this.#ownClient;
    let verifier = '';
    let discovered: Awaited<ReturnType<NonNullable<OAuthClientProvider['discoveryState']>>>;
    return {
      redirectUrl,
      clientMetadata: this.#metadata(redirectUrl),
      state: () => state,
      clientInformation: () => client,
      saveClientInformation: (registered) => {
        client = registered;
      },
      tokens: () => undefined,
      saveTokens: (tokens) => this.#save(tokens, client),
      discoveryState: () => discovered,
      saveDiscoveryState: (found) => {
        discovered = found;
      },
      saveCodeVerifier: (made) => {
        verifier = made;
      },
      codeVerifier: () => verifier,
      redirectToAuthorization: async ({ href }) => {
        const page = { url: href, expires_at: (Date.now() + PAGE_OPEN_MS) / 1000, pid: process.pid };
        this.#write('.login.json', page satisfies ConnectorLoginPage);
        // Where it doesn't open, the desktop offers it again.
        await openAddress(href);
      },
    };
  }

  get #ownClient(): StoredOAuthClientInformation | undefined {
    const { client_id, client_secret } = this.#own;
    return client_id ? present({ client_id, client_secret }) : undefined;
  }

  #metadata(redirectUrl: string): OAuthClientMetadata {
    return present({
      client_name: 'Quorvane',
      redirect_uris: [redirectUrl],
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      token_endpoint_auth_method: this.#own.client_secret ? 'client_secret_post' : 'none',
      scope: this.#own.scope,
    });
  }

  /** Read anew each time: other agents write it too. */
  get #stored(): Partial<Stored> {
    try {
      return record(jsonIn(readFileSync(this.#file('.json'), 'utf8')));
    } catch {
      return {}; // nobody has signed in yet
    }
  }

  #save({ expires_in, ...tokens }: StoredOAuthTokens, client: StoredOAuthClientInformation | undefined): void {
    const { refresh_token } = this.#stored;
    const expires_at = expires_in === undefined ? undefined : Math.round(Date.now() / 1000 + Number(expires_in));
    // A service that gives no new one means the old one to be used on.
    const kept = text(refresh_token) ? { refresh_token: text(refresh_token) } : {};
    this.#write('.json', present({ ...kept, ...tokens, expires_at, client }) satisfies ConnectorSignIn);
  }

  #write(ending: string, content: ConnectorSignIn | ConnectorLoginPage): void {
    mkdirSync(this.#folder, { recursive: true, mode: 0o700 });
    writeJsonAtomic(this.#file(ending), content);
  }

  #file(ending: '.json' | '.login.json' | string): string {
    return join(this.#folder, this.#id + ending);
  }
}

/** Only the page that we opened knows the state. */
function takeAnswer(
  home: string,
  { url = '' }: IncomingMessage,
  response: ServerResponse,
  state: string,
  take: (answer: URLSearchParams) => void,
): void {
  const { pathname, searchParams } = new URL(url, 'http://127.0.0.1');
  const isOurs = pathname === '/callback' && searchParams.get('state') === state;
  const isDone = isOurs && searchParams.has('code');
  response.writeHead(isOurs ? 200 : 404, { 'content-type': 'text/html; charset=utf-8', connection: 'close' });
  response.end(signInPage(isDone ? 'done' : 'refused', knownLanguage(home)?.locale));
  if (isOurs) take(searchParams);
}
