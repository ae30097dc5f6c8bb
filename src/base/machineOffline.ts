// Whether the whole computer has no connection, not only one service.

import { networkInterfaces } from 'node:os';

export const isMachineOffline = (): boolean =>
  Object.values(networkInterfaces()).every((addresses) => addresses?.every(({ internal }) => internal) ?? true);
