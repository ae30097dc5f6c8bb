// Binds what pages ask before a chat begins to the router.

import { text } from '../../../base/loose.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import type { IntentRouter } from './router.ts';

export function registerIntentRouteHandlers({ handle }: Registrar, router: IntentRouter): void {
  handle('INTENT_ROUTE', ({ userInput }) => router.route(text(userInput)));
  // The whole payload goes along as well, because routeSmart reads its options from it: what the
  // window accepts, where it can go, and the rollbacks.
  handle('INTENT_ROUTE_SMART', (payload) => router.routeSmart(text(payload.userInput), payload));
  handle('INTENT_ROUTE_OVERRIDE', ({ decisionId, changedTo }) => ({
    ok: router.override(text(decisionId), text(changedTo)),
  }));
}
