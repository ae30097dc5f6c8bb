import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { startModelServer } from '../../../../agent/testing/modelServer.ts';
import { modelCheckReply } from '../../../../cloud/practice/tasks/modelCheck.ts';
import { silentLog } from '../../../base/log/log.ts';
import { openRegistry } from '../../../bridge/testing/askAsPage.ts';
import { type LlmNeeds, llmOnce } from '../calls/llmOnce.ts';
import { ModelRegistry } from '../catalog/registry.ts';
import { resolveEffectiveBrain } from '../settings/brain.ts';
import { modelAvailableHere } from './available.ts';
import { noteModelsInUse, registerModelTierHandlers } from './commands.ts';
import { benchmarkModel, modelProbes } from './healthCheck.ts';
import type { EvaluationCategory, ModelEvalRecord } from './rules.ts';
import { ModelTiers } from './tierState.ts';

/**
 * The file has to be written before `ModelTiers` is made, so that a test can start from stored or
 * damaged content. The clock moves on by one with each reading, from 100, so no two readings are
 * equal. `far` is the one model that this computer can't call.
 */
function open(file?: string) {
  const folder = mkdtempSync(join(tmpdir(), 'tiers-'));
  const path = join(folder, 'model-tiers.json');
  if (file !== undefined) writeFileSync(path, file);
  let clock = 100;
  const needs = { scope: { accountPath: (name = '') => join(folder, name) }, now: () => clock++ };
  const modelTiers = new ModelTiers({ ...needs, isModelAvailable: (model) => model !== 'far' });
  return { folder, path, modelTiers };
}

/**
 * One score for all six categories, so a model made this way is equally fit or unfit for whatever
 * a tier asks of it.
 */
const all = (score: number): ModelEvalRecord['scores'] =>
  Object.fromEntries(['json', 'sql', 'attribution', 'writing', 'planning', 'intent'].map((name) => [name, score]));
const checked = (model: string, at: number, score: number): ModelEvalRecord => ({ model, at, scores: all(score) });
/**
 * Only the messages are filled in, hence the cast: the prompt travels as the single text part of
 * one user message.
 */
const asRequest = (prompt: string) =>
  ({ messages: [{ role: 'user', parts: [{ kind: 'text', text: prompt }] }] }) as unknown as Parameters<
    typeof modelCheckReply
  >[0];

test('good answers pass every question, and no answer passes none', async () => {
  const { scores } = await benchmarkModel('good', async (prompt) => modelCheckReply(asRequest(prompt)));
  assert.deepEqual(scores, all(1));
  const silent = await benchmarkModel('silent', async () => '');
  // An empty summary isn't too long.
  assert.deepEqual(silent.scores, { ...all(0), writing: 0.25 });
});

/**
 * Takes the first probe of a category. Without such a probe the result is undefined, which equals
 * none of the expected numbers, so a renamed category fails its tests.
 */
const scoreOf = (category: EvaluationCategory, reply: string) =>
  modelProbes()
    .find((probe) => probe.category === category)
    ?.score(reply);

// The replies sit close to the border. JSON may stand in a fence behind some prose, but a quantity
// given as "3" instead of 3 spoils it. A plan fails when step 4 is there twice, and also when an
// item is the text "5" instead of a number. An intent fails when a second name is mentioned, even
// to rule it out.
for (const [category, reply, score] of [
  ['json', 'Sure:\n```json\n{"name":"a","qty":3,"tags":[]}\n```', 1],
  ['json', '{"name":"a","qty":"3","tags":[]}', 0],
  ['sql', 'select region, sum(amount) from orders group by region order by 2', 0.5],
  ['attribution', '主要是华南，华东略有增长', 0],
  ['planning', '[{"items":[0,1,2]},{"items":[3,4,4]}]', 0],
  ['planning', '[{"items":[0,1,2]},{"items":[3,4,"5"]}]', 0],
  ['intent', 'sa-vat-return，不是 monthly-close', 0],
] as const) {
  // The title shows at most 40 characters of the reply; the whole reply is scored.
  test(`${category}: ${reply.slice(0, 40)} scores ${score}`, () => assert.equal(scoreOf(category, reply), score));
}

// A rejected check yields no record at all. Were it to give zeros instead, a lost connection would
// look like a bad model and cost it its tiers.
test('a check that nobody answered demotes no model', async () => {
  const { modelTiers } = open();
  modelTiers.applyEvalResults([checked('a', 1, 1)]);
  await assert.rejects(
    benchmarkModel('a', () => Promise.reject(new Error('offline'))),
    {
      code: 'MODEL_NOT_CHECKED',
      message: /offline/,
    },
  );
  // Still held through the good result applied before the failed check.
  assert.equal(modelTiers.tierModel('economy'), 'a');
});

// `old` passed with 1, then `new` was pinned to writing and scored 0.1, so writing goes back to
// `old`. The pin stays on the tier although the model below it has changed. Only writing is
// reported, since `new` held no other tier.
test('a model that got worse gives its tier back, also where a person had chosen it', () => {
  const { modelTiers } = open();
  modelTiers.applyEvalResults([checked('old', 1, 1)]);
  modelTiers.setTierAssignment('writing', { primary: 'new', pinned: true });
  const { reverted, warnings } = modelTiers.applyEvalResults([checked('new', 2, 0.1)]);
  assert.deepEqual([reverted.map(({ tier, to }) => [tier, to]), warnings], [[['writing', 'old']], []]);
  assert.equal(modelTiers.readModelTierState().mapping.writing?.pinned, true);
});

// The limit counts per model: of `a` with the times 0 to 11, the times 11 down to 2 remain, and
// the single check of `b` stays although it is as old as the oldest one dropped.
test('the ten newest checks of each model are kept, over a restart', () => {
  const { folder, modelTiers } = open();
  const many = Array.from({ length: 12 }, (_, at) => checked('a', at, 1));
  modelTiers.applyEvalResults([...many, checked('b', 0, 1)]);
  const scope = { accountPath: (name = '') => join(folder, name) };
  // A second instance over the same folder has nothing in memory, so what it gives was read from
  // the file.
  const { evals } = new ModelTiers({ scope, isModelAvailable: () => true }).readModelTierState();
  assert.deepEqual(
    evals.map(({ model, at }) => `${model}${at}`),
    [...Array.from({ length: 10 }, (_, before) => `a${11 - before}`), 'b0'],
  );
});

// Reading gives the empty state instead of failing. The next write then creates a new file, while
// the damaged text lives on under another name.
test('a damaged file is set aside, and nothing of it is written over', () => {
  const { folder, modelTiers, path } = open('{"mapping":');
  assert.deepEqual(modelTiers.readModelTierState(), { mapping: {}, evals: [], autoRegression: false });
  modelTiers.setTierAssignment('economy', { primary: 'a' });
  assert.match(readFileSync(path, 'utf8'), /"primary": ?"a"/);
  // Without a file set aside, the empty name leads to the folder itself, which can't be read as a
  // file, so the test fails here too.
  const [aside = ''] = readdirSync(folder).filter((name) => name.includes('corrupt'));
  assert.equal(readFileSync(join(folder, aside), 'utf8'), '{"mapping":');
});

// The mapping of the main account replaces the local one as a whole, not tier by tier: writing has
// no model although `mine` was chosen for it here. For economy, `far` can't be called, so its
// fallback `near` is taken.
test("the main account's choice stands above the one made here, as far as this computer can call it", () => {
  const { modelTiers } = open();
  modelTiers.setTierAssignment('economy', { primary: 'mine' });
  modelTiers.setTierAssignment('writing', { primary: 'mine' });
  const written: string[] = [];
  modelTiers.configureModelTiers({
    teamMapping: () => ({ economy: { primary: 'far', fallback: 'near' } }),
    onWrite: () => written.push('told'),
  });
  assert.deepEqual([modelTiers.tierModel('economy'), modelTiers.tierModel('writing')], ['near', undefined]);
  modelTiers.setAutoRegression(true);
  // Told once, for the switch just before. The two assignments were written before `onWrite` was
  // set.
  assert.deepEqual(written, ['told']);
});

// The first look has nothing to compare with and only remembers. At the second, `c` is told, but
// not that `b` is gone; the order of the names doesn't matter. Each look is measured against the
// one before it, so the sequence of these calls counts.
test('only what is new since the last look is told', () => {
  const { modelTiers } = open();
  assert.equal(modelTiers.detectModelChange({ models: ['b', 'a'], agentVersion: '1.0.0' }), undefined);
  assert.equal(modelTiers.detectModelChange({ models: ['a', 'c'], agentVersion: '1.0.0' }), '新用上的模型：c');
  assert.match(modelTiers.detectModelChange({ models: ['a'], agentVersion: '1.1.0' }) ?? '', /^agent 从 1.0.0 升级/);
});

// The same step comes twice and gives one warning; a step without a tier gives none. The callback
// supplies the model that the warning names.
test('steps whose model is not good enough are named once', () => {
  const { modelTiers } = open();
  const step = { name: '写周报', config: { modelTier: 'writing' } };
  const warnings = modelTiers.tierWarningsForWorkflow([step, step, { name: '其他' }], () => 'plain');
  assert.equal(warnings.length, 1);
  assert.match(warnings[0] ?? '', /^「写周报」当前模型 plain 还没做过/);
});

/**
 * One worker key for deepseek and one default brain at openai: the cases below depend on just
 * these two.
 */
const appConfig = {
  workerApiKeys: { deepseek: 'sk' },
  brain: { profiles: { default: { provider: 'openai', model: 'gpt-6-luna', apiKey: 'k' } } },
};
// The brain's model counts with and without its provider in front. Any model name will do at
// deepseek, because there is a key for it, while zhipu has none. `proven` has neither provider nor
// key; the record of its check is enough.
for (const [model, isAvailable] of [
  ['gpt-6-luna', true],
  ['openai/gpt-6-luna', true],
  ['deepseek/anything', true],
  ['zhipu/glm-5.4', false],
  ['unheard-of', false],
  ['proven', true],
] as const) {
  test(`${model} ${isAvailable ? 'can' : 'cannot'} be called here`, () => {
    const modelRegistry = new ModelRegistry(appConfig);
    const needs = {
      appConfig,
      modelRegistry,
      // Resolved from the same settings that the registry got, so both speak of the same brain.
      resolveBrainForRole: (roleId: string) => resolveEffectiveBrain(appConfig, roleId),
    };
    assert.equal(modelAvailableHere(needs, model, [checked('proven', 1, 1)]), isAvailable);
  });
}

/** Models answer through the runtime service's route; `down` names one that doesn't. */
function asking(modelTiers: ModelTiers, down = '') {
  // Undefined stands in this list when the question named no model and the usual one was to
  // answer.
  const asked: (string | undefined)[] = [];
  const used: string[] = [];
  const modelCalls: LlmNeeds = {
    appConfig,
    log: silentLog,
    // The brain is worked out for each call, and so is the tier's model below, so a tier changed
    // between two questions takes effect at the next one.
    resolveBrainForRole: (roleId) => resolveEffectiveBrain(appConfig, roleId),
    applyModelOverride: (brain) => brain,
    // No agent session is offered, so questions end up at the bridge below unless a test puts its
    // own provider here.
    resolveSessionProvider: () => undefined,
    tierModel: (tier) => modelTiers.tierModel(tier),
    tokenTracker: { record: ({ model, tokensIn }) => used.push(`${model}: ${tokensIn}`) },
    yelvoApiBridge: {
      async chatCompletionsForText({ model }) {
        // Noted before the failure is thrown, so attempts at the model that is down are seen as
        // well.
        asked.push(model);
        if (model === down) throw new Error('busy');
        return 'yes';
      },
      async deleteConversation() {},
    },
  };
  return { asked, used, modelCalls };
}
/** An agent whose model knows all answers. */
const goodModel: ReturnType<LlmNeeds['resolveSessionProvider']> = {
  // Plays just as much of a session as a check needs: the prompt goes in, and the answer comes
  // back through the `complete` event.
  create() {
    const hearers = new Map<string, (payload: never) => void>();
    return {
      async sendMessage(prompt) {
        // Called within `sendMessage`, before its promise settles. Whoever wants the answer must
        // have registered first, or it is lost.
        hearers.get('complete')?.({ finalMessage: modelCheckReply(asRequest(prompt)) } as never);
      },
      closeAndWait: async () => {},
      respondToPermission: () => true,
      getCompletionStats: () => undefined,
      // Keeps one hearer per event, so a second one replaces the first, and the function to stop
      // hearing does nothing.
      on: (event: string, hear: (payload: never) => void) => {
        hearers.set(event, hear);
        return () => {};
      },
    };
  },
  close: () => {},
};
const small = { purpose: 'test', via: 'agent-api', tier: 'economy', prompt: '0123456789' } as const;

// Three questions make four attempts. Without a tier model the name is left open; `openai/small`
// is asked as `small`, without its provider; `tiny` fails and the usual model is asked after it.
// The failed attempt is not counted, so there are three counts for four attempts.
test("a small question goes to its tier's model and is counted; the usual model answers when that one can't", async () => {
  const { modelTiers } = open();
  const { asked, modelCalls, used } = asking(modelTiers, 'tiny');
  await llmOnce(modelCalls, small);
  modelTiers.setTierAssignment('economy', { primary: 'openai/small' });
  await llmOnce(modelCalls, small);
  modelTiers.setTierAssignment('economy', { primary: 'tiny' });
  assert.equal(await llmOnce(modelCalls, small), 'yes');
  assert.deepEqual(asked, [undefined, 'small', 'tiny', undefined]);
  assert.deepEqual(used, ['gpt-6-luna: 6', 'small: 6', 'gpt-6-luna: 6']);
});

// The part before the slash names the channel, whose key and address come from the settings; only
// `tiny` is sent on as the model. The server is closed when the test ends, also when an assertion
// fails.
test("a tier's model at another provider is asked there, with its own key", async () => {
  const { modelTiers } = open();
  await using server = await startModelServer([
    { status: 200, body: { choices: [{ message: { content: 'small' } }] } },
  ]);
  const channel = 'custom:0123abcd';
  const { asked, modelCalls } = asking(modelTiers);
  const settings = {
    ...appConfig,
    customLlmChannels: { [channel]: { name: 'Office' } },
    workerApiKeys: { [channel]: 'sk-office' },
    workerBaseUrls: { [channel]: server.address },
  };
  modelTiers.setTierAssignment('economy', { primary: `${channel}/tiny` });
  const question = { ...small, plainCompletion: true };
  assert.equal(await llmOnce({ ...modelCalls, appConfig: settings }, question), 'small');
  assert.deepEqual([server.headers[0]?.authorization, server.requests[0]?.model], ['Bearer sk-office', 'tiny']);
  // Nothing went through the bridge, so the answer can't have come from the usual model.
  assert.deepEqual(asked, []);
});

// An unknown tier is turned down, and spaces around a model's name are cut off. `a` is pinned
// before `good` passes its checks; once the pin is taken away without naming a model, the choice
// falls to `good`.
test('a person chooses a model for a tier, or leaves the choice to the checks', async () => {
  const { modelTiers } = open();
  const { registry, ask } = openRegistry();
  registerModelTierHandlers(registry, { modelTiers, modelCalls: asking(modelTiers).modelCalls, pricePer1k: () => 1 });
  await assert.rejects(ask('MODEL_TIERS_SET', { tier: 'best', primary: 'a' }), { code: 'UNKNOWN_CHOICE' });
  const { tiers } = await ask('MODEL_TIERS_SET', { tier: 'economy', primary: ' a ', pinned: true });
  assert.deepEqual(tiers.at(-1), { tier: 'economy', name: '经济', primary: 'a', pinned: true });
  modelTiers.applyEvalResults([checked('good', 1, 1)]);
  const left = await ask('MODEL_TIERS_SET', { tier: 'economy', pinned: false });
  assert.equal(left.tiers.at(-1)?.primary, 'good');
});

// The version found is remembered even while checking is switched off. That is why the step from
// 1.0.0 to 1.1.0 isn't made up for after switching on, and why the reason given later starts from
// 1.1.0.
test('whoever wants it has models checked anew when the agent has changed', async () => {
  const { modelTiers } = open();
  const { modelCalls } = asking(modelTiers);
  let version = '1.0.0';
  // Reads `version` at each call, so the test changes the agent by setting the variable.
  const client = { get: async () => ({ version }) };
  const needs = {
    modelTiers,
    modelCalls: { ...modelCalls, resolveSessionProvider: () => goodModel },
    // No price is known here, and the model still gets its tier at the end.
    pricePer1k: () => undefined,
    yelvoApiBridge: { getClientIfReady: () => client as never },
  };
  const checks = () => modelTiers.readModelTierState().evals.map(({ model, reason }) => `${model}: ${reason}`);
  await noteModelsInUse(needs);
  version = '1.1.0';
  await noteModelsInUse(needs);
  assert.deepEqual(checks(), []);
  modelTiers.setAutoRegression(true);
  await noteModelsInUse(needs);
  assert.deepEqual(checks(), []);
  version = '1.2.0';
  await noteModelsInUse(needs);
  assert.deepEqual(checks(), ['openai/gpt-6-luna: agent 从 1.1.0 升级到 1.2.0']);
  assert.equal(modelTiers.tierModel('economy'), 'openai/gpt-6-luna');
});
