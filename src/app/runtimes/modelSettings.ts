// How models and their keys change, whoever changes them: people on the settings page, a sign-in, used up free credits.

import { onBonusExhausted } from '../../base/billing/spendGuard.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { workQueue } from '../../base/workQueue.ts';
import type { AccountModels } from '../../core/accounts/accountContext.ts';
import { ModelChanges } from '../../core/engines/modelChange.ts';
import type { EngineRegistry } from '../../core/engines/registry.ts';
import { modelReplyErrorContext } from '../../core/engines/replyErrorContext.ts';
import { agentHomeFiles, readAgentEnv } from '../../core/models/agentHome/envFile.ts';
import { isAgentModelOutdated } from '../../core/models/agentHome/recovery.ts';
import { adviseBy } from '../../core/models/calls/replyErrors.ts';
import { hostOfKey } from '../../core/models/catalog/addresses.ts';
import { isCustomLlmId } from '../../core/models/catalog/providers.ts';
import { registerModelGatewayAuthHandlers } from '../../core/models/gatewaySignIn/commands.ts';
import { applyGatewayCredential } from '../../core/models/gatewaySignIn/credential.ts';
import { WithdrawnModel } from '../../core/models/mainModel/withdrawn.ts';
import type { YelvoApiBridge } from '../../core/models/runtimeBridge/bridge.ts';
import { connectBrandChannelAndApply, registerBrandChannelHandlers } from '../../core/models/settings/brandChannel.ts';
import {
  claudeHomeOfUser,
  withdrawClaudeCodeKeys,
  writeClaudeCodeSettings,
} from '../../core/models/settings/claudeCode.ts';
import { registerModelHandlers } from '../../core/models/settings/commands.ts';
import { resolveProviderCredential } from '../../core/models/settings/credentials.ts';
import { alignRuntime } from '../../core/models/settings/defaultModel.ts';
import { syncApiKey } from '../../core/models/settings/keySync.ts';
import { localIdentity } from '../../core/models/settings/localIdentity.ts';
import { readModelSettings } from '../../core/models/settings/modelSettings.ts';
import type { YelvoApiProc } from '../../core/runtime/service.ts';
import { writeInboundConfigYaml } from './modelAnchor.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface ModelSettingsNeeds extends RuntimeNeeds {
  readonly agentHome: () => string;
  readonly yelvoApiBridge: YelvoApiBridge;
  readonly yelvoApiProc: YelvoApiProc | null;
  readonly engineRegistry: EngineRegistry;
}

export function openModelSettings(needs: ModelSettingsNeeds) {
  const { account, agentHome, desktop, engineRegistry, handlers, offline, scope, settings, yelvoApiBridge } = needs;
  const { host, log } = desktop;
  const { appConfig, gatewaySignIn, modelRegistry, userSettings } = settings;
  const oneAtATime = workQueue();
  const { applyModelRuntimeChange, broadcastBrainConfigChanged } = new ModelChanges({
    ...needs,
    appConfig,
    writeInboundConfigYaml: () =>
      writeInboundConfigYaml({ ...userSettings, appConfig, agentHome, engineRegistry, log }),
    log,
  });
  settings.company.onChange(() => {
    applyModelRuntimeChange('company-policy').catch((error) =>
      log.warn('models', '企业策略变化后切换模型失败', { error: messageOf(error) }),
    );
  });
  const requireLocalIdentity = localIdentity();
  const models = {
    ...userSettings,
    appConfig,
    modelRegistry,
    engineRegistry,
    agentHome,
    applyModelRuntimeChange,
    runtimeBridge: yelvoApiBridge,
    gatewaySignIn,
    isOfflineEdition: () => offline !== undefined,
    log,
  };
  registerModelHandlers(handlers, {
    ...models,
    requireLocalIdentity,
    oneAtATime,
  });

  const isSignedIn = () => account.serviceAuth.getAuthState().loggedIn;
  const { brandChannel } = account;
  const channelNeeds = { ...models, brandChannel, isSignedIn, oneAtATime };
  registerBrandChannelHandlers(handlers, channelNeeds);

  adviseBy(() => ({
    ...modelReplyErrorContext(models),
    loggedIn: isSignedIn(),
    brandChannelFailure: brandChannel?.classifyBrandChannelError,
  }));

  oneAtATime(async () => {
    // The last run may have ended before a choice had reached the agent.
    if (isAgentModelOutdated(appConfig, agentHome())) await alignRuntime(models);
  }).catch((error) => log.warn('models', '启动时未能让智能体换到所选模型', { error: messageOf(error) }));

  const { fetchUsableModelIds } = account.serviceAuth;
  const withdrawnModel = new WithdrawnModel({ ...models, scope, fetchUsableModelIds, oneAtATime });
  withdrawnModel.register(handlers);
  withdrawnModel
    .replaceIfWithdrawn()
    .catch((error) => log.warn('models', '已下线的模型未能自动替换', { error: messageOf(error) }));

  gatewaySignIn.attachRuntime((provider, token, isWanted) =>
    oneAtATime(async () => {
      if (isWanted()) await applyGatewayCredential(models, provider, token);
    }),
  );
  registerModelGatewayAuthHandlers(handlers, gatewaySignIn);
  gatewaySignIn.restoreSoon();
  host.on('resume', () => {
    if (!userSettings.accountConfigClearedByLogout()) gatewaySignIn.restoreSoon();
  });
  // The platform's free model gives way to a paid one, and comes back with new credits.
  onBonusExhausted(() => {
    applyModelRuntimeChange('bonus-quota').catch((error) =>
      log.warn('billing', '赠送额度变化后切换模型失败', { error: messageOf(error) }),
    );
  });
  // Another program keeps no key of an account that is no longer in use here, and gets them back with the account.
  const inClaudeCode = (change: (claudeHome: string) => void) => {
    try {
      change(claudeHomeOfUser());
    } catch (error) {
      log.warn('models', '未能更新 Claude Code 设置中的密钥', { error: messageOf(error) });
    }
  };
  const withdrawKeys = () => inClaudeCode((home) => withdrawClaudeCodeKeys(home, readAgentEnv(agentHome()), log));
  const returnKeys = () => {
    for (const [provider, apiKey] of readModelSettings(appConfig).keys) {
      // What is the default among the user's own channels stands there as "custom".
      if (gatewaySignIn.enteredKeys.isToken(apiKey) || isCustomLlmId(provider)) continue;
      const { baseUrl } = resolveProviderCredential(models, provider);
      inClaudeCode((home) => writeClaudeCodeSettings(home, { provider, apiKey, baseUrl }, log));
    }
  };
  settings.accountResets.onAccountReset(withdrawKeys);
  scope.beforeAccountKeyChange(withdrawKeys);
  const accountModels: AccountModels = {
    registry: modelRegistry,
    isPublicAddress: (provider, address) =>
      hostOfKey({ provider, baseUrl: address }) === hostOfKey({ provider, baseUrl: '' }),
    syncApiKey: (key) =>
      syncApiKey(key, {
        registry: engineRegistry,
        quorvaneHome: agentHome(),
        agentFiles: agentHomeFiles,
        logger: log,
      }),
    applyModelRuntimeChange: (reason) => {
      returnKeys();
      return applyModelRuntimeChange(reason, { force: true, throwOnImFailure: false });
    },
    ...(brandChannel && {
      connectBrandChannelAndApply: () => connectBrandChannelAndApply({ ...channelNeeds, brandChannel }),
    }),
  };
  return {
    applyModelRuntimeChange,
    broadcastBrainConfigChanged,
    changeModelsOneAtATime: oneAtATime,
    accountModels,
    readyForTurn: async (provider: string) => {
      await brandChannel?.readyForTurn();
      await gatewaySignIn.readyForTurn(provider);
    },
    mainModel: { ...models, oneAtATime },
    requireLocalIdentity,
  };
}
