// What AI employees use: the account's tracker for whoever calls models, and the prices that it counts with.

import { record } from '../../base/loose.ts';
import { onAppWillQuit } from '../../base/quitCleanups.ts';
import { broadcast } from '../../bridge/pushes.ts';
import { DEFAULT_PROFILE, readModelSettings } from '../../core/models/settings/modelSettings.ts';
import { ModelPrices } from '../../core/telemetry/prices/modelPrices.ts';
import { registerUsageCommands, USAGE_MODULE } from '../../core/telemetry/usage/commands.ts';
import { TokenTracker } from '../../core/telemetry/usage/tracker.ts';
import { refreshTokenPricing, syncPricingHints } from '../tokenPrices.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

const PRICES_FRESH_MS = 10 * 60_000;

export function openTelemetry({ account, desktop, handlers, scope, settings }: RuntimeNeeds) {
  const { log } = desktop;
  const { appConfig } = settings;
  const prices = new ModelPrices();
  let askedAt = Number.NEGATIVE_INFINITY;
  /** The answer comes later: what is counted until then changes with it. */
  function freshenPrices(): void {
    syncPricingHints(prices, appConfig);
    if (performance.now() - askedAt < PRICES_FRESH_MS) return;
    askedAt = performance.now();
    void refreshTokenPricing({ taker: prices, serviceAuth: account.serviceAuth, log });
  }

  const open = () =>
    new TokenTracker({
      folder: scope.accountPath('token-usage'),
      prices,
      onBudgetExceeded: (alert) => broadcast('TOKEN_BUDGET_ALERT', alert),
      log,
    });
  let tracker = open();
  scope.beforeAccountKeyChange(() => tracker.flush());
  scope.onAccountKeyChange(() => {
    tracker = open();
  });
  onAppWillQuit('token-usage', () => tracker.flush());

  registerUsageCommands(handlers, {
    tracker: () => tracker,
    prices,
    freshenPrices,
    modelInUse: () => readModelSettings(appConfig).profiles.get(DEFAULT_PROFILE)?.model,
  });
  if (record(appConfig.modules)[USAGE_MODULE] === false) return {};
  const tokenTracker: Pick<TokenTracker, 'record'> = {
    record(use) {
      freshenPrices();
      tracker.record(use);
    },
  };
  return { tokenTracker };
}
