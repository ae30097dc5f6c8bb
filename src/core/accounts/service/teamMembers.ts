// The sub-accounts of the main account that is signed in, as the account service knows them.

import type { SignedInClient } from './signedInRequests.ts';

const PATH = '/api/auth/sub-accounts';

export function teamMemberOperations({ apiRequest, requireBearer, withRetryOn401 }: SignedInClient) {
  const ask = (method: string, path = '', body?: object) =>
    withRetryOn401(async () => apiRequest(method, `${PATH}${path}`, { bearer: requireBearer(), body }));

  return {
    listSubAccounts: () => ask('GET'),
    addSubAccount: (member: { phone: string; displayName?: string }) => ask('POST', '', member),
    removeSubAccount: (id: string) => ask('DELETE', `/${encodeURIComponent(id)}`),

    /** Finds a member by the whole e-mail address or phone number. */
    searchSubAccount: async (typed = ''): Promise<unknown> => {
      const query = typed.trim();
      const field = query.includes('@') ? 'email' : 'phone';
      return apiRequest('GET', `${PATH}/search?${field}=${encodeURIComponent(query)}`, { bearer: requireBearer() });
    },
  };
}
