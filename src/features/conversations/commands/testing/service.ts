// A runtime service that has one answer to everything.

import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { ControlEndpoint } from '../../../../core/engines/worker/controls.ts';

export async function serviceSaying(reply: object): Promise<ControlEndpoint> {
  // Port 0 lets the system pick a free one, so tests running side by side don't collide.
  const server = createServer((_request, answer) => answer.end(JSON.stringify(reply))).listen(0, '127.0.0.1');
  // The port is known only once the server listens.
  await once(server, 'listening');
  // Lets the test process end although nobody closes the server.
  server.unref();
  const { port } = server.address() as AddressInfo;
  return {
    yelvoApiProc: {
      getStatus: () => 'ready',
      getBaseUrl: () => `http://127.0.0.1:${port}`,
      getBearerToken: () => '',
    },
  };
}
