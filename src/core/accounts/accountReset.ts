// What must leave memory when an account signs out, is signed out by the service, or gives way to another one: its
// settings, its model keys, and whatever components remember of it.

import { messageOf } from '../../base/errors/messageOf.ts';
import { record } from '../../base/loose.ts';
import type { AccountScope } from './accountScope.ts';
import type { AppConfig, BrainProfile, BrainSettings } from './appConfig.ts';

/** The settings that belong to an account, and what becomes of each where the baseline says nothing. */
const resets: Readonly<Record<string, (appConfig: AppConfig, key: string) => void>> = {
  dataMaskingEnabled: remove,
  dataMaskingTerms: remove,
  brain: forgetBrainSecrets,
  globalModel: remove,
  globalApiKey: (appConfig) => {
    appConfig.globalApiKey = '';
  },
  workerApiKeys: empty,
  serviceKeyMarks: remove,
  workerBaseUrls: empty,
  workerModels: empty,
  customLlmChannels: empty,
  activeCustomLlm: remove,
  locale: remove,
  engines: remove,
  workflow: remove,
};

/** Also the settings that are saved for the account, in the order of the file. */
export const DEFAULT_PERSIST_KEYS: readonly string[] = Object.keys(resets);

/** What accounts use of the model registry: the keys by provider. */
export interface ModelKeys {
  readonly apiKeys: Map<string, string>;
  setApiKey(provider: string, key: string): void;
}

export function resetAccountAppConfigToBaseline(
  appConfig: AppConfig,
  baseline: AppConfig = {},
  modelRegistry?: ModelKeys,
  keys: readonly string[] = DEFAULT_PERSIST_KEYS,
): void {
  for (const key of keys) {
    if (Object.hasOwn(baseline, key)) appConfig[key] = structuredClone(baseline[key]);
    else (resets[key] ?? remove)(appConfig, key);
  }
  modelRegistry?.apiKeys.clear();
}

/** Tells components that what they hold of the account is void: at a switch by itself, else when somebody says so. */
export class AccountResets {
  readonly #listeners = new Set<() => void>();

  constructor(scope: Pick<AccountScope, 'onAccountKeyChange'>) {
    scope.onAccountKeyChange(() => this.notifyAccountReset());
  }

  /** Listeners run in the order of registration, each once. Gives the function that ends it. */
  onAccountReset(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  notifyAccountReset(): void {
    for (const listener of [...this.#listeners]) {
      try {
        listener();
      } catch (error) {
        process.emitWarning(`An account reset listener failed: ${messageOf(error)}`, 'AccountResetWarning');
      }
    }
  }
}

function remove(appConfig: AppConfig, key: string): void {
  delete appConfig[key];
}

function empty(appConfig: AppConfig, key: string): void {
  appConfig[key] = {};
}

/** The profiles stay, so that the next sign-in finds a model to use. */
function forgetBrainSecrets(appConfig: AppConfig): void {
  if (record(appConfig.brain) !== appConfig.brain) {
    delete appConfig.brain;
    return;
  }
  const { roleOverrides, routing, ...brain }: BrainSettings = appConfig.brain;
  const withoutKey = (profile: BrainProfile) => ('apiKey' in record(profile) ? { ...profile, apiKey: '' } : profile);
  const profiles = Object.entries(brain.profiles ?? {}).map(([id, profile]) => [id, withoutKey(profile)]);
  appConfig.brain = { ...brain, profiles: Object.fromEntries(profiles) };
}
