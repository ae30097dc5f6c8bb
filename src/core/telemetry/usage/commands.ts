// What pages may ask about use, costs and the budget.

import { list, number, record, text } from '../../../base/loose.ts';
import type { HandlerRegistry } from '../../../bridge/handlers.ts';
import { oneOf } from '../../../bridge/payloadChecks.ts';
import { ESTIMATE_SHAPES } from '../estimates/estimate.ts';
import type { ModelPrices } from '../prices/modelPrices.ts';
import { computeCostMultipliers } from '../prices/multipliers.ts';
import { readBudget } from './budget.ts';
import type { TokenTracker } from './tracker.ts';

export const USAGE_MODULE = 'token-tracker';
const MAX_DAYS = 366;
const RECENT = 50;

export interface UsageCommandNeeds {
  /** Of the account in use. */
  readonly tracker: () => TokenTracker;
  readonly prices: ModelPrices;
  /** Prices may have changed since somebody looked last. */
  readonly freshenPrices: () => Promise<void>;
  readonly modelInUse: () => string | undefined;
}

/**
 * `tracker` is called anew within each request, so a change of account takes effect without
 * registering again. Handlers that deal in prices wait for `freshenPrices` first, and if that
 * fails, so does the request.
 */
export function registerUsageCommands(
  { handle, handleGated }: Pick<HandlerRegistry, 'handle' | 'handleGated'>,
  { tracker, prices, freshenPrices, modelInUse }: UsageCommandNeeds,
): void {
  handleGated('TOKEN_STATS', USAGE_MODULE, async () => {
    await freshenPrices();
    return tracker().getStats();
  });
  handleGated('TOKEN_DAILY_SERIES', USAGE_MODULE, async ({ days }) => {
    await freshenPrices();
    // Fractions are cut off and long spans limited: 7.9 becomes 7, and 1000 becomes 366.
    return tracker().getDailySeries(Math.min(Math.floor(number(days, 30)), MAX_DAYS));
  });
  handleGated('TOKEN_RECENT', USAGE_MODULE, (asked) =>
    tracker().getRecent(Math.floor(number(record(asked).limit, RECENT))),
  );
  handleGated('TOKEN_GET_BUDGET', USAGE_MODULE, () => tracker().getBudget());
  // `readBudget` turns whatever the page sent into a full budget: negative limits become 0, which
  // `BudgetWatch` takes as no limit, and anything but `true` leaves it disabled.
  handleGated('TOKEN_SET_BUDGET', USAGE_MODULE, (budget) => tracker().setBudget(readBudget(record(budget))));
  handleGated('TOKEN_PRICING_DETAIL', USAGE_MODULE, async ({ models }) => {
    await freshenPrices();
    // One answer for each entry, in the order asked, so the page can match them by position.
    return list(models).map((model) => prices.resolvePricingDetailed(text(model)));
  });
  handleGated('TOKEN_ESTIMATE', USAGE_MODULE, async ({ shape, model, ...size }) => {
    await freshenPrices();
    // Rounds up and holds a lower bound: 2.3 steps count as 3, and 0 steps as 1, while rounds and
    // characters may be 0.
    const count = (value: unknown, least: number) => Math.max(least, Math.ceil(number(value, least)));
    return tracker().estimates.make({
      shape: oneOf(ESTIMATE_SHAPES, shape),
      model: text(model) || (modelInUse() ?? ''),
      steps: count(size.steps, 1),
      clusterNodes: count(size.clusterNodes, 1),
      inputChars: count(size.inputChars, 0),
      adversarialRounds: count(size.adversarialRounds, 0),
    });
  });
  handleGated('TOKEN_ESTIMATE_SETTLE', USAGE_MODULE, ({ estimateId, actualCNY, actualModel }) =>
    tracker().estimates.settle(text(estimateId), number(actualCNY), text(actualModel)),
  );
  handleGated('TOKEN_ESTIMATE_ACCURACY', USAGE_MODULE, () => tracker().estimates.accuracy());
  // Registered with `handle`, so it isn't tied to `USAGE_MODULE` as the others are.
  handle('MODELS_COST_MULTIPLIERS', async ({ models, baselineModel }) => {
    await freshenPrices();
    // An empty list from the callback adds nothing, so blank names drop out and the rest keep
    // their order.
    const names = list(models).flatMap((name) => text(name) || []);
    // Without a baseline from the page, the model in use is the measure; that may be undefined
    // too.
    return computeCostMultipliers(prices, names, { baselineModel: text(baselineModel) || modelInUse() });
  });
}
