// The client of the vendor's account and billing services, as one flat object: one lives in the main process, and whoever
// needs the signed-in account is handed it.

import type { Loose } from '../../../base/loose.ts';
import { accountKeyOperations } from './accountKey.ts';
import { balanceOperations } from './balance.ts';
import { type AuthConfig, serviceClient } from './client.ts';
import { codeOperations } from './codes.ts';
import { enterpriseProfileOperations } from './enterpriseProfile.ts';
import { inviteCodeLookup } from './inviteCode.ts';
import { loginMethodOperations } from './loginMethods.ts';
import { modelListOperations } from './modelLists.ts';
import { sideServiceOperations } from './sideServices.ts';
import { signedInRequests } from './signedInRequests.ts';
import { signInOperations } from './signIn.ts';
import { teamMemberOperations } from './teamMembers.ts';
import { topupOperations } from './topups.ts';
import { wechatOperations } from './wechat.ts';

export type { AuthConfig } from './client.ts';
export type { AuthSession } from './sessionFile.ts';

/**
 * Take `loggedIn` and `user` separately: with `skipAuth` set, the state is logged in yet `user` is
 * null.
 */
export interface AuthState {
  readonly skipAuth: boolean;
  readonly loggedIn: boolean;
  readonly baseUrlConfigured: boolean;
  readonly user: Loose | null;
}

/**
 * Derived from what the function returns, so an operation added to a group below appears in this
 * type without a second declaration.
 */
export type ServiceAuth = ReturnType<typeof createServiceAuth>;

/**
 * Every group of operations gets the same `client`, so they all work on one session. Where
 * `signedInRequests` returns a name that `requests` has too, its version replaces the plain one
 * for all of them.
 */
export function createServiceAuth(config: AuthConfig) {
  const requests = serviceClient(config);
  const client = { ...requests, ...signedInRequests(requests) };

  function getAuthState(): AuthState {
    const baseUrlConfigured = client.getApiBaseUrl() !== '';
    // Answers before `readSession` is called, so a saved session plays no part in this mode.
    if (config.skipAuth) return { skipAuth: true, loggedIn: true, baseUrlConfigured, user: null };
    const session = client.readSession();
    return { skipAuth: false, loggedIn: session !== null, baseUrlConfigured, user: session?.user ?? null };
  }

  // Later spreads win: a group that returns a name already present here silently replaces the
  // earlier member. `logout` is the client's own `clearSession` under a second name.
  return {
    ...client,
    getAuthState,
    logout: client.clearSession,
    ...signInOperations(client),
    ...codeOperations(client),
    ...inviteCodeLookup(client),
    ...loginMethodOperations(client),
    ...wechatOperations(client),
    ...accountKeyOperations(client),
    ...balanceOperations(client),
    ...topupOperations(client),
    ...modelListOperations(client),
    ...enterpriseProfileOperations(client),
    ...sideServiceOperations(client),
    ...teamMemberOperations(client),
  };
}
