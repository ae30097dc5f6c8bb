// The runtime service, as far as company data go through it.

import { YelvoApiClient } from '../runtime/client.ts';
import type { YelvoApiProc } from '../runtime/service.ts';

export type DataService = Pick<YelvoApiProc, 'getStatus' | 'getBaseUrl' | 'getBearerToken'>;

/** Nothing while the service can't be asked. */
export function clientOf(service: DataService | null, defaultTimeoutMs: number): YelvoApiClient | undefined {
  if (service?.getStatus() !== 'ready') return undefined;
  const { getBearerToken } = service;
  return new YelvoApiClient({ baseUrl: service.getBaseUrl(), getBearerToken, defaultTimeoutMs });
}
