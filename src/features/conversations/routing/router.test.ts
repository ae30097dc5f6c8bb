/*
 * Runs the routing from a sentence to a decision with the shipped roles, a scripted model and a
 * decision log in a temporary folder. modelThat builds the model's side and routerWith puts it
 * into a real IntentRouter, so most tests see rules, examples, model and log work together. Reply
 * parsing, the model's time limit, matching by example, option parsing and group names are also
 * tested on their own. Log entries are written late, so a test flushes them before it reads the
 * file.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { mock, test } from 'node:test';
import { flushCoalescedWritesSync } from '../../../base/files/coalescedWrite.ts';
import { silentLog } from '../../../base/log/log.ts';
import type { AppConfig } from '../../../core/accounts/appConfig.ts';
import { ModelRegistry } from '../../../core/models/catalog/registry.ts';
import type { TextCompletion } from '../../../core/models/runtimeBridge/completions.ts';
import { resolveEffectiveBrain } from '../../../core/models/settings/brain.ts';
import { DecisionLog } from './decisionLog.ts';
import { destinationOf, STUDIO } from './destinations.ts';
import { parseSmartRouteOptions, routeGate } from './gate.ts';
import { singleRoute } from './heuristicRoute.ts';
import { type ModelRouteNeeds, parseRoute } from './modelRoute.ts';
import { ModelTier } from './modelTier.ts';
import { IntentRouter } from './router.ts';
import { SemanticMatcher } from './semanticMatcher.ts';
import { taskNameFromInput } from './taskName.ts';
import { shippedRoles } from './testing/shippedRoles.ts';

const roles = shippedRoles();
/** What the words alone leave open. */
const OPEN = 'Create a poster for the summer party';

/**
 * Only the reply and the readiness vary between tests; the rest is a fixed setup with one
 * provider. With isReady false, ModelTier falls back before it calls answers.
 */
function modelThat(answers: (asked: TextCompletion) => Promise<string>, isReady = true): ModelRouteNeeds {
  const appConfig: AppConfig = { brain: { profiles: { default: { provider: 'openai', model: 'gpt-5.2' } } } };
  return {
    appConfig,
    log: silentLog,
    modelRegistry: new ModelRegistry(appConfig),
    resolveBrainForRole: (roleId) => resolveEffectiveBrain(appConfig, roleId),
    applyModelOverride: (brain) => brain,
    resolveSessionProvider: () => undefined,
    yelvoApiBridge: {
      chatCompletionsForText: answers,
      deleteConversation: async () => {},
      activeProvider: async () => 'openai',
      isReady: () => isReady,
      waitReady: async () => isReady,
    },
  };
}

function routerWith(modelCalls: ModelRouteNeeds) {
  const folder = mkdtempSync(join(tmpdir(), 'routes-'));
  const scope = { accountPath: (...parts: readonly string[]) => join(folder, ...parts) };
  const router = new IntentRouter({ modelCalls, roles, decisions: new DecisionLog(scope) });
  // The scope is handed out so that a test can open a second log on the same folder; file is the
  // path where the entries are expected.
  return { router, scope, file: join(folder, 'intent-decisions.jsonl') };
}

// In the third row nobody is on the list, project_manager is a project manager and 7 isn't a
// string, so no member is left. In the fourth, the group of one is filled up to two with the
// general assistant.
for (const [what, reply, kind, members] of [
  ['text around the answer', 'Sure: {"kind":"single","members":["hr-partner"]} Done.', 'single', ['hr-partner']],
  ['another kind', '{"kind":"x","members":["hr-partner"]}', 'ambiguous', ['hr-partner']],
  ['unknown employees', '{"kind":"single","members":["nobody","project_manager",7]}', 'single', []],
  ['a group of one', '{"kind":"task","members":["hr-partner"]}', 'task', ['hr-partner', 'general_assistant']],
  ['no object', 'I think HR', undefined, undefined],
] as const) {
  test(`a model’s reply with ${what} is understood as far as it can be`, () => {
    const route = parseRoute(reply, roles);
    assert.deepEqual([route?.kind, route?.members], [kind, members]);
  });
}

test('a model decides what the words leave open, and never sends anybody to nobody', async () => {
  // The model's closure reads this variable at each call, so assigning a new reply changes what
  // the same router hears next.
  let reply = '{"kind":"single","members":["marketing-copywriter"],"reason":"posters"}';
  const { router } = routerWith(modelThat(async () => reply));
  const { kind, members, decidedBy } = await router.routeSmart(OPEN);
  assert.deepEqual([kind, members, decidedBy], ['single', ['marketing-copywriter'], 'model']);
  // An unsure model leaves the kind to the words, which say single here, and a single route keeps
  // only the first of its two members.
  reply = '{"kind":"ambiguous","members":["hr-partner","sales-advisor"]}';
  const unsure = await router.routeSmart(OPEN);
  assert.deepEqual([unsure.kind, unsure.members], ['single', ['hr-partner']]);
  // The unknown id is dropped, which leaves no members, so those of the words' route step in.
  reply = '{"kind":"single","members":["nobody"]}';
  assert.deepEqual((await router.routeSmart(OPEN)).members, ['general_assistant']);
  // The model wants a group, but this window accepts only single, so the first member takes it up
  // alone.
  reply = '{"kind":"task","members":["hr-partner","sales-advisor"]}';
  const without = await router.routeSmart(OPEN, { accepts: ['single'] });
  assert.deepEqual([without.kind, without.members], ['single', ['hr-partner']]);
});

test('a slow model is broken off, and rests after the second time', async () => {
  mock.timers.enable({ apis: ['setTimeout'] });
  let now = 0;
  const asked: TextCompletion[] = [];
  const model = modelThat((request) => {
    asked.push(request);
    return new Promise(() => {});
  });
  const tier = new ModelTier(model, () => now);
  const decide = async () => {
    const decision = tier.decide(OPEN, roles, singleRoute());
    // Timers are mocked but promises aren't. These turns let the tier get past its awaits and
    // reach the model before the clock moves; otherwise the deadline would strike first and asked
    // would stay too short.
    for (let step = 0; step < 20; step++) await Promise.resolve();
    mock.timers.tick(1500);
    const { tier: by, route } = await decision;
    assert.deepEqual([by, route.members], ['fallback', ['general_assistant']]);
  };
  await decide();
  await decide();
  assert.ok(asked.every(({ signal }) => signal?.aborted));
  // Two failures in a row began a rest until 180000 on the test's own clock, so this call falls
  // back without asking and asked stays at 2.
  await decide();
  assert.equal(asked.length, 2);
  // At exactly 180000 the rest is over, because the tier rests only while the time is less than
  // that.
  now += 3 * 60_000;
  await decide();
  assert.equal(asked.length, 3);
  mock.timers.reset();
});

test('without the AI service the words decide at once', async () => {
  const { router } = routerWith(modelThat(() => assert.fail(), false));
  assert.equal((await router.routeSmart(OPEN)).decidedBy, 'fallback');
  // route would wait for the service, but waitReady says false here as well, so the words answer.
  assert.equal((await router.route(OPEN)).kind, 'single');
});

// The sentences that lead on stand beside close variants that must not: a question, a refusal and
// a text to translate.
for (const [said, leads] of [
  ['做一个活动报名页面', true],
  ['怎么做一个活动报名页面？', false],
  ['不要做活动报名页面', false],
  ['翻译：做一个活动报名页面', false],
  ['build an app where customers can sign up', true],
  ['Should we build an app where customers can sign up?', false],
] as const) {
  test(`"${said}" ${leads ? 'leads to where applications are made' : 'stays in a chat'}`, () => {
    const places = [destinationOf({ address: STUDIO, name: 'Mirawen' })];
    const match = new SemanticMatcher().match(said, { classes: new Set(['single', 'task', 'page']), places });
    assert.equal(match?.targetId === STUDIO, leads);
  });
}

test('decisions are kept without secrets, and what people wanted instead stands beside them', async () => {
  const { router, scope, file } = routerWith(modelThat(async () => '{}'));
  const secret = 'sk-proj-abcdefghijklmnopqrstuvwxyz0123456789';
  const { decisionId = '' } = await router.routeSmart(`Why doesn't ${secret} of bob@example.com work?`);
  assert.equal(router.override(decisionId, 'single:hr-partner'), true);
  // Entries are gathered before they are written, so without this the file could lack the decision
  // or its override.
  flushCoalescedWritesSync();
  const kept = readFileSync(file, 'utf8');
  assert.match(kept, /"changedTo":"single:hr-partner"/);
  assert.doesNotMatch(kept, /abcdefghij|bob@/);
  // A new log on the same folder must still find the decision, so marking it can't depend on the
  // router's own instance.
  assert.equal(new DecisionLog(scope).markOverride(decisionId, 'again'), true);
  // An id that was never given out, a wish that is blank once trimmed, and an id one character
  // over the limit of 64 are all refused.
  for (const [id, wanted] of [
    ['unknown', 'x'],
    [decisionId, ' '],
    ['x'.repeat(65), 'x'],
  ] as const) {
    assert.equal(router.override(id, wanted), false);
  }
});

test('a window is only led where it can go', async () => {
  const { router, file } = routerWith(modelThat(async () => '{}'));
  const accepts = ['single', 'page'];
  assert.equal((await router.routeSmart('open settings', { accepts, enterable: ['/settings'] })).kind, 'page');
  // Settings can't be entered now, so the sentence stays with one employee, and the log's last
  // entry notes the page as the place it would have led to.
  assert.equal((await router.routeSmart('open settings', { accepts, enterable: [] })).kind, 'single');
  flushCoalescedWritesSync();
  assert.match(readFileSync(file, 'utf8').trim().split('\n').at(-1) ?? '', /"gatedFrom":"page"/);
  // Without options a gate allows single and task. Accepting page without naming a place to enter
  // leaves only single.
  const accepted = [undefined, ['page']].map((wanted) => [
    ...routeGate({ ...(wanted && { accepts: ['page'] }) }).classes,
  ]);
  assert.deepEqual(accepted, [['single', 'task'], ['single']]);
  // Unknown classes go, as do places without a leading slash or as long as 201 characters, and 12
  // rollbacks are cut to 9. Below, a fraction and an accepts that isn't a list are left out
  // altogether.
  const options = { accepts: ['x', 'task'], enterable: ['page', `/${'x'.repeat(200)}`, '/a'], rollbacks: 12 };
  assert.deepEqual(parseSmartRouteOptions(options), { accepts: ['task'], enterable: ['/a'], rollbacks: 9 });
  assert.deepEqual(parseSmartRouteOptions({ rollbacks: 2.5, accepts: 'task' }), {});
});

// A path shrinks to its file name and a web address to its host without www, while a long sentence
// is cut after a whole item and ends in an ellipsis.
for (const [said, name] of [
  ['/home/ann/offers/may.docx 整理成表格', 'may.docx 整理成表格'],
  ['Compare https://www.example.com/a/b?c=d with ours', 'Compare example.com with ours'],
  ['筹备新品发布会，文案、预算、海报、邀请函和日程都要准备好，下周五之前', '筹备新品发布会，文案、预算、海报…'],
] as const) {
  test(`a group for "${said}" is called "${name}"`, () => {
    assert.equal(taskNameFromInput(said), name);
  });
}
