// What pages may ask about tasks: the list, whether a result is accepted, and what still waits for the service.

import { CodedError } from '../../../base/codedError.ts';
import { record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { HandlerRegistry } from '../../../bridge/handlers.ts';
import { validatePayload } from '../../../bridge/payloadChecks.ts';
import type { TelemetryDiagnostics } from '../../../bridge/requests/telemetry.ts';
import type { TelemetryClient } from './client.ts';

const MAX_ID = 128;
/**
 * The answer when there is no client to ask: nothing is waiting, and the one counter tells why.
 */
const withoutClient: TelemetryDiagnostics = {
  ...{ pending: 0, pendingForCurrentUser: 0, rejected: 0, unresolved: 0 },
  retryAt: null,
  counters: { initialization_failed: 1 },
};

/** `client` is absent when its database couldn't be opened. */
export function registerTelemetryHandlers(
  { handle }: Pick<HandlerRegistry, 'handle'>,
  client: Pick<TelemetryClient, 'acceptance' | 'diagnostics' | 'list'> | undefined,
): void {
  // Without a client the list is simply empty, as nothing is lost by showing no tasks.
  handle('TELEMETRY_TASKS', (filter) => {
    const { scope, runId } = record(filter);
    return client?.list(idIn(scope), idIn(runId)) ?? [];
  });
  handle('TELEMETRY_ACCEPTANCE', (payload) => {
    validatePayload(payload, 'TELEMETRY_ACCEPTANCE', { rootTaskId: 'string', decision: 'string' });
    // Unlike the list, this must fail aloud: an ordinary answer would let the user believe that
    // the decision was recorded.
    if (!client) throw new CodedError('TELEMETRY_UNAVAILABLE', t('采集存储暂不可用，请稍后再确认'));
    return client.acceptance(payload.rootTaskId, payload.decision);
  });
  handle('TELEMETRY_DIAGNOSTICS', () => client?.diagnostics() ?? withoutClient);
}

/**
 * Undefined passes and means no filter. A text of 128 characters passes too, while one of 129, a
 * number or null is refused before it reaches the client.
 */
function idIn(value: unknown): string | undefined {
  if (value === undefined || (typeof value === 'string' && value.length <= MAX_ID)) return value;
  throw new CodedError('INVALID_PAYLOAD', t('任务标识不合法'));
}
