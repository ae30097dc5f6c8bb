// For tests: a registry without windows, and a way to call what is registered as a page would.

import type { Window } from '../../host/index.ts';
import { IPC_CHANNELS } from '../channels/index.ts';
import { type Handler, installIpcHandlerRegistry, type RegistryOptions } from '../handlers.ts';
import type { Gets, RequestName } from '../requests/index.ts';

export function openRegistry(options?: RegistryOptions) {
  const installed = new Map<string, Handler>();
  const host = {
    handle(channel: string, handler: Handler) {
      installed.set(channel, handler);
      return () => void (installed.get(channel) === handler && installed.delete(channel));
    },
  };
  const registry = installIpcHandlerRegistry(host, options);
  /** What is sent is open: pages aren't trusted. */
  const ask = async <Name extends RequestName>(request: Name, payload?: unknown, from = { id: 'main' } as Window) =>
    (await installed.get(IPC_CHANNELS[request])?.(from, payload)) as Gets<Name>;
  return { registry, ask };
}
