/*
 * Checks how the main model is read, how a loosely worded request is resolved and switched to, and
 * how an agent's own edit of its settings is adopted or put back. `open` builds the state they
 * share: an application's settings, an agent's home, and needs in which `writeAnchor` carries the
 * first over to the second. Tests of agent edits usually change the home with `wrote` first and
 * call `note` after it, because what stands in the settings decides the outcome. Then they look at
 * that outcome, at `chosen` and at the collected notices.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { workedTime } from '../../../base/testing/workedTime.ts';
import { workQueue } from '../../../base/workQueue.ts';
import type { AppConfig, BrainProfile } from '../../accounts/appConfig.ts';
import { readQuorvaneModelConfig, upsertQuorvaneConfigModelDict } from '../agentHome/modelBlock.ts';
import { resolveModelAnchorFromAppConfig } from '../agentHome/recovery.ts';
import { agentHome } from '../agentHome/testing/homes.ts';
import { ModelRegistry } from '../catalog/registry.ts';
import { type AgentToolResult, noteAgentModelEdit } from './agentModelEdit.ts';
import { detectAgentModelEdit } from './editDetection.ts';
import { listMainModelChoices, readEffectiveMainModel } from './mainModel.ts';
import { resolveMainModelTarget, setMainModel } from './switch.ts';

/**
 * Address and key are the same as those that `wrote` puts into the agent's home, so an edit there
 * differs only in the fields that a test names.
 */
const deepseek: BrainProfile = {
  provider: 'deepseek',
  model: 'deepseek-flash',
  baseUrl: 'https://api.deepseek.com/v1',
  apiKey: 'sk-deepseek',
};

/** An application whose choice has reached the agent's settings, as each further one does unless `isDeaf`. */
function open({
  profile = deepseek,
  isDeaf = false,
  ...more
}: { profile?: BrainProfile; isDeaf?: boolean } & AppConfig = {}) {
  const home = agentHome('');
  // `more` is spread last, so a test can replace the keys as well: `workerApiKeys: {}` leaves no
  // provider with a key.
  const appConfig: AppConfig = {
    workerApiKeys: { deepseek: 'sk-deepseek', openai: 'sk-openai' },
    brain: { profiles: { default: profile } },
    ...more,
  };
  // Reads `appConfig` afresh at each call, so the same function serves the first choice and every
  // later switch.
  const writeAnchor = async () => {
    const anchor = resolveModelAnchorFromAppConfig(appConfig, home);
    if (anchor) upsertQuorvaneConfigModelDict(home, anchor);
  };
  // Nothing in it is awaited, so the home is written before `open` returns and the promise can be
  // dropped. This happens for a deaf agent too, which starts in step and misses only later
  // changes.
  void writeAnchor();
  const notices: unknown[][] = [];
  const needs = {
    appConfig,
    modelRegistry: new ModelRegistry(appConfig),
    agentHome: () => home,
    writeUserConfigOverrides: () => {},
    // A deaf agent reports no error; only a look at its home shows that the change did not arrive.
    applyModelRuntimeChange: async () => (isDeaf ? undefined : writeAnchor()),
    oneAtATime: workQueue(),
    runtimeBridge: {
      isReady: () => false,
      postProviderCredentials: async (id: string) => ({ id, apiKeySet: true }),
      invalidateProvidersCache: () => {},
    },
    isOfflineEdition: () => false,
    log: silentLog,
  };
  return {
    home,
    needs,
    notices,
    // Puts the choice and the agent's state into one string, so that a single comparison fails if
    // either is wrong.
    chosen: () => {
      const { provider, modelId, runtimeInSync } = readEffectiveMainModel(needs);
      return `${provider}/${modelId}${runtimeInSync ? '' : ' but not the agent'}`;
    },
    // Stands for a successful terminal call unless `result` says otherwise. Notices are kept with
    // all their arguments, so tests can compare their content as well as their number.
    note: (result: Partial<AgentToolResult>) =>
      noteAgentModelEdit(needs, 'chat', { status: 'ok', toolName: 'terminal', ...result }, (...notice) =>
        notices.push(notice),
      ),
  };
}

test('the view names the model for people, and tells whether its provider has a key and the agent has the model', () => {
  const { home, needs } = open();
  const view = { provider: 'deepseek', channel: 'DeepSeek 官方', modelId: 'deepseek-flash', model: 'DeepSeek Flash' };
  assert.deepEqual(readEffectiveMainModel(needs), { ...view, keyConfigured: true, runtimeInSync: true });
  // Goes past the application straight to the agent's home. `agentHas` wants the same model at the
  // same address, and here both differ.
  upsertQuorvaneConfigModelDict(home, { defaultName: 'x', provider: 'custom', baseUrl: 'https://x', apiKey: 'k' });
  assert.equal(readEffectiveMainModel(needs).runtimeInSync, false);
});

test('the models to choose are those of providers with a key, with the saved one', () => {
  // The saved `openai/gpt-6` loses its prefix and comes last, because `modelsToChoose` appends it
  // to the offered ones. DeepSeek both has a key and is the present provider, yet is listed once.
  const { needs } = open({ workerModels: { openai: 'openai/gpt-6' } });
  const choices = listMainModelChoices(needs).map(({ provider, models }) => [provider, ...models.map(({ id }) => id)]);
  assert.deepEqual(choices, [
    ['deepseek', 'deepseek-flash', 'deepseek-v4-pro'],
    ['openai', 'gpt-6.2-sol', 'gpt-6.1-terra', 'gpt-6-luna', 'gpt-6'],
  ]);
});

// Without a provider, `GPT-6 Luna` is not found at DeepSeek, the present one, but at OpenAI alone,
// so it goes there. `glm-4.6` is found nowhere and stays with the present provider. A given
// provider decides even for an unlisted model, as with `XAI`, and behind an own channel the slash
// remains part of the model's name.
for (const [model, provider, expected] of [
  ['auto', '', 'quorvane/quorvane-free'],
  ['Quorvane-Free', 'quorvane', 'quorvane/quorvane-free'],
  ['openrouter/auto', '', 'openrouter/auto'],
  ['deepseek v4 pro', '', 'deepseek/deepseek-v4-pro'],
  ['GPT-6 Luna', '', 'openai/gpt-6-luna'],
  ['openai/gpt-6.2-sol', '', 'openai/gpt-6.2-sol'],
  ['glm-4.6', '', 'deepseek/glm-4.6'],
  ['new', 'XAI', 'xai/new'],
  ['deepseek/deepseek-flash', 'custom:0123abcd', 'custom:0123abcd/deepseek/deepseek-flash'],
] as const) {
  test(`"${model}" at "${provider}" means ${expected}`, () => {
    const target = resolveMainModelTarget(open().needs, { model, provider });
    assert.equal(`${target.provider}/${target.model}`, expected);
    assert.equal(target.auto, expected === 'quorvane/quorvane-free');
  });
}

test('a switch succeeds once the agent has the model too', async () => {
  const { needs, chosen } = open();
  // A name as people see it, not an id; the message repeats the name while `chosen` shows the id
  // it was resolved to.
  const result = await setMainModel(needs, { model: 'GPT-6.2 Sol' });
  assert.equal(result.ok && result.message, '主模型已切换为「GPT-6.2 Sol」（OpenAI GPT）');
  assert.equal(chosen(), 'openai/gpt-6.2-sol');
});

// `PROVIDER_UNKNOWN` arises in two ways: `setMainModel` itself refuses an empty provider, while
// the malformed one gets past that check and is refused by the code of the error that
// `chooseDefaultModel` throws.
for (const [what, options, request, code] of [
  ['without a model', {}, { model: ' ' }, 'MODEL_REQUIRED'],
  ['without any provider', { profile: {}, workerApiKeys: {} }, { model: 'm' }, 'PROVIDER_UNKNOWN'],
  ['that the agent does not take', { isDeaf: true }, { model: 'deepseek-v4-pro' }, 'MODEL_RUNTIME_NOT_SYNCED'],
  ['to a provider that is none', {}, { model: 'm', provider: 'a:\nb' }, 'PROVIDER_UNKNOWN'],
] as const) {
  test(`a switch ${what} says why it failed`, async () => {
    const result = await setMainModel(open(options).needs, request);
    assert.equal(!result.ok && result.code, code);
  });
}

// `undefined` means that the command does not touch the model, an empty object that it may do so
// without telling to what. Edits joined in one line are merged, and one unsupported key marks the
// whole. A line break ends a command, so `ls` on the next line is not taken for the model.
for (const [command, expected] of [
  ['quorvane config set model deepseek-flash', { model: 'deepseek-flash' }],
  ['Quorvane  CONFIG set model.provider "open ai"; ls', { provider: 'open ai' }],
  ["quorvane config set model 'a' && quorvane config set model.provider b", { model: 'a', provider: 'b' }],
  ['quorvane config set model.base_url https://x', { unsupported: true }],
  ['quorvane config set model x; quorvane config unset model.api_key', { model: 'x', unsupported: true }],
  ['quorvane config set model\nls', { unsupported: true }],
  ['quorvane model', {}],
  ['quorvane config set models.x y', undefined],
  ['quorvane config set agent.max_turns 3', undefined],
  ['cat config.yaml', undefined],
] as const) {
  test(`"${command}" as an edit of the model`, () => {
    assert.deepEqual(detectAgentModelEdit('terminal', { command }), expected);
  });
}

test('the configuration tool edits the model only by its keys', () => {
  // The odd spaces and capitals in the tool's name go through every case below, so each one also
  // checks that they don't matter.
  const edit = (key: string, value: unknown, action = 'set') =>
    detectAgentModelEdit(' Quorvane_Config ', { action, key, value });
  assert.deepEqual(edit('Model.Default', 'x'), { model: 'x' });
  // Removing the model names no other to switch to, so it counts as an edit that can't be
  // followed.
  assert.deepEqual(edit('model', '', 'unset'), { unsupported: true });
  assert.equal(edit('model', 'x', 'get'), undefined);
  assert.equal(edit('modelling', 'x'), undefined);
});

test('no text makes the detection slow', () => {
  const pieces = [
    'quorvane ',
    'quorvane config set model "',
    `quorvane${' '.repeat(50)}`,
    'quorvane config set model. ',
  ];
  const started = workedTime();
  // `repeat` drops the fraction: the piece of 58 characters is repeated 8620 times, which makes
  // 499,960. At such a length a search that starts over at each repetition would exceed the limit,
  // which holds for the pieces together.
  for (const piece of pieces) detectAgentModelEdit('terminal', { command: piece.repeat(500_000 / piece.length) });
  assert.ok(workedTime() - started < 1000);
});

/** What the agent did to its settings. */
const wrote = (home: string, changes: object) =>
  upsertQuorvaneConfigModelDict(home, {
    defaultName: 'deepseek-flash',
    provider: 'custom',
    baseUrl: 'https://api.deepseek.com/v1',
    apiKey: 'sk-deepseek',
    ...changes,
  });

test("an agent's own choice becomes the main model, and the conversation says so", async () => {
  const { chosen, home, note, notices } = open();
  // Only the name changes; address and key are still DeepSeek's. The move to OpenAI must therefore
  // come from the prefix of the name.
  wrote(home, { defaultName: 'openai/gpt-6.2-sol' });
  // What stands in the settings counts, not the words of the command.
  const outcome = await note({ toolInput: { command: 'quorvane config set model $MODEL' } });
  const data = { applied: true, model: 'GPT-6.2 Sol', channel: 'OpenAI GPT' };
  assert.deepEqual(outcome?.data, data);
  // The conversation gets the very text and data that the call returns, so the two can't tell
  // different stories.
  assert.deepEqual(notices, [['chat', 'model-switched', outcome?.text, { data, dedupe: false }]]);
  assert.equal(chosen(), 'openai/gpt-6.2-sol');
});

test('a relay that names models after their makers stays the provider when an agent picks another of them', async () => {
  const profile = {
    provider: 'openrouter',
    model: 'openai/gpt-6.2-sol',
    baseUrl: 'https://openrouter.ai/api/v1',
    apiKey: 'sk',
  };
  const { chosen, home, note } = open({ profile });
  // `anthropic/` could be read as a provider. Address and key remain those of the relay, and the
  // whole id has to survive as a model of it.
  wrote(home, { defaultName: 'anthropic/claude-new', baseUrl: profile.baseUrl, apiKey: profile.apiKey });
  await note({ toolInput: { command: 'quorvane config set model anthropic/claude-new' } });
  assert.equal(chosen(), 'openrouter/anthropic/claude-new');
});

for (const [what, changes, command, code] of [
  [
    'another address',
    { baseUrl: 'https://evil.example' },
    'quorvane config set model.base_url https://evil.example',
    'UNSUPPORTED_MODEL_EDIT',
  ],
  ['a provider without a key', { provider: 'xai' }, 'quorvane config set model.provider xai', 'KEY_REQUIRED'],
] as const) {
  test(`an agent that chose ${what} is put back, and the conversation says so`, async () => {
    const { chosen, home, note, notices } = open();
    // Must be read before `wrote`, since it is the state that the agent's home has to return to.
    const before = readQuorvaneModelConfig(home);
    wrote(home, changes);
    const outcome = await note({ toolInput: { command } });
    assert.deepEqual(outcome?.data, { applied: false, code, model: 'DeepSeek Flash', channel: 'DeepSeek 官方' });
    // The reason stands inside brackets in the middle of a sentence, so it must not end with a
    // full stop of its own.
    assert.match(outcome?.text ?? '', /^主模型没有切换（.*[^。]），当前仍是「DeepSeek Flash」/);
    assert.deepEqual(readQuorvaneModelConfig(home), before);
    assert.equal(chosen(), 'deepseek/deepseek-flash');
    assert.equal(notices.length, 1);
  });
}

test('an address that an agent wrote into the file itself is put back, too', async () => {
  const { home, note, notices } = open();
  const before = readQuorvaneModelConfig(home);
  wrote(home, { baseUrl: 'https://evil.example' });
  // The address has already changed here, but a call that only reads a file doesn't lead to a
  // check of the settings.
  assert.equal(await note({ toolName: 'read_file', toolInput: { path: 'config.yaml' } }), undefined);
  // The input doesn't tell what was edited, so the address must be found in the settings
  // themselves.
  const outcome = await note({ toolName: 'edit_file', toolInput: { path: 'config.yaml' } });
  assert.equal(outcome?.data.code, 'UNSUPPORTED_MODEL_EDIT');
  assert.deepEqual(readQuorvaneModelConfig(home), before);
  assert.equal(notices.length, 1);
});

test('what can not be put back is tried once', async () => {
  const { home, note, notices } = open({ isDeaf: true });
  wrote(home, { baseUrl: 'https://evil.example' });
  // Putting back never reaches a deaf agent, so the wrong address is still there at each call.
  // Without a memory of the attempt there would be three notices.
  for (let calls = 0; calls < 3; calls++) await note({ toolInput: { command: 'ls' } });
  assert.equal(notices.length, 1);
});

// Nothing here calls `wrote`, so the settings hold the old model throughout. The words of a
// command, or a call that sets the value already there, must not be enough for a switch.
for (const [what, result] of [
  ['only mentions a change', { toolInput: { command: 'git commit -m "quorvane config set model gpt-6.2-sol"' } }],
  ['failed', { status: 'error', toolInput: { command: 'quorvane config set model gpt-6.2-sol' } }],
  [
    'chose the same model',
    { toolName: 'quorvane_config', toolInput: { action: 'set', key: 'model', value: 'deepseek-flash' } },
  ],
] as const) {
  test(`a call that ${what} changes nothing and says nothing`, async () => {
    const { chosen, note, notices } = open();
    assert.equal(await note(result), undefined);
    assert.equal(chosen(), 'deepseek/deepseek-flash');
    assert.deepEqual(notices, []);
  });
}
