// What single questions to a model need, whichever way they go: to the runtime service, to the provider or to an agent.

import { applyModelOverride } from '../../core/engines/modelOverride.ts';
import type { LlmNeeds } from '../../core/models/calls/llmOnce.ts';
import type { ModelTiers } from '../../core/models/tiers/tierState.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export type ModelCallNeeds = Pick<RuntimeNeeds, 'desktop' | 'settings'> &
  Pick<
    LlmNeeds,
    'yelvoApiBridge' | 'resolveBrainForRole' | 'resolveSessionProvider' | 'resolveRoleById' | 'tokenTracker'
  > & { readonly modelTiers: ModelTiers };

/**
 * Gathers what `llmOnce` and its like need into one object. Most of it is passed on as it came;
 * the model tiers and the override are wrapped, so that callers needn't know where they come from.
 */
export function openModelCalls(needs: ModelCallNeeds): LlmNeeds {
  const {
    desktop,
    settings,
    yelvoApiBridge,
    resolveBrainForRole,
    resolveSessionProvider,
    resolveRoleById,
    tokenTracker,
    modelTiers,
  } = needs;
  // Kept together because the override below needs the same two: both a plain call and one with
  // another model then go by the same configuration and registry.
  const credentials = { appConfig: settings.appConfig, modelRegistry: settings.modelRegistry };
  return {
    ...credentials,
    log: desktop.log,
    yelvoApiBridge,
    resolveBrainForRole,
    resolveSessionProvider,
    resolveRoleById,
    ...(tokenTracker && { tokenTracker }),
    // Wrapped so that the method keeps its `this` when called through the new object.
    tierModel: (tier) => modelTiers.tierModel(tier),
    applyModelOverride: (brain, model) => applyModelOverride(credentials, brain, model),
  };
}
