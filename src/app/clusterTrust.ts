// What the cluster needs of the application to find out whom it may trust: requests in the name of the signed-in user,
// and a way to tell people that this machine is kept out.

import { t } from '../base/texts/translate.ts';
import type { ServiceAuth } from '../core/accounts/service/serviceAuth.ts';
import type { Host } from '../host/index.ts';

/** Paths stand below the service's "/api". */
export type TrustRequest = (method: string, path: string, body?: unknown) => Promise<unknown>;

/** Gives nothing while nobody is signed in. The token is read at each request, since it changes. */
export const trustRequestFactory =
  (serviceAuth: Pick<ServiceAuth, 'apiRequest' | 'readSession' | 'requireBearer'>) => (): TrustRequest | undefined => {
    if (!serviceAuth.readSession()) return undefined;
    return async (method, path, body) =>
      serviceAuth.apiRequest(method, `/api${path}`, { bearer: serviceAuth.requireBearer(), body });
  };

/** Gives `notifyClusterBlocked`, which shows each message once. */
export function clusterBlockedNotices(host: Pick<Host, 'notify'>): (message: string) => void {
  const shown = new Set<string>();
  return function notifyClusterBlocked(message) {
    if (message === '' || shown.has(message)) return;
    shown.add(message);
    void host.notify({ title: t('Quorvane 企业助手'), body: message });
  };
}
