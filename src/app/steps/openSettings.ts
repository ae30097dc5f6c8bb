// The application's configuration: as it was shipped, with the settings of the account in use laid over it. The language
// of the interface follows from them.

import { getBrand } from '../../base/brand/current.ts';
import { record } from '../../base/loose.ts';
import { shellResource } from '../../base/places/resources.ts';
import { initMainLocale, readSystemLocaleSignals } from '../../base/texts/mainLocale.ts';
import { broadcast } from '../../bridge/pushes.ts';
import { AccountResets } from '../../core/accounts/accountReset.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';
import type { AppConfig } from '../../core/accounts/appConfig.ts';
import { settleCloudAddresses } from '../../core/accounts/cloudAddresses.ts';
import { type CompanyRules, steady } from '../../core/accounts/companyRules.ts';
import type { SealedFields } from '../../core/accounts/sealedFields.ts';
import { companyRulesOf } from '../../core/governance/decisions.ts';
import type { Governance } from '../../core/governance/governance.ts';
import { ModelRegistry } from '../../core/models/catalog/registry.ts';
import {
  hydrateGatewayOAuthCredentials,
  stripOAuthManagedCredentials,
} from '../../core/models/gatewaySignIn/credential.ts';
import { GatewayOAuthManager } from '../../core/models/gatewaySignIn/manager.ts';
import { SettingsStore } from '../../core/settings/settingsStore.ts';
import { loadShippedConfig } from '../../core/settings/shippedConfig.ts';
import { openUserSettings, type UserSettings } from '../../core/settings/userSettings.ts';
import type { Desktop } from '../desktop.ts';
import { openGovernance } from './openGovernance.ts';

/**
 * `appConfig` is the very object that governance, the user's settings and the model registry were
 * given, not a copy of it.
 */
export interface Settings {
  readonly appConfig: AppConfig;
  readonly accountResets: AccountResets;
  /** What the company decides about all that follows. */
  readonly company: CompanyRules;
  /** The same in full, for whoever looks after the policy itself. */
  readonly governance: Governance;
  readonly settingsStore: SettingsStore;
  readonly userSettings: UserSettings;
  readonly modelRegistry: ModelRegistry;
  readonly gatewaySignIn: GatewayOAuthManager;
}

/**
 * The edition asked for when the caller gives no preset, or gives null.
 */
const USUAL_EDITION = 'default';

/** `preset` is what the build is made for. */
export function openSettings(
  desktop: Desktop,
  scope: AccountScope,
  sealedFields: SealedFields,
  preset: string | null = null,
): Settings {
  const { installation, host, log } = desktop;
  settleCloudAddresses({ isPackaged: installation.isPackagedApp, env: process.env });
  const configDir = shellResource(installation, 'config');
  const shipped = loadShippedConfig({ configDir, edition: preset ?? USUAL_EDITION, distName: getBrand()?.id });
  const appConfig = shipped.config;
  // Governance takes the shipped configuration as its baseline, so it has to be opened before
  // `mergeUserOverridesIntoAppConfig` lays the user's settings over the same object.
  const governance = openGovernance(desktop, shipped);
  const accountResets = new AccountResets(scope);
  const company = steady(companyRulesOf(governance), log);
  const settingsStore = new SettingsStore({ scope, company });
  const gatewaySignIn = new GatewayOAuthManager({
    scope,
    sealedFields,
    // The decision is looked up at each call instead of being kept from the start. For a provider
    // `x` the rule read is `modelGateways.x`.
    policy: (provider) => record(company.decisionOn(`modelGateways.${provider}`).value),
    openExternal: (address) => host.system.openAddress(address),
    fetch: host.system.fetch,
    onStatus: (status) => broadcast('MODEL_GATEWAY_AUTH_CHANGED', status),
    log,
  });
  const userSettings = openUserSettings({
    appConfig,
    scope,
    accountResets,
    sealedFields,
    company,
    governance,
    models: {
      // A function and not the registry itself, because `modelRegistry` is declared further down.
      // Calling it before that declaration has run throws a ReferenceError, so the merging and
      // normalizing below must not ask for the registry.
      registry: () => modelRegistry,
      stripOAuthManagedCredentials: (payload) =>
        stripOAuthManagedCredentials(payload, (key) => gatewaySignIn.enteredKeys.isToken(key)),
      hydrateGatewayOAuthCredentials: (settings) => {
        // Hydrating works with what the manager holds at this moment; the restore is requested
        // after it and isn't awaited here.
        hydrateGatewayOAuthCredentials(gatewaySignIn, settings);
        gatewaySignIn.restoreSoon();
      },
    },
    log,
  });
  // Without this nothing here would tell the sign-in manager that the account was reset.
  accountResets.onAccountReset(() => gatewaySignIn.resetForAccount());
  // The order counts from here on: overrides go into `appConfig`, old model ids are normalized in
  // the result, gateway credentials are filled in, and then the registry is built. Normalizing
  // first would miss ids that come from the overrides.
  userSettings.mergeUserOverridesIntoAppConfig();
  userSettings.normalizeLegacyModelIdsInMemory();
  hydrateGatewayOAuthCredentials(gatewaySignIn, appConfig);
  const modelRegistry = new ModelRegistry(appConfig);
  const preferredLanguages = () => host.system.languages();
  // Read after the merge, because before it `appConfig.locale` would still be the shipped value
  // and a language saved in the account would be passed over.
  initMainLocale(appConfig.locale, readSystemLocaleSignals({ preferredLanguages }));
  return { appConfig, accountResets, company, governance, settingsStore, userSettings, modelRegistry, gatewaySignIn };
}
