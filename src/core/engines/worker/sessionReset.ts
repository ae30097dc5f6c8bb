// Makes the agent forget a whole session.

import { SERVICE_PATHS } from '../../../../agent/contract.ts';
import type { Log } from '../../../base/log/log.ts';
import { ensureReadyOrThrow } from '../../runtime/ready.ts';
import type { YelvoApiProc } from '../../runtime/service.ts';

/** Fails while the runtime service isn't ready. */
export const agentSessionReset =
  (yelvoApiProc: YelvoApiProc | null | undefined, log: Log) =>
  async (sessionId: string): Promise<unknown> =>
    ensureReadyOrThrow(yelvoApiProc, 'CONVERSATION_DELETE', log).delete(
      `${SERVICE_PATHS.conversation}/${encodeURIComponent(sessionId)}`,
    );
