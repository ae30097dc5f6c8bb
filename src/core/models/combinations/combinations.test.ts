import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { type Loose, record } from '../../../base/loose.ts';
import { openRegistry } from '../../../bridge/testing/askAsPage.ts';
import type { AppConfig } from '../../accounts/appConfig.ts';
import { ModelRegistry } from '../catalog/registry.ts';
import { pickReferenceModels } from './candidates.ts';
import { buildAutoCombination, Combinations, moaReferencesAllVelmaroPaid } from './combinations.ts';
import { registerCombinationHandlers } from './commands.ts';
import { pickUsableMoaPreset } from './runtimeState.ts';

/** The page over an agent's service that keeps what it is sent. */
function open(workerApiKeys: AppConfig['workerApiKeys'] = {}, files: Readonly<Record<string, unknown>> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'combinations-'));
  // The files must be there before Combinations is made, so that it finds them like those of an
  // earlier run.
  for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), JSON.stringify(content));
  // What the service would know. Clearing "isReady" takes the client away, "enabled" is whether it
  // sends chats through combinations, and an "override" of false is an environment that forbids
  // them.
  const service = { isReady: true, enabled: false, override: null as boolean | null, combinations: {} as Loose };
  const answers: Readonly<Record<string, () => Loose>> = {
    '/v1/models/combinations': () => ({
      combinations: Object.entries(service.combinations).map(([name, spec]) => ({ name, builtin: false, spec })),
    }),
    '/v1/models/moa': () => ({ dispatch_enabled: service.enabled, env_override: service.override }),
  };
  // Writes ignore the path and lay the body over the state. The laying over is shallow: a body
  // with "combinations" replaces the whole table, so a name that isn't sent again is gone.
  const client = {
    get: async () => ({}),
    getRaw: async (path: string) => answers[path]?.(),
    post: async (_path: string, body: unknown) => Object.assign(service, body),
    put: async (_path: string, body: unknown) => Object.assign(service, body),
    delete: async () => ({}),
  };
  // The main model has its key in the profile alone, so DeepSeek counts as usable in these tests
  // without standing among the stored keys.
  const profile = { provider: 'deepseek', model: 'deepseek-flash', apiKey: 'sk' };
  const appConfig: AppConfig = { workerApiKeys, brain: { profiles: { default: profile } } };
  const combinations = new Combinations({
    appConfig,
    modelRegistry: new ModelRegistry(appConfig),
    scope: { accountPath: (name = '') => join(folder, name) },
    yelvoApiBridge: { getClientIfReady: () => (service.isReady ? client : undefined) },
    log: silentLog,
  });
  const { registry, ask } = openRegistry();
  registerCombinationHandlers(registry, { appConfig, combinations });
  return { ask, combinations, service };
}

const second = { provider: 'openai', model: 'gpt-6.2-sol' };

test('a person makes a combination, and the chats that want it run through it', async () => {
  const { ask, combinations, service } = open();
  const { presets, activeName } = await ask('YELVO_API_MOA_SAVE', { name: ' 写作 Team ', referenceModels: [second] });
  // The name is trimmed and put in small letters to serve as the key, while the label keeps its
  // capitals.
  assert.deepEqual([presets[0]?.label, activeName], ['写作 Team', '写作 team']);
  // Having a combination switches no chat over: that takes a choice of the chat's own.
  assert.deepEqual(await combinations.resolveSessionMoa('chat'), { enabled: false });

  // No combination is named here, so the active one serves and comes back in the answer.
  const view = await ask('MOA_SESSION_PREF_SET', { key: 'chat', on: true });
  assert.deepEqual([view.on, view.preset], [true, '写作 team']);
  assert.deepEqual(await combinations.resolveSessionMoa('chat'), { enabled: true, preset: '写作 team' });
  assert.equal(service.enabled, true);
  assert.deepEqual(await combinations.resolveSessionMoa('another chat'), { enabled: false });

  // The chat had chosen to be on, but with its combination gone it goes back to a single model.
  await ask('MOA_REMOVE', { name: '写作 team' });
  assert.deepEqual(await combinations.resolveSessionMoa('chat'), { enabled: false });
});

/**
 * A model may be named by one text or by an object with provider and model; both forms must come
 * back as they were given.
 */
const [one, other] = ['openai/gpt', { provider: 'xai', model: 'grok' }];
// The third column is what the service stores: "criticModel" becomes "critic_model", and a missing
// judge is written as an empty text.
for (const [strategy, draft, stored] of [
  ['cascade', { params: { steps: [{ model: one }, { model: other }] } }, { steps: [{ model: one }, { model: other }] }],
  ['best_of_n', { params: { candidates: [one, other] } }, { candidates: [one, other], judge: '' }],
  ['critic', { params: { criticModel: other } }, { critic_model: other }],
] as const) {
  test(`a combination of the kind "${strategy}" comes back as it was saved`, async () => {
    const { ask, service } = open();
    const { presets } = await ask('YELVO_API_MOA_SAVE', {
      name: 'Team',
      strategy,
      ...draft,
      referenceModels: [second],
    });
    // Compared in full, so it also shows that the advisers sent along aren't stored for these
    // kinds.
    assert.deepEqual(service.combinations, { team: { strategy, label: 'Team', params: stored } });
    // Compared in part: the page's view may hold more fields than the draft.
    assert.partialDeepStrictEqual(presets[0], { strategy, ...draft });
  });
}

test('names that differ only in small and large letters become one', async () => {
  const { ask, service } = open();
  // "Alpha" and "alpha" meet under one key, and the later one stays. "Beta" is put in small
  // letters as well, though the save concerns another name, since the whole table is written anew.
  service.combinations = { Alpha: { label: 'first' }, alpha: { label: 'second' }, Beta: {} };
  await ask('YELVO_API_MOA_SAVE', { name: 'Team', referenceModels: [second] });
  assert.deepEqual(Object.keys(service.combinations), ['alpha', 'beta', 'team']);
  assert.deepEqual(service.combinations.alpha, { label: 'second' });
  // The name to remove is trimmed and put in small letters too, or " Team" would not find "team".
  await ask('MOA_REMOVE', { name: ' Team' });
  assert.deepEqual(Object.keys(service.combinations), ['alpha', 'beta']);
  // An unknown kind is refused, and so is a list of six advisers.
  await assert.rejects(ask('YELVO_API_MOA_SAVE', { name: 'x', strategy: 'vote', referenceModels: [second] }));
  await assert.rejects(ask('YELVO_API_MOA_SAVE', { name: 'x', referenceModels: Array(6).fill(second) }));
});

test('whoever has no combination yet gets one of the models at hand, from different houses', async () => {
  const { ask, service } = open({ openai: 'sk-1', xai: 'sk-2' });
  const view = await ask('MOA_SESSION_PREF_SET', { key: 'chat', on: true });
  assert.deepEqual([view.on, view.provisioned?.name], [true, 'configured']);
  const { reference_models } = record(service.combinations.configured);
  // In order of ability: the GPT family has rank 1, DeepSeek 3 and Grok 7, with one model from
  // each house. DeepSeek sends its larger model, because "flash" marks a small one and adds 12 to
  // its rank.
  assert.deepEqual(reference_models, [
    second,
    { provider: 'deepseek', model: 'deepseek-v4-pro' },
    { provider: 'xai', model: 'grok-4.5' },
  ]);
});

test('without the agent’s service, a combination that was chosen before still holds', async () => {
  // "chat" is also in the old list of those switched off, which the newer choice must beat; "odd"
  // isn't an object and has to be passed over without harm.
  const choices = { chat: { on: true, preset: 'team' }, odd: 1 };
  const { ask, combinations, service } = open({}, { 'model-combinations.json': { choices, off: ['chat', 'old'] } });
  // From here on there is no client, so the list of combinations can't be read.
  service.isReady = false;
  // The stored name is taken at its word, as nothing can be known of the combinations.
  assert.deepEqual(await combinations.resolveSessionMoa('chat'), { enabled: true, preset: 'team' });
  assert.deepEqual(await combinations.resolveSessionMoa('old'), { enabled: false });
  // Saving does need the service, and the page can tell this case by its code.
  await assert.rejects(ask('YELVO_API_MOA_SAVE', { name: 'x', referenceModels: [second] }), {
    code: 'RUNTIME_NOT_READY',
  });
});

test('an environment that forbids combinations leaves every chat to one model', async () => {
  const { ask, combinations, service } = open();
  // Set before the chat is switched on, to show that the environment outweighs both a saved
  // combination and the chat's own choice.
  service.override = false;
  await ask('YELVO_API_MOA_SAVE', { name: 'team', referenceModels: [second] });
  await ask('MOA_SESSION_PREF_SET', { key: 'chat', on: true });
  assert.deepEqual(await combinations.resolveSessionMoa('chat'), { enabled: false });
});

/**
 * A state that was read but holds no combination, unlike undefined, which means that nothing could
 * be read.
 */
const state = { presets: [], dispatchEnabled: true, builtinReady: false };
// The wanted name "x" is in none of these states. It stands only while the state is unknown; once
// that is known, the built-in combination takes its place if ready, and otherwise there is none.
for (const [what, known, wanted, expected] of [
  ['the wanted one while nothing is known', undefined, 'x', 'x'],
  ['none when there is none', state, 'x', ''],
  ['the built-in one once it is ready', { ...state, builtinReady: true }, 'x', 'default'],
] as const) {
  test(`the combination to use is ${what}`, () => assert.equal(pickUsableMoaPreset(known, wanted, ''), expected));
}

/**
 * One vendor for all, so there is a single house and the second adviser has to come from the
 * stand-bys.
 */
const named = (...models: readonly string[]) => models.map((model) => ({ provider: 'quorvane', model, vendor: 'one' }));
// In the last case the embedding model is ruled out by its name. The leading model alone makes
// one, and one adviser is too few.
for (const [what, models, expected] of [
  ['of one house come two', ['a', 'b', 'c'], ['a', 'b']],
  ['the leading model may be the second', ['lead', 'a'], ['a', 'lead']],
  ['the leading model alone is none', ['lead', 'text-embedding-3'], []],
] as const) {
  test(`of models that advise, ${what}`, () => {
    assert.deepEqual(
      pickReferenceModels(named(...models), 'lead').map(({ model }) => model),
      expected,
    );
  });
}

test('platform models go first, and nothing is made without a main model', () => {
  // Both groups could make a combination, so the first check shows which is preferred, and the
  // second, without platform models, what follows.
  const models = { relayModels: named('a', 'b'), ownModels: [second, { provider: 'xai', model: 'grok-4.5' }] };
  const main = { provider: 'deepseek', model: 'm' };
  assert.equal(buildAutoCombination({ main, ...models })?.source, 'platform');
  assert.equal(buildAutoCombination({ main, ...models, relayModels: [] })?.source, 'configured');
  // The models at hand are enough here; it is the empty main model that stops it.
  assert.equal(buildAutoCombination({ main: { provider: '', model: '' }, ...models }), undefined);
});

test('only advisers that are all paid models of the platform need its balance', () => {
  // The provider "auto" takes its meaning from the second argument: with "quorvane" this is a paid
  // model of the platform, with "deepseek" it isn't.
  const paid = { provider: 'auto', model: 'quorvane-pro' };
  assert.equal(moaReferencesAllVelmaroPaid([paid], 'quorvane'), true);
  assert.equal(moaReferencesAllVelmaroPaid([paid, second], 'quorvane'), false);
  assert.equal(moaReferencesAllVelmaroPaid([paid], 'deepseek'), false);
  // An empty list must give false, though a plain test of "all of them" would be true for it.
  assert.equal(moaReferencesAllVelmaroPaid([], 'quorvane'), false);
});
