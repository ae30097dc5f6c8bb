// What has to be known of the model settings to say why a model gave no reply.

import { readQuorvaneModelConfig } from '../models/agentHome/modelBlock.ts';
import { isRuntimeModelConfigured } from '../models/settings/credentials.ts';
import {
  getConfigurationSummary,
  type ProviderStatusNeeds,
  providerStatuses,
} from '../models/settings/providerStatus.ts';

export interface ModelReplyErrorContext {
  /** The provider in use, when its key has to be entered again. */
  readonly credentialReentryProvider?: string;
  /** The agent has a model that it can talk with. */
  readonly hasProviderConfigured: boolean;
}

export function modelReplyErrorContext(needs: ProviderStatusNeeds): ModelReplyErrorContext {
  const { activeProvider, issue } = getConfigurationSummary(needs, providerStatuses(needs));
  return {
    hasProviderConfigured: isRuntimeModelConfigured(readQuorvaneModelConfig(needs.agentHome())),
    ...(issue === 'legacy_macos_reentry_required' && { credentialReentryProvider: activeProvider }),
  };
}
