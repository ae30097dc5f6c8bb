// The commands of the model settings page. Whatever changes the models waits for the change before it.

import type { OneAtATime } from '../../../base/workQueue.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import { testProvider } from './connectionTest.ts';
import { registerCustomLlmHandlers } from './customChannels.ts';
import { chooseDefaultModel, type DefaultChannelNeeds } from './defaultChannel.ts';
import { alignRuntime } from './defaultModel.ts';
import { setRoleBrain, updateBrainProfile } from './profiles.ts';
import { saveProviderConfig } from './providerSave.ts';
import { getConfigurationSummary, type ProviderStatusNeeds, providerStatuses } from './providerStatus.ts';
import { remoteModels } from './remoteModels.ts';
import { revealSecret, type SecretRevealNeeds } from './secretReveal.ts';

/**
 * Joins the needs of all commands, so one object can be passed on whole to each of them.
 */
export interface ModelCommandNeeds extends DefaultChannelNeeds, ProviderStatusNeeds, SecretRevealNeeds {
  /**
   * Two of the joined interfaces declare this field, so it has to satisfy both; here it must be
   * present.
   */
  readonly modelRegistry: ProviderStatusNeeds['modelRegistry'] & NonNullable<DefaultChannelNeeds['modelRegistry']>;
  /**
   * One queue for all changes: a second one would let two of them overlap.
   */
  readonly oneAtATime: OneAtATime;
}

/** Call it once. */
export function registerModelHandlers(registrar: Registrar, needs: ModelCommandNeeds): void {
  const { handle } = registrar;
  const { oneAtATime } = needs;
  handle('MODELS_LIST', () => providerStatuses(needs));
  handle('MODELS_GET_PROVIDER_CONFIG', () => {
    // Read once and used for both parts, so the summary can't contradict the list beside it.
    const providers = providerStatuses(needs);
    return { providers, summary: getConfigurationSummary(needs, providers) };
  });
  handle('SECRET_REVEAL', (payload) => revealSecret(needs, payload));
  handle('MODELS_FETCH_REMOTE', (payload) => remoteModels(needs, payload));
  // Like the reading commands above, it doesn't queue, so a slow provider holds up no change.
  handle('MODELS_TEST_PROVIDER', (payload) => testProvider(needs, payload));
  // The work is passed as a function, so it starts, and reads the settings, only when its turn
  // comes.
  handle('MODELS_SAVE_PROVIDER_CONFIG', (payload) => oneAtATime(() => saveProviderConfig(needs, payload)));
  handle('MODELS_SET_DEFAULT', (payload) => oneAtATime(() => chooseDefaultModel(needs, payload)));
  handle('BRAIN_PROFILE_UPDATE', (payload) => oneAtATime(() => updateBrainProfile(needs, payload)));
  handle('ROLE_SET_BRAIN_OVERRIDE', (payload) => oneAtATime(() => setRoleBrain(needs, payload)));
  handle('MODELS_ALIGN_RUNTIME', () => oneAtATime(() => alignRuntime(needs)));
  // Gets the same needs, and with them the same queue.
  registerCustomLlmHandlers(registrar, needs);
}
