// What people choose beside the default model: combinations of several for a chat, and a model of its own for writing code.

import type { MoaChoice } from '../../core/models/combinations/choices.ts';
import { Combinations } from '../../core/models/combinations/combinations.ts';
import { registerCombinationHandlers } from '../../core/models/combinations/commands.ts';
import type { YelvoApiBridge } from '../../core/models/runtimeBridge/bridge.ts';
import {
  CodingModelFile,
  registerCodingModelHandlers,
  registerModelCatalogHandlers,
} from '../../core/models/settings/codingModel.ts';
import type { ResolveBrainForRole } from '../../core/models/settings/roleBrain.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface ModelChoiceNeeds extends RuntimeNeeds {
  readonly yelvoApiBridge: YelvoApiBridge;
  readonly resolveBrainForRole: ResolveBrainForRole;
}

/**
 * Builds the stores for combinations and for the coding model, registers their handlers, and
 * returns what chats need of them: looking up, setting and dropping a chat's combination.
 */
export function openModelChoices(needs: ModelChoiceNeeds) {
  const { account, desktop, handlers, offline, resolveBrainForRole, scope, settings, yelvoApiBridge } = needs;
  const { appConfig, modelRegistry } = settings;
  const { serviceAuth } = account;
  const { log } = desktop;
  // Shared by the combinations and the coding model, so both read the same configuration object
  // and see changes made to it.
  const models = { appConfig, modelRegistry, log };
  const combinations = new Combinations({ ...models, scope, serviceAuth, yelvoApiBridge });
  registerCombinationHandlers(handlers, { appConfig, combinations });
  const codingModel = new CodingModelFile(scope);
  registerCodingModelHandlers(handlers, { ...models, codingModel, resolveBrainForRole });
  // An edition counts as offline as soon as `offline` is defined, whatever it holds.
  registerModelCatalogHandlers(handlers, { serviceAuth, isOfflineEdition: () => offline !== undefined, log });
  return {
    codingModel,
    // Takes only the id, so callers depend on neither `Combinations` nor the other arguments its
    // method may have.
    resolveSessionMoa: (conversationId: string) => combinations.resolveSessionMoa(conversationId),
    chooseSessionMoa: (sessionId: string, choice: MoaChoice) => combinations.choices.setMoaChoice(sessionId, choice),
    // Forgetting is the same call as choosing, with `undefined` in place of a choice.
    forgetSessionMoa: (conversationId: string) => combinations.choices.setMoaChoice(conversationId, undefined),
  };
}
