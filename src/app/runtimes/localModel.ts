// The model that runs on this computer: what it needs of the agent and of Python, and how chats come to it.

import { text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import { LOCAL_MODEL_CHANNEL } from '../../bridge/requests/localModel.ts';
import { mainSiteUrl } from '../../core/accounts/cloudAddresses.ts';
import { isSubAccount } from '../../core/accounts/userRecord.ts';
import type { AgentVariables } from '../../core/engines/agentVariables.ts';
import { agentProcessEnv } from '../../core/engines/environment.ts';
import { resolveAgentLaunch } from '../../core/engines/launch/forms.ts';
import { agentVendorDir } from '../../core/engines/launch/installed.ts';
import type { QuorvaneAgentEngine } from '../../core/engines/own/ownEngine.ts';
import { removeCustomLlm, saveCustomLlm } from '../../core/models/settings/customChannels.ts';
import { readModelSettings } from '../../core/models/settings/modelSettings.ts';
import {
  generalInterpreter,
  resolveGeneralAbiTag,
  resolvePyPluginsDir,
} from '../../core/provisioning/python/interpreters.ts';
import { LocalModel } from '../../features/local-model/localModel.ts';
import { registerLocalModelHandlers } from '../../features/local-model/register.ts';
import type { openModelSettings } from './modelSettings.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface LocalModelNeeds
  extends RuntimeNeeds,
    Pick<ReturnType<typeof openModelSettings>, 'mainModel' | 'readyForTurn'> {
  readonly agentHome: () => string;
  readonly agentVariables: Pick<AgentVariables, 'agentBridgeEnv'>;
  readonly ownEngine: Pick<QuorvaneAgentEngine, 'executablePath'>;
}

/** The server takes any key, and a channel without one counts as unfinished. */
const ANY_KEY = 'local';

/**
 * Ties the local model to the agent, to Python and to the user's own channels, and registers its
 * handlers. What it returns has to run before a turn, so that the local model is ready when the
 * turn's provider leads to it.
 */
export function openLocalModel(needs: LocalModelNeeds) {
  const { account, agentHome, agentVariables, desktop, handlers, mainModel, ownEngine, scope, settings } = needs;
  const { installation, log } = desktop;
  const { appConfig } = settings;
  const { oneAtATime } = mainModel;

  const localModel = new LocalModel({
    agentHome,
    agent: {
      // Looks for the executable at each call, so one that appears later is found without opening
      // this again. Without one there is nothing to launch, and the answer is `undefined`.
      launch: () => {
        const launcher = ownEngine.executablePath();
        return launcher ? resolveAgentLaunch('cli', { launcher }) : undefined;
      },
      // Later entries win: a variable that the bridge sets replaces one of the same name from the
      // agent's process environment.
      environment: () => ({ ...agentProcessEnv(agentHome()), ...agentVariables.agentBridgeEnv() }),
      feed: () => `${mainSiteUrl(text(appConfig.auth?.api?.baseUrl))}/cdn/local-model/releases.json`,
    },
    async findHost() {
      const python = await generalInterpreter(installation);
      if (!python) return undefined;
      // The plugins folder depends on the account and on the ABI tag of this very interpreter, so
      // the interpreter has to be found first. Without one, `findHost` gives `undefined` and asks
      // no further.
      const pluginsDir = resolvePyPluginsDir(scope.accountPath(), await resolveGeneralAbiTag(python, log));
      return { python, pluginsDir, vendorRoot: agentVendorDir(installation) };
    },
    offered() {
      const { baseUrls, channels, models } = readModelSettings(appConfig);
      const [baseUrl, model] = [baseUrls.get(LOCAL_MODEL_CHANNEL), models.get(LOCAL_MODEL_CHANNEL)];
      // All three are needed: the channel itself, its address and its model. A channel with an
      // address but no model counts as not offered.
      return channels.has(LOCAL_MODEL_CHANNEL) && baseUrl && model ? { baseUrl, model } : undefined;
    },
    offer: (model) =>
      oneAtATime(() => {
        // Read inside `oneAtATime`, together with the save, so that the look and the write belong
        // to one step.
        const isNew = !readModelSettings(appConfig).channels.has(LOCAL_MODEL_CHANNEL);
        // Only a new channel gets the default name; for one that exists the object has no `name`
        // at all, rather than an `undefined` one. `model` is spread last, so its fields win over
        // those before it.
        const channel = { id: LOCAL_MODEL_CHANNEL, ...(isNew && { name: t('智脑') }), apiKey: ANY_KEY, ...model };
        return saveCustomLlm(mainModel, channel);
      }),
    withdraw: () => oneAtATime(() => removeCustomLlm(mainModel, LOCAL_MODEL_CHANNEL)),
  });
  registerLocalModelHandlers(handlers, {
    localModel,
    // Asks for the user at each call, because someone else may have signed in since the handlers
    // were registered.
    mayChange: () => !isSubAccount(account.serviceAuth.getAuthState().user),
  });

  /** Behind "custom" stands the default one of the user's own channels. */
  const isLocal = (provider: string) =>
    provider === LOCAL_MODEL_CHANNEL ||
    (provider === 'custom' && readModelSettings(appConfig).activeChannel === LOCAL_MODEL_CHANNEL);
  return {
    readyForTurn: async (provider: string) => {
      // The general preparation goes first, and if it fails the local model isn't touched.
      // `isLocal` reads the settings only afterwards, so "custom" is judged by the channel that is
      // active by then.
      await needs.readyForTurn(provider);
      if (isLocal(provider)) await localModel.readyForTurn();
    },
  };
}
