// The commands of the model settings page. Whatever changes the models waits for the change before it.

import { record } from '../../../base/loose.ts';
import { IPC_CHANNELS } from '../../../bridge/channels/index.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import { testProvider } from './connectionTest.ts';
import { alignRuntime, type DefaultModelNeeds, setDefaultModel } from './defaultModel.ts';
import type { OneAtATime } from './modelChange.ts';
import { type ProviderSaveNeeds, saveProviderConfig } from './providerSave.ts';
import { getConfigurationSummary, type ProviderStatusNeeds, providerStatuses } from './providerStatus.ts';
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
export function registerModelHandlers(registrar: Registrar, needs: ModelCommandNeeds): void {
  const { oneAtATime } = needs;
  registrar.handle(IPC_CHANNELS.MODELS_LIST, () => providerStatuses(needs));
  registrar.handle(IPC_CHANNELS.MODELS_GET_PROVIDER_CONFIG, () => {
    const providers = providerStatuses(needs);
    return { providers, summary: getConfigurationSummary(needs, providers) };
  });
  registrar.handle(IPC_CHANNELS.SECRET_REVEAL, (_, payload) => revealSecret(needs, payload));
  registrar.handle(IPC_CHANNELS.MODELS_TEST_PROVIDER, (_, payload) => testProvider(needs, record(payload)));
  registrar.handle(IPC_CHANNELS.MODELS_SAVE_PROVIDER_CONFIG, (_, payload) =>
    oneAtATime(() => saveProviderConfig(needs, payload)),
  );
  registrar.handle(IPC_CHANNELS.MODELS_SET_DEFAULT, (_, payload) =>
    oneAtATime(() => setDefaultModel(needs, record(payload))),
  );
  registrar.handle(IPC_CHANNELS.MODELS_ALIGN_RUNTIME, () => oneAtATime(() => alignRuntime(needs)));
}
