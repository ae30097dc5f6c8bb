// For tests: the account's side of a main process, with a real account client, and what it did with model keys.

import { silentLog } from '../../../base/log/log.ts';
import { openRegistry } from '../../../bridge/testing/askAsPage.ts';
import type { AccountContext, AccountModels, ProviderKey } from '../accountContext.ts';
import { AccountScope } from '../accountScope.ts';
import { registerAuthHandlers } from '../commands/index.ts';
import { AccountServices } from '../logout.ts';
import { newDevice } from '../service/testing/newDevice.ts';
import { emptyDevice } from './homes.ts';

/**
 * `-readonly` lifts the write protection from each member, so a test can change the context after
 * it was made.
 */
export type Context = { -readonly [member in keyof AccountContext]: AccountContext[member] };

/** What happened, in words, in order. */
export type Events = string[];

/**
 * `more` is spread last into the context, so a member given there replaces the default whole: with
 * its own `models`, for instance, the key events below are no longer noted.
 */
export function accountContext(cloudUrl: string, more: Partial<AccountContext> = {}) {
  const { client, beforeNextReply } = newDevice(cloudUrl);
  const events: Events = [];
  const synced: ProviderKey[] = [];
  // Returns a function that adds the event when it is called, not when it is made, and drops
  // whatever arguments it gets.
  const note = (event: string) => () => void events.push(event);
  const models: AccountModels = {
    registry: { apiKeys: new Map(), setApiKey: (provider) => events.push(`key ${provider}`) },
    isPublicAddress: (provider, address) => address === `https://${provider}.example`,
    syncApiKey: async (key) => {
      // Synced keys are kept whole in their own list and leave no trace in `events`.
      synced.push(key);
      return { claudeSettingsWritten: false, quorvaneConfigWritten: false, errors: [] };
    },
    applyModelRuntimeChange: async (reason) => events.push(reason),
  };
  const context: Context = {
    serviceAuth: client,
    authState: { authenticated: false, deviceId: '' },
    scope: new AccountScope(emptyDevice()),
    appConfig: {},
    log: silentLog,
    writeUserConfigOverrides: note('saved'),
    isAccountSwitchPending: () => false,
    scheduleAccountResync: note('started anew'),
    onLogout: note('reset'),
    services: new AccountServices(silentLog),
    models,
    ...more,
  };
  // `events` and `synced` are the live arrays, so they go on filling while the test runs commands.
  return { client, beforeNextReply, context, events, synced };
}

/** Calls the commands as a page would. */
export function pageOf(context: AccountContext) {
  // Each call opens a registry of its own, with handlers bound to the context given.
  const { registry, ask } = openRegistry();
  registerAuthHandlers(registry, context);
  return ask;
}
