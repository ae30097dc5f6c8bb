// Requests in the name of whoever is signed in, and what their replies may change in the saved session.

import type { ServiceClient } from './client.ts';
import { signInRequired } from './errors.ts';
import { isSameAccount } from './savedSession.ts';
import type { AuthSession } from './sessionFile.ts';

export interface SignedInRequests {
  /** The access token as saved now. Fails when nobody is signed in. */
  requireBearer(): string;
  /** Asks the billing service. Without a credential of its own it renews an expired sign-in once. */
  tokenWebRequest(method: string, path: string, options?: { bearer?: string; body?: unknown }): Promise<unknown>;
  /** To be called before the request; nothing when nobody is signed in. */
  beginRoundTrip(): RoundTrip | undefined;
}

export interface RoundTrip {
  readonly session: AuthSession;
  /** False once anybody signed in or out, or another account became the active one. */
  isCurrent(): boolean;
  /** Changes the session as it is saved by now, with tokens renewed meanwhile. False when it is another one. */
  writeBack(change: (saved: AuthSession) => AuthSession): boolean;
}

export type SignedInClient = ServiceClient & SignedInRequests;

export function signedInRequests(client: ServiceClient): SignedInRequests {
  const { apiRequest, readSession, sessionEpoch, withRetryOn401, writeSessionIfSameEpoch } = client;

  function requireBearer(): string {
    const session = readSession();
    if (!session) throw signInRequired();
    return session.accessToken;
  }

  return {
    requireBearer,
    tokenWebRequest: (method, path, { bearer, body } = {}) => {
      const ask = (credential: string) => apiRequest(method, path, { tokenWeb: true, bearer: credential, body });
      return bearer ? ask(bearer) : withRetryOn401(async () => ask(requireBearer()));
    },
    beginRoundTrip: () => {
      const session = readSession();
      if (!session) return undefined;
      const epoch = sessionEpoch();
      const savedNow = () => {
        const saved = readSession();
        return saved && isSameAccount(session, saved) ? saved : undefined;
      };
      return {
        session,
        isCurrent: () => epoch === sessionEpoch() && savedNow() !== undefined,
        writeBack: (change) => {
          const saved = savedNow();
          return saved !== undefined && writeSessionIfSameEpoch(change(saved), epoch);
        },
      };
    },
  };
}
