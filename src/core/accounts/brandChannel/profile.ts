// The brand's channel as everybody's model: in the application's configuration, and in place of whatever brain a role has.

import { VELMARO_PROVIDER } from '../../../base/billing/spendGuard.ts';
import { text } from '../../../base/loose.ts';
import type { AppConfig, BrainProfile } from '../appConfig.ts';
import type { ChannelState } from './state.ts';

/** What the channel decides of a brain. */
interface ChannelBrain {
  readonly provider: string;
  readonly model: string;
  readonly baseUrl?: string;
  readonly apiKey?: string;
  readonly apiKeyRef: string;
  readonly extraHeaders?: unknown;
  readonly reasoningDeclaration?: unknown;
  readonly fallbackChain: readonly unknown[];
}

export function profileOperations(state: ChannelState) {
  /** The key is the account's own, as with the vendor's models. */
  const brandChannelProfile = () => ({
    provider: VELMARO_PROVIDER,
    model: state.model,
    baseUrl: state.address,
    apiKey: state.apiKey,
  });

  /** The model with which the channel was used last. */
  function savedBrandChannelModel({ brain }: AppConfig): string | undefined {
    const { provider, baseUrl, model } = brain?.profiles?.default ?? {};
    // The service itself may have moved since.
    const { apiPrefix } = state.brand.channel;
    const isOfChannel = provider === VELMARO_PROVIDER && apiPrefix && text(baseUrl).endsWith(`${apiPrefix}/v1`);
    return isOfChannel ? text(model) || undefined : undefined;
  }

  return {
    savedBrandChannelModel,

    /** In place; the caller saves it. Of the model before, only how it was to answer stays. */
    applyBrandChannelToConfig(appConfig: AppConfig): true {
      const profile = brandChannelProfile();
      const model = profile.model || savedBrandChannelModel(appConfig);
      const { temperature, maxTokens }: BrainProfile = appConfig.brain?.profiles?.default ?? {};
      appConfig.brain = {
        ...appConfig.brain,
        profiles: {
          ...appConfig.brain?.profiles,
          default: {
            ...(temperature !== undefined && { temperature }),
            ...(maxTokens !== undefined && { maxTokens }),
            ...profile,
            model,
          },
        },
        roleOverrides: {},
      };
      const { [profile.provider]: _, ...others } = appConfig.workerApiKeys ?? {};
      appConfig.workerApiKeys = profile.apiKey ? { ...others, [profile.provider]: profile.apiKey } : others;
      return true;
    },

    /** Without a connection the brain has no key, so nothing can be asked elsewhere. */
    lockBrainToBrandChannel<Brain extends ChannelBrain>(brain: Brain): Brain {
      const { provider, model, baseUrl, apiKey } = brandChannelProfile();
      const isBound = brain.baseUrl === baseUrl && brain.model === model;
      return {
        ...brain,
        provider,
        model,
        baseUrl,
        apiKey,
        apiKeyRef: provider,
        fallbackChain: [],
        extraHeaders: undefined,
        reasoningDeclaration: isBound ? brain.reasoningDeclaration : undefined,
      };
    },
  };
}
