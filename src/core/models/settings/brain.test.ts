/*
 * Checks how a role's provider, model, address and key are put together from a plain settings
 * object, without network or files. Most cases build the settings with withDefault, resolve the
 * role "writer" and compare the outcome with a table row or a fixed value. The rest check which
 * models share an endpoint and when a paid model replaces the free one. The tests share only
 * constants, so their order doesn't matter.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AppConfig } from '../../accounts/appConfig.ts';
import { applyBonusRule, modelsOnEndpoint, resolveEffectiveBrain } from './brain.ts';

const openai = { provider: 'openai', model: 'gpt-4.1', baseUrl: 'https://api.openai.com/v1', apiKey: 'sk-openai' };
const runtime = { provider: 'zhipu', default: 'glm-4.6', baseUrl: 'https://zhipu.example/v4', apiKey: 'sk-zhipu' };
/**
 * Puts the profile in as "default" and keeps the other brain settings, such as role overrides.
 * Profiles in the second argument are spread later, so a "default" among them would win.
 */
const withDefault = (profile: object, more: AppConfig = {}): AppConfig => ({
  ...more,
  brain: { ...more.brain, profiles: { default: { ...profile }, ...more.brain?.profiles } },
});

test('an empty configuration still gives a whole brain', () => {
  // The two times differ from run to run and are taken off before the comparison. The strict
  // comparison also proves that baseUrl and apiKey are absent as properties, not merely undefined.
  const { createdAt, updatedAt, ...brain } = resolveEffectiveBrain({}, 'writer');
  assert.deepEqual(brain, {
    id: 'default',
    name: 'default',
    provider: 'anthropic',
    model: 'claude-sonnet-5-5',
    temperature: 0.7,
    maxTokens: 8192,
    apiKeyRef: 'anthropic',
    fallbackChain: [],
    params: {},
  });
  // Both times come from one reading of the clock.
  assert.equal(createdAt, updatedAt);
});

// Each row holds a role's settings and the provider, model, address and key expected from them. An
// undefined key is the point of the rows with an address of their own: neither the default
// profile's key nor a referred one may travel to an address it doesn't belong to.
for (const [what, role, expected] of [
  ['only a model', { model: 'gpt-5' }, ['openai', 'gpt-5', openai.baseUrl, openai.apiKey]],
  [
    'another provider with a stored key',
    { provider: 'deepseek', model: 'deepseek-chat' },
    ['deepseek', 'deepseek-chat', 'https://api.deepseek.com/v1', 'sk-deepseek'],
  ],
  [
    'another provider, written in another letter case',
    { provider: 'DeepSeek', model: 'deepseek-chat' },
    ['deepseek', 'deepseek-chat', 'https://api.deepseek.com/v1', 'sk-deepseek'],
  ],
  [
    'another provider without any key',
    { provider: 'xai', model: 'grok-4' },
    ['xai', 'grok-4', 'https://api.x.ai/v1', undefined],
  ],
  ['only an address', { baseUrl: 'https://own.example' }, ['openai', openai.model, 'https://own.example', undefined]],
  [
    'an address of its own and a key that belongs elsewhere',
    { baseUrl: 'https://own.example', apiKeyRef: 'deepseek' },
    ['openai', openai.model, 'https://own.example', undefined],
  ],
  [
    'an address of its own, in the older form',
    { provider: 'deepseek', model: 'm', base_url: ' https://own.example ' },
    ['deepseek', 'm', 'https://own.example', undefined],
  ],
] as const) {
  test(`a role with ${what} never mixes the key and address of two providers`, () => {
    // The default profile is complete and a DeepSeek key is stored, so in each row there is a key
    // at hand that could be handed out wrongly.
    const appConfig = withDefault(openai, {
      workerApiKeys: { deepseek: 'sk-deepseek' },
      workerAgentConfigs: { writer: role },
    });
    const { provider, model, baseUrl, apiKey } = resolveEffectiveBrain(appConfig, 'writer');
    assert.deepEqual([provider, model, baseUrl, apiKey], expected);
  });
}

// The agent's own model steps in only if the role sets nothing of its own, the default profile is
// incomplete, and that profile names no provider, "custom", the same provider or the same address.
// The address row passes despite capitals and a trailing slash; the last-but-one row fails because
// a key reference alone counts as a model of the role's own.
for (const [what, profile, role, takesRuntime] of [
  ['names no provider', {}, {}, true],
  ['is an unfinished custom endpoint', { provider: 'custom', model: 'm' }, {}, true],
  ['lacks its key', { ...openai, apiKey: '' }, {}, false],
  ['lacks its key but has the same address', { provider: 'x', baseUrl: 'https://ZHIPU.example/v4/' }, {}, true],
  ['names no provider but the role refers to a key', {}, { apiKeyRef: 'openai' }, false],
  ['is complete', openai, {}, false],
] as const) {
  test(`the agent's own model ${takesRuntime ? 'serves' : "doesn't serve"} when the default profile ${what}`, () => {
    const appConfig = withDefault(profile, { workerAgentConfigs: { writer: role } });
    const { model } = resolveEffectiveBrain(appConfig, 'writer', undefined, runtime);
    // No profile or fallback here uses "glm-4.6", so the name alone tells where the model came
    // from.
    assert.equal(model === runtime.default, takesRuntime);
  });
}

test('a role pinned to a custom channel talks through it, and through the default profile once the channel is gone', () => {
  const id = 'custom:0123abcd';
  const channel = {
    customLlmChannels: { [id]: { name: 'Office' } },
    workerBaseUrls: { [id]: 'https://office.example/v1' },
    workerModels: { [id]: 'gpt-5' },
    workerApiKeys: { [id]: 'sk-office' },
    brain: { roleOverrides: { writer: id } },
  };
  const brain = resolveEffectiveBrain(withDefault(openai, channel), 'writer');
  assert.deepEqual([brain.name, brain.provider, brain.model, brain.apiKey], ['Office', 'custom', 'gpt-5', 'sk-office']);
  // Headers and the reasoning declaration are there because the channel's address differs from the
  // default profile's; for the same address both would be left out.
  assert.ok(brain.extraHeaders?.['User-Agent']);
  assert.deepEqual(brain.reasoningDeclaration, { reasoning_efforts: ['low', 'medium', 'high'] });
  // The override still names the channel, but it is neither a listed channel nor a profile, so the
  // lookup ends at the default profile.
  const without = resolveEffectiveBrain(withDefault(openai, { ...channel, customLlmChannels: {} }), 'writer');
  assert.equal(without.model, openai.model);
});

test('models on an endpoint come from profiles, roles and channels, each once', () => {
  // The "work" address differs from the default one only by a trailing slash and still counts as
  // the same. Roles a and b give no address and take the default profile's; role c lives elsewhere
  // and drops out.
  const appConfig = withDefault(openai, {
    brain: { profiles: { work: { model: 'gpt-5', base_url: `${openai.baseUrl}/` } } },
    workerAgentConfigs: { a: { model: 'gpt-5' }, b: { model: 'o3' }, c: { model: 'x', baseUrl: 'https://c.example' } },
    customLlmChannels: { 'custom:00000001': { name: 'Mine' } },
    workerBaseUrls: { 'custom:00000001': openai.baseUrl },
    workerModels: { 'custom:00000001': 'gpt-4o' },
  });
  // Profiles come first, then roles, then channels. "gpt-5" is found twice, in "work" and in role
  // a, and keeps its first place.
  assert.deepEqual(modelsOnEndpoint(appConfig, openai.baseUrl), ['gpt-4.1', 'gpt-5', 'o3', 'gpt-4o']);
  assert.deepEqual(modelsOnEndpoint(appConfig, ''), []);
});

// The paid model takes over only when all of this holds: the platform's provider, a free model,
// credits used up and no choice by hand. The first row meets it all despite its capitals and
// vendor prefix; each other row breaks one condition and keeps its model.
for (const [provider, model, chosen, exhausted, expected] of [
  ['Quorvane', 'vendor/QUORVANE-FREE', false, true, 'quorvane-pro'],
  ['quorvane', 'auto', false, false, 'auto'],
  ['quorvane', 'auto', true, true, 'auto'],
  ['quorvane', 'velmaro-max', false, true, 'velmaro-max'],
  ['openai', 'auto', false, true, 'auto'],
] as const) {
  const how = `${chosen ? 'chosen by hand' : 'set automatically'}, credits ${exhausted ? 'used up' : 'left'}`;
  test(`${provider} ${model}, ${how}: ${expected} answers`, () => {
    const ruled = applyBonusRule({ provider, model }, { modelChosenByUser: chosen }, () => exhausted, 'quorvane-pro');
    assert.equal(ruled.model, expected);
    // The mark must appear exactly when the model was replaced.
    assert.equal(ruled.bonusFallback === true, expected !== model);
  });
}
