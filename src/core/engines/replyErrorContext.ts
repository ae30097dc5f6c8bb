// What has to be known of the model settings to say why a model gave no reply.

import { readQuorvaneModelConfig } from '../models/agentHome/modelBlock.ts';
import type { ReplyErrorContext } from '../models/calls/replyErrors.ts';
import { PLATFORM_CHANNEL_PROVIDER } from '../models/catalog/providers.ts';
import { isRuntimeModelConfigured } from '../models/settings/credentials.ts';
import {
  getConfigurationSummary,
  type ProviderStatusNeeds,
  providerStatuses,
} from '../models/settings/providerStatus.ts';

type ModelReplyErrorContext = Pick<
  ReplyErrorContext,
  'channelIsToken' | 'credentialReentryProvider' | 'hasProviderConfigured'
>;

/**
 * Reads the settings afresh at each call. The active provider and the issue come from one summary,
 * so they belong to the same state; whether a model is configured is judged separately, from the
 * agent home's own config.
 */
export function modelReplyErrorContext(needs: ProviderStatusNeeds): ModelReplyErrorContext {
  const { activeProvider, issue } = getConfigurationSummary(needs, providerStatuses(needs));
  // Spreading `false` adds nothing, so `credentialReentryProvider` is absent, not undefined,
  // unless the issue asks for re-entry.
  return {
    channelIsToken: activeProvider === PLATFORM_CHANNEL_PROVIDER,
    hasProviderConfigured: isRuntimeModelConfigured(readQuorvaneModelConfig(needs.agentHome())),
    ...(issue === 'legacy_macos_reentry_required' && { credentialReentryProvider: activeProvider }),
  };
}
