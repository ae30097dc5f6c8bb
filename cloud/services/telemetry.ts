// What the application tells about tasks. Each event is taken once, and only from the user whom it names.

import { randomUUID } from 'node:crypto';
import { type Loose, list, record, text } from '../../src/base/loose.ts';
import { type Call, Refusal, type Service } from '../http.ts';
import type { Sessions } from '../sessions.ts';

/**
 * Takes events in batches and answers for each in the order sent: accepted, duplicate or rejected.
 * A bad event spoils only itself, whereas an empty or oversized batch is refused whole. The ids
 * taken are remembered in memory, for as long as this service lives.
 */
const MAX_BATCH = 50;

export function telemetryService(sessions: Sessions): Service {
  const taken = new Set<string>();

  function take(event: Loose, userId: string | null): Loose {
    const id = text(event.event_id);
    const refuse = (code: string) => ({ event_id: id, status: 'rejected', code });
    if (!id || !text(event.event_name) || Number.isNaN(Date.parse(text(event.occurred_at)))) {
      return refuse('invalid_event');
    }
    // A missing user id counts as null, which matches a batch sent without signing in.
    if ((event.user_id ?? null) !== userId) return refuse('identity_mismatch');
    if (taken.has(id)) return { event_id: id, status: 'duplicate' };
    // Only accepted events are remembered, so a rejected one may come again corrected under the
    // same id.
    taken.add(id);
    return { event_id: id, status: 'accepted' };
  }

  function takeBatch(call: Call) {
    const events = list(call.body.events).map(record);
    if (events.length === 0 || events.length > MAX_BATCH) {
      throw new Refusal(400, 'INVALID_BATCH', `A batch has 1 to ${MAX_BATCH} events`);
    }
    // No credential means an anonymous batch, but an invalid one throws instead of passing as
    // anonymous.
    const userId = call.credential ? sessions.caller(call).id : null;
    return { results: events.map((event) => take(event, userId)), server_time: new Date().toISOString() };
  }

  return {
    routes: [
      ['POST', '/api/telemetry/v1/client/batch', takeBatch],
      [
        'POST',
        '/api/telemetry/v1/client/session/restore',
        (call) => sessions.caller(call) && { auth_session_id: randomUUID() },
      ],
    ],
  };
}
