// Where something leads that people write before they have chosen anybody.

import type { LlmNeeds } from '../../core/models/calls/llmOnce.ts';
import { BUILTIN_ROLES } from '../../features/conversations/roles/catalogue.ts';
import { DecisionLog } from '../../features/conversations/routing/decisionLog.ts';
import type { ModelRouteNeeds } from '../../features/conversations/routing/modelRoute.ts';
import { registerIntentRouteHandlers } from '../../features/conversations/routing/register.ts';
import { IntentRouter } from '../../features/conversations/routing/router.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

/** After the start, and before most people have written their first sentence. */
const WARM_DELAY_MS = 5000;

export interface IntentRoutingNeeds
  extends Pick<RuntimeNeeds, 'handlers' | 'scope'>,
    Pick<ModelRouteNeeds, 'yelvoApiBridge'> {
  /**
   * `openIntentRouting` copies this and adds the bridge to the copy, so the caller's object stays
   * as it is.
   */
  readonly modelCalls: LlmNeeds;
}

/**
 * Returns nothing: the router lives on through its registered handlers and the timer.
 */
export function openIntentRouting({ handlers, modelCalls, scope, yelvoApiBridge }: IntentRoutingNeeds): void {
  const router = new IntentRouter({
    modelCalls: { ...modelCalls, yelvoApiBridge },
    decisions: new DecisionLog(scope),
    roles: BUILTIN_ROLES,
  });
  // `unref` keeps this timer from holding the process open if the application ends within the five
  // seconds.
  setTimeout(() => router.warm(), WARM_DELAY_MS).unref();
  // Registered at once, without waiting for the warming. A request in the first five seconds
  // reaches a router that the timer hasn't warmed yet.
  registerIntentRouteHandlers(handlers, router);
}
