// Tells whoever adds up the cost of work what models cost: which kind of channel serves each, and what the platform's own
// channel asks for it.

import { messageOf } from '../base/errors/messageOf.ts';
import type { Log } from '../base/log/log.ts';
import type { PublicModelPrice } from '../bridge/requests/billing.ts';
import type { TokenPrice } from '../bridge/requests/usage.ts';
import type { AppConfig } from '../core/accounts/appConfig.ts';
import type { ServiceAuth } from '../core/accounts/service/serviceAuth.ts';
import { isCustomLlmId, PLATFORM_CHANNEL_PROVIDER } from '../core/models/catalog/providers.ts';
import { readModelSettings } from '../core/models/settings/modelSettings.ts';
import type { ModelPrices, ProviderKind } from '../core/telemetry/prices/modelPrices.ts';

export type TokenPriceTaker = Pick<ModelPrices, 'setModelProviderHints' | 'setPricingSource'>;

/**
 * Whatever is neither the platform's channel nor a custom one counts as official, so `deepseek`
 * does too, and so would a provider name not known here.
 */
function providerKindOf(provider: string): ProviderKind {
  if (provider === PLATFORM_CHANNEL_PROVIDER) return 'platform';
  return provider === 'custom' || isCustomLlmId(provider) ? 'custom' : 'official';
}

export function syncPricingHints(taker: TokenPriceTaker, appConfig: AppConfig): void {
  const { profiles, channels, models } = readModelSettings(appConfig);
  // Channels come after profiles, and in a Map the later entry wins: a model that both name ends
  // up as `custom`.
  const served = [
    ...[...profiles.values()].map(({ model, provider = '' }) => [model, providerKindOf(provider)] as const),
    ...[...channels.keys()].map((id) => [models.get(id), 'custom'] as const),
  ];
  // Names are put in lower case, as in the price table below, so that hints and prices meet under
  // the same key. Entries without a model are dropped.
  taker.setModelProviderHints(new Map(served.flatMap(([model, kind]) => (model ? [[model.toLowerCase(), kind]] : []))));
}

export interface PriceNeeds {
  readonly taker: Pick<TokenPriceTaker, 'setPricingSource'>;
  readonly serviceAuth: Pick<ServiceAuth, 'fetchPublicModels'>;
  readonly log: Pick<Log, 'info' | 'warn'>;
}

/** Never fails; without an answer the prices stay as they are. */
export async function refreshTokenPricing({ taker, serviceAuth, log }: PriceNeeds): Promise<void> {
  try {
    const models = await serviceAuth.fetchPublicModels(true);
    // Returns before the taker is touched, because an empty table would otherwise take the place
    // of the prices it has.
    if (models.length === 0) {
      log.warn('billing', 'Velmaro AI 价表为空，tokenTracker 仍走兜底价');
      return;
    }
    // Models without a full price vanish here, so the count in the log can be smaller than the
    // list received. Of two names that differ only in case, the later one counts.
    const prices = new Map(models.flatMap(priceOf));
    taker.setPricingSource(prices);
    log.info('billing', 'Velmaro AI 价表已注入 tokenTracker', { models: prices.size });
  } catch (error) {
    log.warn('billing', '拉取Velmaro AI 价表失败，下次重试', { error: messageOf(error) });
  }
}

/** What an account pays; a discount that makes no sense doesn't count. */
function priceOf(model: PublicModelPrice): (readonly [name: string, TokenPrice])[] {
  const { modelName, inputPriceCnyPer1M: input, outputPriceCnyPer1M: output, discount } = model;
  // Without both prices there is no entry at all, rather than one that counts a side as free.
  if (input === undefined || output === undefined) return [];
  // The discount is the share still to be paid: 0.5 halves a price of 10 to 5. Anything outside
  // the range above 0 and up to 1 leaves the full price.
  const factor = typeof discount === 'number' && discount > 0 && discount <= 1 ? discount : 1;
  // Without a price of its own, cached input costs as much as fresh input. The discount applies to
  // it either way.
  const { cachedInputPriceCnyPer1M: cachedInput = input } = model;
  return [
    [modelName.toLowerCase(), { input: input * factor, output: output * factor, cachedInput: cachedInput * factor }],
  ];
}
