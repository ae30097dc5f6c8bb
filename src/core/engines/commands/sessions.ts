// What pages ask of the registry of agent sessions.

import { list, number, present, text } from '../../../base/loose.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import { broadcast } from '../../../bridge/pushes.ts';
import type { SessionRegistry } from '../sessionRegistry.ts';

/**
 * Call this once per registry: each call adds another listener for state changes, and pages would
 * then hear each change twice.
 */
export function registerSessionRegistryHandlers({ handle }: Registrar, sessions: SessionRegistry): void {
  // Empty fields become undefined, so they don't filter, and a limit of 0 means none. The state
  // may be one name or several: "idle" is passed on as it is, ["idle", "closed"] as a list.
  handle('SESSION_REGISTRY_LIST', ({ roleId, engineId, state, conversationId, limit }) =>
    sessions.list(
      present({
        roleId: text(roleId) || undefined,
        engineId: text(engineId) || undefined,
        state: text(state) || (Array.isArray(state) ? list(state).map((one) => text(one)) : undefined),
        conversationId: text(conversationId) || undefined,
        limit: number(limit) || undefined,
      }),
    ),
  );
  // An unknown id is answered with null, not undefined.
  handle('SESSION_REGISTRY_SNAPSHOT', (id) => sessions.snapshot(text(id)) ?? null);
  handle('SESSION_REGISTRY_PAUSE', (id) => ({ ok: sessions.pause(text(id)) }));
  handle('SESSION_REGISTRY_RESUME', (id) => ({ ok: sessions.resume(text(id)) }));
  handle('SESSION_REGISTRY_DESTROY', (id) => ({ ok: sessions.destroy(text(id)) }));
  handle('SESSION_REGISTRY_FORK', ({ sessionId, newRoleId }) => {
    const meta = sessions.fork(text(sessionId), { newRoleId: text(newRoleId) });
    // A fork that gives no session is answered with ok: false and not with an error.
    return meta ? { ok: true, meta } : { ok: false };
  });
  sessions.onStateChange((change) => broadcast('SESSION_REGISTRY_STATE_CHANGED', change));
}
