/*
 * Checks how stored settings turn into the credentials of one provider, and whether they add up to
 * usable model settings. The first tests pass small app configs to the resolving functions, with
 * and without the registry, and look at which source wins. The last ones decorate a few provider
 * rows once, then feed them with the same legacy list into the summary for each case of a table.
 * These shared values are just read, so the cases don't depend on their order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ModelRegistry } from '../catalog/registry.ts';
import { buildModelConfigurationSummary, decorateProviderCredentialStates } from './configurationSummary.ts';
import { isRuntimeModelConfigured, resolveProviderCredential, workerDispatchCredential } from './credentials.ts';

const modelRegistry = new ModelRegistry();

test('the key stored for a provider comes before that of a profile', () => {
  const appConfig = {
    brain: { profiles: { work: { provider: 'openai', api_key: 'sk-profile', base_url: 'https://own.example/v1/' } } },
  };
  const ofProfile = resolveProviderCredential({ appConfig, modelRegistry }, 'openai');
  // The address comes back without its trailing slash, and the label comes from the registry,
  // since the profile names none.
  assert.deepEqual(ofProfile, {
    provider: 'openai',
    label: 'OpenAI GPT',
    baseUrl: 'https://own.example/v1',
    apiKey: 'sk-profile',
    hasProfile: true,
  });
  // The spaces around the stored key must be gone in the result. The profile is still there, so
  // this shows which of the two wins.
  const withKey = { ...appConfig, workerApiKeys: { openai: ' sk-worker ' } };
  assert.equal(resolveProviderCredential({ appConfig: withKey }, 'openai').apiKey, 'sk-worker');
});

test('a provider that nobody knows has empty credentials, and none for direct calls', () => {
  // An empty key counts as none, and the address belongs to another provider, so neither may show
  // up for `nobody`.
  const appConfig = { workerApiKeys: { nobody: '' }, workerBaseUrls: { else: 'https://else.example' } };
  const unknown = { provider: 'nobody', label: 'nobody', baseUrl: '', apiKey: '', hasProfile: false };
  assert.deepEqual(resolveProviderCredential({ appConfig, modelRegistry }, 'nobody'), unknown);
  assert.equal(workerDispatchCredential({ appConfig, modelRegistry }, 'nobody'), undefined);
});

test("a direct call takes the user's own address before the public one", () => {
  const appConfig = { workerApiKeys: { openai: 'sk-1' }, workerBaseUrls: { openai: 'https://own.example/v1' } };
  const credential = { apiKey: 'sk-1', baseUrl: 'https://own.example/v1' };
  assert.deepEqual(workerDispatchCredential({ appConfig, modelRegistry }, 'openai'), credential);
});

test("the agent's model needs a key unless it runs on this network", () => {
  // No key is given here. `LAN` in capitals passes because `needsKey` ignores case, while
  // `deepseek` fails for want of a key.
  const model = { default: 'm', baseUrl: 'http://10.0.0.5/v1' };
  assert.equal(isRuntimeModelConfigured({ ...model, provider: 'LAN' }), true);
  assert.equal(isRuntimeModelConfigured({ ...model, provider: 'deepseek' }), false);
  assert.equal(isRuntimeModelConfigured(undefined), false);
});

/**
 * Three situations: no key, a key, and an address without a key. `openai` is also on the legacy
 * list, to show that its key takes it off; `mistral` is on that list without having a row.
 */
const rows = { deepseek: {}, openai: { configured: true }, ollama: { baseUrl: 'http://127.0.0.1:11434/v1' } };
const legacyInfo = { providers: ['DeepSeek', 'openai', 'mistral'] };
const providers = decorateProviderCredentialStates(rows, legacyInfo);
/**
 * Switches off the other ways to count as configured, so that the rows and the legacy list decide.
 */
const nothing = { activeBaseUrl: '', activeHasApiKey: false, runtimeConfigured: false };

for (const [what, active, expected] of [
  ['a provider with a key', ['openai', 'gpt-5'], [true, 'none', 'configured']],
  [
    'a key in the old keychain',
    ['deepseek', 'm'],
    [false, 'legacy_macos_reentry_required', 'legacy_macos_reentry_required'],
  ],
  ['Ollama with only the address of its row', ['ollama', 'm'], [true, 'none', 'configured']],
  ['a provider without a model', ['openai', ' '], [false, 'missing', 'configured']],
  ['no provider', ['', 'm'], [false, 'missing', 'missing']],
] as const) {
  test(`the settings ${expected[0] ? 'can' : "can't"} be used with ${what}`, () => {
    const [activeProvider, activeModel] = active;
    const input = { ...nothing, providers, legacyInfo, activeProvider, activeModel };
    const { ready, issue, activeCredentialState, legacyProviders } = buildModelConfigurationSummary(input);
    assert.deepEqual([ready, issue, activeCredentialState], expected);
    // The list is the same in each case: it doesn't shrink or grow with the active provider as
    // long as no active key is reported.
    assert.deepEqual(legacyProviders, ['deepseek', 'mistral']);
  });
}
