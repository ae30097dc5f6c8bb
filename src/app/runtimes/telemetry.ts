// What AI employees use: the account's tracker for whoever calls models, and the prices that it counts with.

import { setTimeout as wait } from 'node:timers/promises';
import { messageOf } from '../../base/errors/messageOf.ts';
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
/** As long as there are none. */
const ASK_AGAIN_MS = 30_000;
/**
 * The longest that `freshenPrices` holds up its caller, and then only while no prices are known.
 */
const WAIT_FOR_PRICES_MS = 1500;

export function openTelemetry({ account, desktop, handlers, scope, settings }: RuntimeNeeds) {
  const { log } = desktop;
  const { appConfig } = settings;
  const prices = new ModelPrices();
  // Makes the first call ask in any case: the time since then is infinite, which is past both
  // limits.
  let askedAt = Number.NEGATIVE_INFINITY;
  // Kept outside the function so that callers who come while a request is under way wait for that
  // same request instead of starting another.
  let answer: Promise<void> | undefined;
  /** Waits only for the first prices, and not for long: all amounts follow when they come. */
  async function freshenPrices(): Promise<void> {
    syncPricingHints(prices, appConfig);
    const hasPrices = prices.platformModels().length > 0;
    // With prices known and asked for 4 minutes ago, 240,000 is below 600,000 and nothing is
    // requested. Without prices, 40 seconds are enough, as 40,000 is past 30,000.
    if (performance.now() - askedAt >= (hasPrices ? PRICES_FRESH_MS : ASK_AGAIN_MS)) {
      // Set before the request goes out, so a second call in the meantime finds a fresh time and
      // doesn't ask again. A failed request counts as asked too.
      askedAt = performance.now();
      // `tracker` is looked up when the answer arrives, so after a change of account the new
      // tracker hears of the prices.
      answer = refreshTokenPricing({ taker: prices, serviceAuth: account.serviceAuth, log }).then(() =>
        tracker.pricesChanged(),
      );
    }
    // Whichever comes first ends the wait; the request itself goes on after the time is up. `ref:
    // false` keeps the timer from holding the process open at quit.
    if (!hasPrices) await Promise.race([answer, wait(WAIT_FOR_PRICES_MS, undefined, { ref: false })]);
  }

  // Takes the folder from the account in use at that moment, so each account needs a tracker of
  // its own.
  const open = () =>
    new TokenTracker({
      folder: scope.accountPath('token-usage'),
      prices,
      onBudgetExceeded: (alert) => broadcast('TOKEN_BUDGET_ALERT', alert),
      log,
    });
  let tracker = open();
  // The old tracker must write before the key changes; afterwards the variable holds another one
  // and its unsaved counts would be out of reach.
  scope.beforeAccountKeyChange(() => tracker.flush());
  scope.beforeCopy(() => tracker.flush());
  scope.onAccountKeyChange(() => {
    tracker = open();
  });
  onAppWillQuit('token-usage', () => tracker.flush());

  const modelInUse = () => readModelSettings(appConfig).profiles.get(DEFAULT_PROFILE)?.model;
  registerUsageCommands(handlers, {
    // A function, not the tracker itself, because the variable is replaced with each change of
    // account.
    tracker: () => tracker,
    prices,
    freshenPrices,
    modelInUse,
  });
  // Only an explicit `false` switches counting off; a missing entry leaves it on. The commands and
  // prices stay, but callers get neither `tokenTracker` nor `usage`.
  if (record(appConfig.modules)[USAGE_MODULE] === false) return { prices, freshenPrices, modelInUse };
  // A fixed object that callers may keep across accounts, since `record` passes each use to the
  // tracker of the moment. The use is recorded first; prices follow unawaited, and their failure
  // ends in a warning instead of reaching the model call.
  const tokenTracker: Pick<TokenTracker, 'record'> = {
    record(use) {
      tracker.record(use);
      freshenPrices().catch((error) => log.warn('token-tracker', '未能更新价格', { error: messageOf(error) }));
    },
  };
  return { prices, freshenPrices, modelInUse, tokenTracker, usage: () => tracker };
}
