// What one of the ways to decide has found, and why.

import type { DestinationClass, IntentRoute, SmartRoute } from '../../../bridge/requests/intentRoutes.ts';

export interface TierOutcome {
  readonly route: IntentRoute;
  readonly tier: SmartRoute['decidedBy'];
  /** Short, for the log of decisions. */
  readonly evidence: string;
  /** From 0 to 1, where it can be told. */
  readonly confidence?: number;
  /** It would have led there if the window could go there now. */
  readonly gatedFrom?: DestinationClass;
}
