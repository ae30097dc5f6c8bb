// Whether the model settings can be used, and if not, why: a key is missing, or must be entered again.

import type { CredentialRow, CredentialState, ModelConfigurationSummary } from '../../../bridge/requests/models.ts';

/** Providers whose keys lie in the old macOS keychain form, which isn't opened any more. */
export interface LegacyCredentialInfo {
  readonly providers: readonly string[];
}

/**
 * Both fields are optional, and `configured` is unknown on purpose: rows of any origin fit, and
 * nothing but a literal `true` will count as configured.
 */
interface StatusRow {
  readonly configured?: unknown;
  readonly baseUrl?: string;
}

/**
 * Turns plain rows into rows with a credential state. With `DeepSeek` in the legacy list, a row
 * `deepseek: {}` comes out with `configured: false` and `legacy_macos_reentry_required`; without
 * it, the state would be `missing`.
 */
export function decorateProviderCredentialStates<Row extends StatusRow>(
  rows: Readonly<Record<string, Row>>,
  legacy: LegacyCredentialInfo,
): Readonly<Record<string, Row & CredentialRow>> {
  // Both sides of the later comparison are trimmed and put in lower case, so the spelling in the
  // legacy list needn't match the row's id.
  const toEnterAgain = new Set(legacy.providers.map(normalized));
  const decorated = (id: string, row: Row) => {
    const configured = row.configured === true;
    // A key that is there wins over the legacy list, so nobody is asked for it twice.
    const requiresCredentialReentry = !configured && toEnterAgain.has(normalized(id));
    return {
      ...row,
      configured,
      credentialState: stateOf(configured, requiresCredentialReentry),
      requiresCredentialReentry,
    };
  };
  return Object.fromEntries(Object.entries(rows).map(([id, row]) => [id, decorated(id, row)]));
}

const stateOf = (configured: boolean, toEnterAgain: boolean): CredentialState => {
  if (configured) return 'configured';
  return toEnterAgain ? 'legacy_macos_reentry_required' : 'missing';
};

export interface SummaryInput {
  readonly providers: Readonly<Record<string, StatusRow & Pick<CredentialRow, 'configured' | 'credentialState'>>>;
  readonly legacyInfo: LegacyCredentialInfo;
  readonly activeProvider: string;
  readonly activeModel: string;
  readonly activeBaseUrl: string;
  readonly activeHasApiKey: boolean;
  /** The agent can talk with the model that its own settings name. */
  readonly runtimeConfigured: boolean;
}

/**
 * Ready needs a provider, a model and a configured state together. Provider `openai` with a key
 * but the model " " gives the state `configured`, yet `ready` is false and the issue is `missing`.
 */
export function buildModelConfigurationSummary(input: SummaryInput): ModelConfigurationSummary {
  const activeProvider = normalized(input.activeProvider);
  const activeModel = input.activeModel.trim();
  const isDone = (id: string) =>
    input.providers[id]?.configured === true || (id === activeProvider && input.activeHasApiKey);
  // Names that differ in case or outer spaces count once. From `DeepSeek`, `openai` and `mistral`,
  // with a key for `openai`, this leaves `deepseek` and `mistral`.
  const legacyProviders = [...new Set(input.legacyInfo.providers.map(normalized))].filter((id) => !isDone(id)).sort();
  const state = activeState({ ...input, activeProvider, activeModel }, legacyProviders);
  const ready = activeProvider !== '' && activeModel !== '' && state === 'configured';
  return {
    ready,
    issue: issueOf(ready, state),
    activeProvider,
    activeModel,
    activeCredentialState: state,
    anyProviderConfigured:
      state === 'configured' || Object.values(input.providers).some(({ configured }) => configured),
    legacyProviders,
  };
}

/**
 * The first rule that fits decides, so the order matters. It expects the provider and model
 * already normalized, as its caller passes them.
 */
function activeState(input: SummaryInput, legacyProviders: readonly string[]): CredentialState {
  const { activeProvider, activeModel, activeBaseUrl, providers } = input;
  const row = providers[activeProvider];
  if (input.runtimeConfigured) return 'configured';
  // Ollama needs a model and an address but no key. This has to come before the row's own state,
  // which is `missing` for a row without a key.
  if (activeProvider === 'ollama' && activeModel && (activeBaseUrl || row?.baseUrl)) return 'configured';
  if (row) return row.credentialState;
  if (input.activeHasApiKey) return 'configured';
  if (legacyProviders.includes(activeProvider)) return 'legacy_macos_reentry_required';
  const isOwnEndpoint = activeProvider === 'custom' || activeProvider === 'lan';
  return isOwnEndpoint && activeModel && activeBaseUrl ? 'configured' : 'missing';
}

/**
 * Not being ready in spite of a configured state means that the provider or the model is empty,
 * which is told as `missing`.
 */
function issueOf(ready: boolean, state: CredentialState): ModelConfigurationSummary['issue'] {
  if (ready) return 'none';
  return state === 'legacy_macos_reentry_required' ? state : 'missing';
}

const normalized = (id: string) => id.trim().toLowerCase();
