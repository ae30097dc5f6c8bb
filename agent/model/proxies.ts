// Companies reach the outside through proxies, which the environment names. The machine itself needs none.

import { setGlobalProxyFromEnv } from 'node:http';

export function useProxies(environment: NodeJS.ProcessEnv): void {
  const direct = [environment.NO_PROXY ?? environment.no_proxy, 'localhost', '127.0.0.1', '[::1]'];
  if (!Object.keys(environment).some((name) => /^https?_proxy$/i.test(name))) return;
  setGlobalProxyFromEnv({ ...environment, no_proxy: '', NO_PROXY: direct.filter(Boolean).join(',') });
}
