// `fetch` over the proxy that the user's system is set to, for the application and the agent alike: what one of them
// reaches the other reaches too.

import { systemFetch as openSystemFetch } from '../host/system/proxy.ts';

export const systemFetch: typeof fetch = openSystemFetch();
