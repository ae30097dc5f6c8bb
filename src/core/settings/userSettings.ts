// The settings of the account in use: read from its own file into the application's configuration, saved back whenever
// one changes, and gone from memory as soon as the account is no longer in use.

import type { Log } from '../../base/log/log.ts';
import {
  type AccountResets,
  DEFAULT_PERSIST_KEYS,
  type ModelKeys,
  resetAccountAppConfigToBaseline,
} from '../accounts/accountReset.ts';
import type { AccountScope } from '../accounts/accountScope.ts';
import type { AppConfig } from '../accounts/appConfig.ts';
import type { CompanyRules } from '../accounts/companyRules.ts';
import type { SealedFields } from '../accounts/sealedFields.ts';
import type { Governance } from '../governance/governance.ts';
import {
  assertChangeAllowed,
  enforceConfigRequirements,
  type OwnChoices,
  withdrawRequirements,
} from './enforceRequirements.ts';
import { mergeUserOverridesIntoAppConfig } from './mergeSettings.ts';
import { normalizeLegacyModelIdsInMemory, restoreAccountConfigAfterRelogin } from './relogin.ts';
import { savedForm, saveUserConfigOverrides, writeUserConfigOverrides } from './saveSettings.ts';
import { getLegacyMacCredentialInfo } from './sealedSettings.ts';

export interface UserSettingsOptions {
  /** As shipped, before any setting of a user is in it. */
  readonly appConfig: AppConfig;
  readonly scope: Pick<AccountScope, 'accountPath' | 'devicePath'>;
  /** Its first listener are these settings, so that no other one finds or saves those of the previous account. */
  readonly accountResets: AccountResets;
  readonly sealedFields: SealedFields;
  readonly company: Pick<CompanyRules, 'enforce' | 'refusedChanges' | 'onChange'>;
  /** Hears where values come from, for whoever looks after the company's policy. */
  readonly governance?: Pick<Governance, 'origins' | 'setUnlistedUserKeys'>;
  readonly models?: ModelSide;
  readonly log: Log;
}

/** What settings use of the models' side, as far as it is there. */
export interface ModelSide {
  /** Comes with the runtimes. */
  readonly registry?: () => ModelKeys | undefined;
  /** Takes out the keys that a gateway's sign-in keeps elsewhere. */
  readonly stripOAuthManagedCredentials?: (payload: AppConfig) => void;
  readonly hydrateGatewayOAuthCredentials?: (appConfig: AppConfig) => void;
}

export interface OpenSettings extends UserSettingsOptions {
  readonly baselineUserOverrides: AppConfig;
  /** Until the account's file is read again, changes stay in memory. */
  accountConfigClearedByLogout: boolean;
  /** The account's file couldn't be read, so what it holds is unknown and must not be written over. */
  isFileUnread: boolean;
  /** As they were last read or saved. */
  lastSaved: AppConfig;
  /** What people chose where the company decides. */
  readonly ownChoices: OwnChoices;
  /** The settings outside our list that people were last told of. */
  lastPreservedUnlistedKey: string;
}

export type UserSettings = ReturnType<typeof openUserSettings>;

export function openUserSettings(options: UserSettingsOptions) {
  const { appConfig, accountResets, company, models } = options;
  const ownChoices: OwnChoices = new Map();
  const baseline = Object.entries(appConfig).filter(([key]) => DEFAULT_PERSIST_KEYS.includes(key));
  const settings: OpenSettings = {
    ...options,
    baselineUserOverrides: structuredClone(Object.fromEntries(baseline)),
    accountConfigClearedByLogout: false,
    isFileUnread: false,
    lastSaved: savedForm({ ...options, ownChoices }),
    ownChoices,
    lastPreservedUnlistedKey: '',
  };
  accountResets.onAccountReset(() => {
    settings.accountConfigClearedByLogout = true;
    settings.lastSaved = {};
    withdrawRequirements(settings);
    resetAccountAppConfigToBaseline(appConfig, settings.baselineUserOverrides, models?.registry?.());
    enforceConfigRequirements(settings, 'account-reset');
  });
  company.onChange(() => {
    withdrawRequirements(settings);
    enforceConfigRequirements(settings, 'policy-change');
  });

  return {
    /** At start, once the account in use is known. Never fails. */
    mergeUserOverridesIntoAppConfig: () => mergeUserOverridesIntoAppConfig(settings),
    /** Fails when the change can't be saved. */
    writeUserConfigOverrides: () => writeUserConfigOverrides(settings),
    /** For changes that hold in memory anyway: a failure is only logged. */
    saveUserConfigOverrides: () => saveUserConfigOverrides(settings),
    /** Before a change is made: fails when the company doesn't allow it. */
    assertChangeAllowed: (changes: AppConfig) => assertChangeAllowed(settings, changes),
    accountConfigClearedByLogout: () => settings.accountConfigClearedByLogout,
    /** When the account that signed out signs in again. */
    restoreAccountConfigAfterRelogin: () => restoreAccountConfigAfterRelogin(settings),
    normalizeLegacyModelIdsInMemory: () => normalizeLegacyModelIdsInMemory(settings),
    getLegacyMacCredentialInfo: () => getLegacyMacCredentialInfo(settings),
  };
}
