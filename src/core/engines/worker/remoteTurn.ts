// A turn that goes on at the runtime service when its connection breaks: its stream is taken up where it broke off, and
// whoever gives the turn up stops it there.

import { PROTOCOL_VERSION, SERVICE_PATHS } from '../../../../agent/contract.ts';
import type { Log } from '../../../base/log/log.ts';
import { present } from '../../../base/loose.ts';
import { streamSse } from '../../runtime/eventStream.ts';
import { cancelSessionTurn } from './controls.ts';

const REMOTE_CANCEL_WAIT_MS = 3000;

export interface RemoteTurn {
  /** Known from the turn's first frame on. */
  turnId?: string;
  /** Names the turn before that. */
  runId?: string;
  /** Its stream came to its end: there is nothing left to stop. */
  ended?: boolean;
  cancelling?: Promise<void>;
}

export interface StreamCursor {
  /** The highest number of a frame that was read; -1 before the first. */
  seq: number;
}

/** Both are asked at each request: a restart of the service changes them. */
export interface ServiceAccess {
  readonly getBaseUrl: () => string;
  readonly getBearerToken: () => string;
}

export interface ResumingSession {
  readonly sessionId: string;
  /** The service's name for the conversation. */
  readonly agentSessionId: string;
  readonly service: ServiceAccess;
  readonly protocolVersion?: string | undefined;
  /** Whenever anything arrives. */
  readonly onActivity: () => void;
}

/** The frames after the cursor, then the live ones. Some that were read already may come again. */
export const openRemoteTurnResume = (
  { sessionId, agentSessionId, service, protocolVersion = PROTOCOL_VERSION, onActivity }: ResumingSession,
  { turnId }: RemoteTurn,
  signal: AbortSignal,
  { seq }: StreamCursor,
): ReturnType<typeof streamSse> =>
  streamSse(`${SERVICE_PATHS.conversation}/${encodeURIComponent(agentSessionId)}/resume`, {
    baseUrl: service.getBaseUrl(),
    getBearerToken: service.getBearerToken,
    body: present({ turnId: turnId || undefined, afterSeq: Math.max(0, seq) }),
    protocolVersion,
    extraHeaders: { 'X-Quorvane-Session': sessionId },
    signal,
    onActivity,
  });

/** Never fails. Asks once for each turn, and doesn't wait long for the answer. */
export async function cancelRemoteTurn(
  service: ServiceAccess & { readonly log: Log },
  sessionId: string,
  turn: RemoteTurn,
): Promise<void> {
  if (turn.ended) return;
  turn.cancelling ??= new Promise((resolve) => {
    setTimeout(resolve, REMOTE_CANCEL_WAIT_MS).unref();
    requestCancel(service, sessionId, turn).then(resolve);
  });
  await turn.cancelling;
}

async function requestCancel(
  { log, ...service }: ServiceAccess & { readonly log: Log },
  sessionId: string,
  { turnId, runId }: RemoteTurn,
): Promise<void> {
  // Also a service that is about to stop may still run the turn.
  const yelvoApiProc = { ...service, getStatus: () => 'ready' };
  const result = await cancelSessionTurn({ yelvoApiProc }, sessionId, turnId || undefined, runId || undefined);
  if (result.ok) return;
  const { reason, message } = result;
  log.warn('worker-session', '[worker-session] 停止运行时这一轮失败', { sessionId, reason, message });
}
