// Answers what pages ask about resources. How an installation goes is told to the window that wanted it.

import { text } from '../../base/loose.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import { oneOf } from '../../bridge/payloadChecks.ts';
import { send } from '../../bridge/pushes.ts';
import { ALL_RESOURCE_KINDS } from '../../bridge/vocabulary/resources.ts';
import type { ResourceGateway } from './gateway.ts';

/**
 * Connects the four requests to the gateway. Kind and id arrive unchecked from a page, so they are
 * narrowed here before the gateway sees them.
 */
export function registerResourceHandlers({ handle }: Registrar, gateway: ResourceGateway): void {
  const kindOf = (kind: unknown) => oneOf(ALL_RESOURCE_KINDS, kind);
  handle('RESOURCE_ENUMERATE_ALL', () => gateway.enumerateAll());
  handle('RESOURCE_ENUMERATE', ({ kind }) => gateway.enumerate(kindOf(kind)));
  // An entry that isn't found is answered with null in place of undefined.
  handle('RESOURCE_RESOLVE', async ({ kind, id }) => (await gateway.resolve(kindOf(kind), text(id))) ?? null);
  handle('RESOURCE_ACQUIRE', (wanted, window) => {
    // Read once, then sent along with every progress message, so that the window can tell which
    // installation it belongs to.
    const [kind, id] = [kindOf(wanted.kind), text(wanted.id)];
    return gateway.acquire(kind, id, (progress) =>
      send(window, 'RESOURCE_ACQUIRE_PROGRESS', { kind, id, ...progress }),
    );
  });
}
