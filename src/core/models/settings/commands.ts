// The commands of the model settings page. Whatever changes the models waits for the change before it.

import type { Registrar } from '../../../bridge/handlers.ts';
import { testProvider } from './connectionTest.ts';
import { alignRuntime, type DefaultModelNeeds, setDefaultModel } from './defaultModel.ts';
import type { OneAtATime } from './modelChange.ts';
import { type ProviderSaveNeeds, saveProviderConfig } from './providerSave.ts';
import { getConfigurationSummary, type ProviderStatusNeeds, providerStatuses } from './providerStatus.ts';
import { remoteModels } from './remoteModels.ts';
import { revealSecret, type SecretRevealNeeds } from './secretReveal.ts';

export interface ModelCommandNeeds
  extends ProviderSaveNeeds,
    DefaultModelNeeds,
    ProviderStatusNeeds,
    SecretRevealNeeds {
  readonly modelRegistry: ProviderStatusNeeds['modelRegistry'] & NonNullable<ProviderSaveNeeds['modelRegistry']>;
  readonly oneAtATime: OneAtATime;
}

/** Call it once. */
export function registerModelHandlers({ handle }: Registrar, needs: ModelCommandNeeds): void {
  const { oneAtATime } = needs;
  handle('MODELS_LIST', () => providerStatuses(needs));
  handle('MODELS_GET_PROVIDER_CONFIG', () => {
    const providers = providerStatuses(needs);
    return { providers, summary: getConfigurationSummary(needs, providers) };
  });
  handle('SECRET_REVEAL', (payload) => revealSecret(needs, payload));
  handle('MODELS_FETCH_REMOTE', (payload) => remoteModels(needs, payload));
  handle('MODELS_TEST_PROVIDER', (payload) => testProvider(needs, payload));
  handle('MODELS_SAVE_PROVIDER_CONFIG', (payload) => oneAtATime(() => saveProviderConfig(needs, payload)));
  handle('MODELS_SET_DEFAULT', (payload) => oneAtATime(() => setDefaultModel(needs, payload)));
  handle('MODELS_ALIGN_RUNTIME', () => oneAtATime(() => alignRuntime(needs)));
}
