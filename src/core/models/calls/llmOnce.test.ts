/*
 * Asks questions through llmOnce and its helpers and checks which way they go, what is sent, what
 * is counted and how failures are worded. A local cloud server plays the providers: `control`
 * tells it over HTTP what to reply, and `lastRequest` reads back what reached it. The runtime
 * service is a stub that collects its questions in `asked`. The server and that list are shared by
 * all tests, so what one test sets must be gone before the next.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, afterEach, test } from 'node:test';
import { startCloud } from '../../../../cloud/server.ts';
import { silentLog } from '../../../base/log/log.ts';
import type { TokenUse } from '../../../bridge/requests/usage.ts';
import type { AppConfig } from '../../accounts/appConfig.ts';
import { ModelRegistry } from '../catalog/registry.ts';
import type { TextCompletion } from '../runtimeBridge/completions.ts';
import { resolveEffectiveBrain } from '../settings/brain.ts';
import { isTransientChannelError } from './channelError.ts';
import { directCompletion } from './directCompletion.ts';
import { crossProviderTarget, type LlmNeeds, type LlmOnceRequest, llmOnce, messagesOf } from './llmOnce.ts';
import type { CompletionUsage } from './usage.ts';

const folder = mkdtempSync(join(tmpdir(), 'calls-'));
const cloud = await startCloud({ folder, port: 0, control: true });
after(async () => {
  await cloud.close();
  rmSync(folder, { recursive: true, force: true });
});
/**
 * The body is left out when none is given, because fetch refuses a GET that has one.
 */
const control = (path: string, body?: object, method = 'POST') =>
  fetch(`${cloud.url}/_cloud/${path}`, { method, ...(body && { body: JSON.stringify(body) }) });
// Runs after a failed test too, so its scenario can't spoil the following ones.
afterEach(() => control('scenario', {}, 'DELETE'));

async function lastRequest() {
  // biome-ignore lint/suspicious/noExplicitAny: requests are compared, not used
  const requests = (await (await control('requests', undefined, 'GET')).json()) as any;
  return requests.at(-1).body;
}

const baseUrl = `${cloud.url}/relay/v1`;
/**
 * The default provider is openai, so deepseek and the custom channel count as other providers and
 * can be asked directly. The slashes behind the deepseek address check that a sloppily typed one
 * still works.
 */
const appConfig: AppConfig = {
  brain: { profiles: { default: { provider: 'openai', model: 'gpt-5.2', apiKey: 'k', baseUrl: 'https://a.example' } } },
  workerApiKeys: { deepseek: cloud.apiKey, 'custom:0123abcd': cloud.apiKey, qianwen: 'wrong' },
  workerBaseUrls: { deepseek: `${baseUrl}//`, 'custom:0123abcd': baseUrl, qianwen: baseUrl },
  customLlmChannels: { 'custom:0123abcd': { name: '公司通道' } },
};

const asked: TextCompletion[] = [];
/**
 * There is no engine and no token tracker here: a question left to the agent fails, and nothing is
 * counted unless a test adds a tracker.
 */
const needs: LlmNeeds = {
  appConfig,
  log: silentLog,
  modelRegistry: new ModelRegistry(appConfig),
  resolveBrainForRole: (roleId) => resolveEffectiveBrain(appConfig, roleId),
  applyModelOverride: (brain) => brain,
  resolveSessionProvider: () => undefined,
  yelvoApiBridge: {
    chatCompletionsForText: async (options) => {
      asked.push(options);
      return 'from the service';
    },
    deleteConversation: async () => {},
  },
};
const direct = {
  purpose: 'test',
  plainCompletion: true,
  provider: 'deepseek',
  model: 'deepseek/deepseek-chat',
} as const;

test('a plain completion of another provider goes straight there, with the key that is stored for it', async () => {
  await control('replies', { replies: [{ text: 'Four.' }] });
  const usage: CompletionUsage[] = [];
  const request = {
    ...direct,
    systemPrompt: 'Count',
    prompt: '2+2?',
    // With an onUsage of its own, the request is passed on as it is and llmOnce records nothing
    // itself.
    onUsage: (used: CompletionUsage) => usage.push(used),
  };
  assert.equal(await llmOnce(needs, request), 'Four.');
  assert.ok(usage[0]?.completionTokens);
  // The whole body is compared, so an extra field fails as well. The provider's prefix is gone
  // from the model, and 0.4 is the temperature used when the request names none.
  assert.deepEqual(await lastRequest(), {
    model: 'deepseek-chat',
    temperature: 0.4,
    stream: false,
    messages: [
      { role: 'system', content: 'Count' },
      { role: 'user', content: '2+2?' },
    ],
  });
});

test('what an answer took counts under the name in the settings, also when it was of no use', async () => {
  const paid: unknown[] = [];
  const tokenTracker = {
    record: ({ model, tokensIn, tokensOut }: TokenUse) => paid.push([model, tokensIn, tokensOut]),
  };
  // The blank reply makes llmOnce reject, which the catch swallows, but its usage was reported
  // before that and must still be recorded.
  for (const content of ['Four.', ' ']) {
    const usage = { prompt_tokens: 9, completion_tokens: 2 };
    await control('scenario', { reply: { model: 'DeepSeek-V9', choices: [{ message: { content } }], usage } });
    await llmOnce({ ...needs, tokenTracker }, { ...direct, prompt: '2+2?' }).catch(() => {});
  }
  await control('scenario', {}, 'DELETE');
  // This failure brings neither a reply nor any usage, so it must add no record.
  await control('scenario', { name: 'server-error' });
  await llmOnce({ ...needs, tokenTracker }, { ...direct, prompt: '2+2?' }).catch(() => {});
  // Two records for three calls, both under "deepseek-chat" although the server called its model
  // "DeepSeek-V9".
  assert.deepEqual(paid, Array(2).fill(['deepseek-chat', 9, 2]));
});

test('Anthropic gets system texts where it takes them', async () => {
  await control('replies', { replies: [{ text: 'Hello' }] });
  const messages = [
    { role: 'system', content: 'Greet' },
    { role: 'user', content: 'Hi' },
  ] as const;
  // Calls directCompletion without llmOnce, so no default temperature is filled in and none may
  // show up in the request.
  const credential = { provider: 'anthropic', baseUrl: `${cloud.url}/relay`, apiKey: cloud.apiKey };
  assert.equal(await directCompletion(credential, { model: 'claude', messages, timeoutMs: 60_000 }), 'Hello');
  // The system text moves out of the messages into a field of its own, and max_tokens is sent
  // although the caller gave none.
  const sent = { model: 'claude', max_tokens: 4096, system: 'Greet', messages: [{ role: 'user', content: 'Hi' }] };
  assert.deepEqual(await lastRequest(), sent);
});

// Each row holds what the server does, the wording expected, and whether the failure counts as
// transient. The 400 that mentions 余额 (balance) must still read as a refused request, not as an
// empty balance. A blank reply comes with a good status and is an error all the same, but not a
// transient one.
for (const [scenario, message, passes] of [
  [{ name: 'invalid-key' }, /拒绝了 Key（Incorrect API key provided）/, false],
  [{ name: 'balance-used-up' }, /Orvel不足/, false],
  [{ name: 'model-not-found' }, /没有模型 deepseek-chat，请/, false],
  [{ name: 'rate-limit' }, /被限流了/, true],
  [{ name: 'server-error' }, /暂时用不了：.*（The server had an error/, true],
  [{ status: 400, reply: { error: 'no such field' } }, /不接受这次请求.*（no such field）/, false],
  [{ status: 400, reply: { error: 'no table 客户余额' } }, /不接受这次请求/, false],
  [{ status: 502, reply: {} }, /暂时用不了.*（{}）/, true],
  [{ reply: { choices: [{ message: { content: ' \n' } }] } }, /模型 deepseek-chat 没有返回内容/, false],
] as const) {
  test(`${JSON.stringify(scenario)} is explained in one sentence`, async () => {
    await control('scenario', scenario);
    // The error is turned into a value so that both its text and its kind can be checked; a reply
    // that came through would fail the match.
    const failure: unknown = await llmOnce(needs, { ...direct, prompt: 'Hi' }).catch((error) => error);
    assert.match(String(failure), message);
    assert.equal(isTransientChannelError(failure), passes);
  });
}

test('whoever gives up a question ends the request to the provider, too', async () => {
  const [arrived, ended] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  // Never answers, so the request stays open until the caller drops it; the close event of the
  // response shows that it did.
  const server = createServer((_, response) => {
    response.on('close', ended.resolve);
    arrived.resolve();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  const settings = { ...appConfig, workerBaseUrls: { deepseek: `http://127.0.0.1:${port}` } };
  const controller = new AbortController();
  const request = { ...direct, prompt: 'Hi', signal: controller.signal };
  // Not awaited yet: the rejection comes only after the abort below, and waiting here would block
  // it.
  const failure = assert.rejects(llmOnce({ ...needs, appConfig: settings }, request), { message: 'Enough' });
  // Aborting before the request has arrived could leave the server with nothing to close, and
  // `ended` would then never resolve.
  await arrived.promise;
  controller.abort(new Error('Enough'));
  // The caller must get the reason it gave, "Enough", rather than a timeout, and the connection
  // must end as well.
  await Promise.all([failure, ended.promise]);
  server.close();
});

test('a provider that takes too long, has no key or no address is named', async () => {
  await control('scenario', { name: 'stalled-stream' });
  // The 100 ms run out while the server stalls; nobody aborted a signal, so this reads as a
  // timeout.
  await assert.rejects(llmOnce(needs, { ...direct, prompt: 'Hi', timeoutMs: 100 }), { code: 'ONESHOT_TIMEOUT' });
  // The address is checked before the key, so a complaint about the key means that zhipu has an
  // address without being given one in the settings. For "lan" the check already stops at the
  // address.
  await assert.rejects(llmOnce(needs, { ...direct, provider: 'zhipu' }), /还没有可用的 Key/);
  await assert.rejects(llmOnce(needs, { ...direct, provider: 'lan' }), /没有接口地址/);
  // Nothing is expected to listen on this port. The message names the channel as the settings call
  // it, 公司通道, not by its id.
  const nowhere = { ...appConfig, workerBaseUrls: { 'custom:0123abcd': 'http://127.0.0.1:54321' } };
  const question = { ...direct, provider: 'custom:0123abcd', model: 'm', prompt: 'Hi' };
  await assert.rejects(llmOnce({ ...needs, appConfig: nowhere }, question), {
    kind: 'network',
    message: '通道「公司通道」没有响应，请检查它的接口地址',
  });
});

// A target is written as provider and model with a space between; undefined means that no direct
// way was found. Of "custom:0123abcd/Qwen/Qwen3-32B" only the channel is split off, and the rest
// keeps its slash. "Qwen" alone is no known provider, so that name stays whole and no provider is
// found.
for (const [what, request, target] of [
  ['another provider in front of the model', { model: 'deepseek/deepseek-chat' }, 'deepseek deepseek-chat'],
  ['a custom channel in front', { model: 'custom:0123abcd/Qwen/Qwen3-32B' }, 'custom:0123abcd Qwen/Qwen3-32B'],
  ["a maker's name in front", { model: 'Qwen/Qwen3-32B' }, undefined],
  ['the default provider', { provider: 'openai', model: 'gpt-5.2' }, undefined],
  ['a key of its own', { ...direct, credential: { provider: 'deepseek', apiKey: 'k' } }, undefined],
  ['tools', { ...direct, plainCompletion: false }, undefined],
  ["Anthropic's own address", { model: 'anthropic/claude-sonnet-5-5' }, undefined],
] as const) {
  test(`${what}: ${target ? 'asked directly' : 'left to the agent'}`, () => {
    // The row is spread last, so that the one about tools can set plainCompletion back to false.
    const found = crossProviderTarget(needs, { purpose: 'test', plainCompletion: true, ...request });
    assert.equal(found && `${found.provider} ${found.model}`, target);
  });
}

test('the runtime service gets a question that fits, with the language of the reply', async () => {
  // No model is named, so the budget is that of the usual brain, which 300,000 characters exceed.
  const request: LlmOnceRequest = {
    purpose: 'test',
    via: 'agent-api',
    messages: [{ role: 'user', content: '长'.repeat(300_000) }],
    responseLocale: 'en-US',
    maxTokens: 400,
  };
  assert.equal(await llmOnce(needs, request), 'from the service');
  // Takes the first question ever collected, so an earlier test that used the runtime service
  // would break this one.
  const [{ messages = [], maxTokens } = {}] = asked;
  assert.equal(maxTokens, 400);
  // Without a system text the directive becomes a message of its own in front, which moves the
  // user's text to second place, where it must arrive shortened.
  assert.match(messages[0]?.content ?? '', /response in English/);
  assert.ok((messages[1]?.content.length ?? 0) < 300_000);
});

test('the language directive follows a system text that is there', () => {
  const system = { role: 'system', content: 'Judge' } as const;
  const messages = messagesOf({ purpose: 'test', messages: [system], responseLocale: 'zh-CN' });
  // The directive joins the existing system text instead of adding a second system message.
  assert.equal(messages.length, 1);
  assert.match(messages[0]?.content ?? '', /^Judge\n\n── Response language/);
});

// Not marked as a plain completion, the question can't go straight to a provider and ends at the
// agent, which needs the engine.
test('without an engine the user reads so', () =>
  assert.rejects(llmOnce(needs, { purpose: 'test', prompt: 'Hi' }), { code: 'ENGINE_UNAVAILABLE' }));
