// Whether the whole computer has no connection, not only one service. In the offline edition it may reach the company alone.

import { networkInterfaces } from 'node:os';

/** The code of a request that the offline edition refuses. */
export const OFFLINE_EGRESS_BLOCKED = 'OFFLINE_EGRESS_BLOCKED';

export const isMachineOffline = (): boolean =>
  Object.values(networkInterfaces()).every((addresses) => addresses?.every(({ internal }) => internal) ?? true);
