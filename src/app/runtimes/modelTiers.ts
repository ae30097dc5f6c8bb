// Tiers: which model answers small questions, which one writes, and so on. First their store, which single questions ask;
// then what needs such questions itself.

import { messageOf } from '../../base/errors/messageOf.ts';
import { onPush } from '../../bridge/pushes.ts';
import type { LlmNeeds } from '../../core/models/calls/llmOnce.ts';
import { resolveModelSelection } from '../../core/models/catalog/modelIds.ts';
import type { YelvoApiBridge } from '../../core/models/runtimeBridge/bridge.ts';
import type { ResolveBrainForRole } from '../../core/models/settings/roleBrain.ts';
import { modelAvailableHere } from '../../core/models/tiers/available.ts';
import { noteModelsInUse, registerModelTierHandlers } from '../../core/models/tiers/commands.ts';
import { ModelTiers } from '../../core/models/tiers/tierState.ts';
import type { YelvoApiProc } from '../../core/runtime/service.ts';
import type { ModelPrices } from '../../core/telemetry/prices/modelPrices.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface ModelTierNeeds extends Pick<RuntimeNeeds, 'scope' | 'settings'> {
  readonly resolveBrainForRole: ResolveBrainForRole;
}

export function openModelTiers({ resolveBrainForRole, scope, settings }: ModelTierNeeds): ModelTiers {
  const { appConfig, modelRegistry } = settings;
  const models = { appConfig, modelRegistry, resolveBrainForRole };
  const tiers: ModelTiers = new ModelTiers({
    scope,
    isModelAvailable: (model) => modelAvailableHere(models, model, tiers.readModelTierState().evals),
  });
  return tiers;
}

export interface ModelCheckNeeds extends Pick<RuntimeNeeds, 'desktop' | 'handlers'> {
  readonly modelTiers: ModelTiers;
  readonly modelCalls: LlmNeeds;
  readonly prices: Pick<ModelPrices, 'resolvePricingDetailed'>;
  readonly yelvoApiBridge: Pick<YelvoApiBridge, 'getClientIfReady'>;
  readonly yelvoApiProc: YelvoApiProc | null;
}

export function openModelChecks(needs: ModelCheckNeeds): void {
  const { desktop, handlers, prices, yelvoApiProc } = needs;
  const checks = {
    ...needs,
    pricePer1k(named: string) {
      const { pricing } = prices.resolvePricingDetailed(resolveModelSelection(named).model);
      return pricing ? (pricing.input + pricing.output) / 2 / 1000 : undefined;
    },
  };
  registerModelTierHandlers(handlers, checks);

  let noted: Promise<unknown> = Promise.resolve();
  const look = () => {
    noted = noted
      .then(() => noteModelsInUse(checks))
      .catch((error) => desktop.log.warn('model-tiers', '未能查看在用的模型', { error: messageOf(error) }));
  };
  onPush('BRAIN_CONFIG_CHANGED', look);
  yelvoApiProc?.on('status', ({ status }) => {
    if (status === 'ready') look();
  });
}
