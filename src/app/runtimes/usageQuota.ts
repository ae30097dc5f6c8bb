// Answers how much of every balance, limit and budget is used.

import { ensureReadyOrThrow } from '../../core/runtime/ready.ts';
import type { YelvoApiProc } from '../../core/runtime/service.ts';
import { collectUsageQuota } from '../../core/telemetry/quota/collect.ts';
import type { TokenTracker } from '../../core/telemetry/usage/tracker.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface UsageQuotaNeeds extends Pick<RuntimeNeeds, 'account' | 'desktop' | 'handlers'> {
  readonly yelvoApiProc: YelvoApiProc | null;
  /** Of the account in use; absent when nothing is counted. */
  readonly usage?: (() => Pick<TokenTracker, 'getStats' | 'getBudget'>) | undefined;
}

export function answerUsageQuota({ account, desktop, handlers, usage, yelvoApiProc }: UsageQuotaNeeds): void {
  handlers.handle('USAGE_QUOTA_GET', () =>
    collectUsageQuota({
      fetchServerDashboard: () => account.serviceAuth.fetchUsageDashboard(),
      client: () => ensureReadyOrThrow(yelvoApiProc, 'USAGE_QUOTA_GET', desktop.log),
      ...(usage && { localStats: () => usage().getStats(), localBudget: () => usage().getBudget() }),
    }),
  );
}
