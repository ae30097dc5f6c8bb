// What the account's commands and their aftermath work with. What isn't there yet, or not in this edition, is absent.

import type { Log } from '../../base/log/log.ts';
import type { ModelKeys } from './accountReset.ts';
import type { AccountScope } from './accountScope.ts';
import type { AppConfig } from './appConfig.ts';
import type { BrandChannel } from './brandChannel/brandChannel.ts';
import type { AccountServices } from './logout.ts';
import type { ServiceAuth } from './service/serviceAuth.ts';

/** One record for the whole process, changed in place since everybody keeps a reference. */
export interface AuthState {
  authenticated: boolean;
  /** The id of the signed-in user. */
  deviceId: string;
}

export interface ProviderKey {
  readonly provider: string;
  readonly apiKey: string;
  readonly baseUrl?: string;
}

export interface KeySyncResult {
  readonly claudeSettingsWritten: boolean;
  readonly quorvaneConfigWritten: boolean;
  /** What the key didn't reach. */
  readonly errors: readonly unknown[];
}

export interface AccountContext {
  readonly serviceAuth?: ServiceAuth;
  readonly brandChannel?: BrandChannel;
  readonly authState: AuthState;
  readonly scope: AccountScope;
  readonly appConfig: AppConfig;
  readonly log: Log;
  /** Fails when the settings can't be saved. */
  readonly writeUserConfigOverrides: () => void;
  /** From a switch of accounts until the application ends. */
  readonly isAccountSwitchPending: () => boolean;
  /** Starts the application anew, in the home that the registry calls active. */
  readonly scheduleAccountResync: () => void;
  /** Takes everything of the account out of memory. */
  readonly onLogout: () => void;
  readonly services: AccountServices;
  readonly models?: AccountModels;
}

/** Where the account's model keys go. */
export interface AccountModels {
  readonly registry: ModelKeys;
  /** False for a server that people run or chose themselves. */
  readonly isPublicAddress: (provider: string, address: string) => boolean;
  /** Hands a key to the running engines and writes it into the agent's own files and Claude Code's settings. Never fails. */
  readonly syncApiKey: (key: ProviderKey) => Promise<KeySyncResult>;
  /** Lets everything that runs use the changed keys. A messaging gateway that doesn't come up is no failure. */
  readonly applyModelRuntimeChange: (reason: string) => Promise<unknown>;
  /** The provider whose key the cluster's orchestrator hands out. */
  readonly managedKeyProviderForAccountInjection?: () => string | undefined;
  /** For a brand with its own model channel, which then owns the keys. */
  readonly connectBrandChannelAndApply?: () => Promise<unknown>;
}
