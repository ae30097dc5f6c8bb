/*
 * Runs the bridge against a prepared runtime service and a local cloud server. The service's
 * answers are looked up by method and path and may be changed during a test, while the requests
 * are recorded in order, so tests check both what a call returns and what was sent for it. The
 * cloud server stands behind the custom channel, which is asked without the service; its calls
 * therefore don't show up among the recorded requests. The folder and the server are shared, the
 * rest is made anew by openBridge.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { startCloud } from '../../../../cloud/server.ts';
import { silentLog } from '../../../base/log/log.ts';
import { upsertQuorvaneConfigModelDict } from '../agentHome/modelBlock.ts';
import { YelvoApiBridge } from './bridge.ts';
import type { RuntimeClient } from './connection.ts';

const folder = mkdtempSync(join(tmpdir(), 'bridge-'));
const cloud = await startCloud({ folder: join(folder, 'cloud'), port: 0, control: true });
// The server keeps its data within the folder, so it is closed before the folder is removed.
after(async () => {
  await cloud.close();
  rmSync(folder, { recursive: true, force: true });
});

type Answers = Record<string, unknown>;
/**
 * Carries a status and a detail, which the bridge reads to choose between another way, a later try
 * and giving up.
 */
const refusal = (status: number, detail = '') => Object.assign(new Error(detail), { status, detail });
const messages = [{ role: 'user', content: 'Well?' }] as const;
/**
 * The address in the settings and the one in use are given separately: when they differ, the
 * service answers from another channel than the one configured.
 */
const providers = (saved: string, used: string) => ({
  active: { provider: 'custom', base_url: used },
  configured: { custom: { base_url: saved } },
});
/**
 * A closing slash and capitals in scheme don't make another address, so this pair counts as one
 * channel.
 */
const same = providers('https://a.example/', 'HTTPS://a.example');

/** A service that gives prepared answers; an error among them is thrown. */
function openBridge(answers: Answers = {}) {
  // A home for each bridge keeps the model settings that one test writes away from the others.
  const home = mkdtempSync(join(folder, 'home-'));
  const service = { status: 'ready' };
  const sent: unknown[][] = [];
  const answer = async (...request: readonly [method: string, path: string, body?: unknown]) => {
    sent.push([...request]);
    // A request without a prepared answer fails with 404. For a deletion that means the
    // conversation is gone, so such ids leave the queue without being prepared one by one.
    const found = answers[`${request[0]} ${request[1]}`] ?? refusal(404);
    if (found instanceof Error) throw found;
    return found;
  };
  const client: RuntimeClient = {
    get: (path) => answer('GET', path),
    getRaw: (path) => answer('GET', path),
    post: (path, body) => answer('POST', path, body),
    put: (path, body) => answer('PUT', path, body),
    delete: (path) => answer('DELETE', path),
  };
  const passedOn: string[][] = [];
  const bridge = new YelvoApiBridge({
    service: () => ({ getStatus: () => service.status, getBaseUrl: () => '', getBearerToken: () => '' }),
    connect: () => client,
    agentHome: () => home,
    sendReminderViaAgent: async (...reminder) => {
      // The first argument is left out, which leaves platform, chat and text to compare.
      passedOn.push(reminder.slice(1));
    },
    log: silentLog,
  });
  // Writes the channel into the settings in this bridge's home, where the direct way reads it at
  // the time of the call. A second call with another key therefore takes effect at once.
  const useCustomChannel = (apiKey = cloud.apiKey) =>
    upsertQuorvaneConfigModelDict(home, {
      defaultName: 'quorvane-pro',
      provider: 'custom',
      baseUrl: `${cloud.url}/relay/v1`,
      apiKey,
    });
  return { bridge, service, sent, passedOn, answers, useCustomChannel };
}

test('while the service is not ready, each call says so in its way and nothing is sent', async () => {
  const { bridge, service, sent } = openBridge();
  service.status = 'starting';
  // With no text behind the code, the space after the bracket is trimmed; the pattern's end checks
  // that.
  await assert.rejects(bridge.chatCompletionsForText({ messages }), /^CodedError: \[YELVO_API_STARTING\]$/);
  await assert.rejects(bridge.getAgentDefaultProvider(), { code: 'YELVO_API_STARTING' });
  assert.equal(await bridge.activeProvider(), undefined);
  assert.deepEqual(await bridge.getUsableModels(), []);
  assert.equal(await bridge.reloadSessionAgent('s1'), false);
  assert.equal(await bridge.waitReady(5), false);
  assert.deepEqual(sent, []);
});

test("a completion without a provider is the agent's own, whose name is asked once until the settings change", async () => {
  const reply = { choices: [{ message: { content: 'Yes' } }] };
  const { bridge, sent } = openBridge({ 'GET /v1/models/providers': same, 'POST /v1/chat/completions': reply });
  const options = { messages, provider: 'default', jsonObject: true, maxTokens: 9.5 };
  // Both start before the providers are known, yet one request for them has to serve both.
  const replies = await Promise.all([bridge.chatCompletionsForText(options), bridge.chatCompletionsForText(options)]);
  assert.deepEqual(replies, ['Yes', 'Yes']);
  const format = { response_format: { type: 'json_object' }, max_tokens: 9 };
  // The strict comparison tells a key with undefined from a missing one, so temperature must be
  // listed. The limit of 9.5 goes out as 9.
  const body = { provider: 'custom', messages, stream: false, temperature: undefined, ...format };
  assert.deepEqual(sent, [
    ['GET', '/v1/models/providers'],
    ['POST', '/v1/chat/completions', body],
    ['POST', '/v1/chat/completions', body],
  ]);
  bridge.invalidateProvidersCache();
  assert.equal(await bridge.activeProvider(), 'custom');
  // Three requests from before and one new look at the providers.
  assert.equal(sent.length, 4);
});

test('a failed look at the providers is not kept', async () => {
  const { bridge, answers } = openBridge({ 'GET /v1/models/providers': refusal(500) });
  await assert.rejects(bridge.getAgentDefaultProvider(), { status: 500 });
  // Nothing is invalidated between these two calls: the second must ask again by itself, or it
  // would repeat the 500.
  answers['GET /v1/models/providers'] = { active: { provider: ' ' } };
  await assert.rejects(bridge.getAgentDefaultProvider(), { code: 'YELVO_API_NO_PROVIDER' });
  answers['GET /v1/models/providers'] = same;
  bridge.invalidateProvidersCache();
  assert.equal(await bridge.getAgentDefaultProvider(), 'custom');
});

// 503 says that the service couldn't reach the model, so the channel may still answer. 400 is a
// refusal of the question itself and comes back to the caller unchanged.
for (const [status, isAsked] of [
  [503, true],
  [400, false],
] as const) {
  test(`after ${status} of the service, the custom channel is ${isAsked ? '' : 'not '}asked directly`, async () => {
    const answers = { 'GET /v1/models/providers': same, 'POST /v1/chat/completions': refusal(status) };
    const { bridge, useCustomChannel } = openBridge(answers);
    useCustomChannel();
    const reply = bridge.chatCompletionsForText({ messages });
    if (isAsked) assert.ok(await reply);
    else await assert.rejects(reply, { status });
  });
}

test('a channel that the service confuses with another one is only ever asked directly', async () => {
  const { bridge, sent, useCustomChannel } = openBridge({
    'GET /v1/models/providers': providers('https://a.example', 'https://b.example'),
  });
  useCustomChannel();
  assert.ok(await bridge.chatCompletionsForText({ messages }));
  // No name is given here, since a call by that name would end up at the other address.
  assert.equal(await bridge.activeProvider(), undefined);
  useCustomChannel('wrong-key');
  await assert.rejects(bridge.chatCompletionsForText({ messages }), {
    status: 502,
    detail: 'default model endpoint did not answer',
  });
  // The one request is the look at the providers, whose result served the later calls too. No
  // completion was sent to the service, not even after the channel had refused the wrong key.
  assert.equal(sent.length, 1);
});

test('usable models come from both lists, each once', async () => {
  const { bridge } = openBridge({
    'GET /v1/chat/providers': {
      providers: [
        { slug: 'deepseek', models: ['deepseek-chat', { id: 'vendor/x' }] },
        { name: 'openai', configured: false, models: ['gpt'] },
      ],
    },
    'GET /v1/models/catalog': {
      models: [
        { id: 'deepseek-chat', provider: 'deepseek' },
        { id: 'r1', providers: ['openai', 'deepseek'] },
        { id: 'gpt', provider: 'openai' },
        'nobody-serves-it',
      ],
    },
  });
  // An id that has a slash already gets no provider in front. gpt is missing because openai isn't
  // configured, r1 goes to the provider that is, and a model without a provider is left out.
  assert.deepEqual(await bridge.getUsableModels(), ['deepseek/deepseek-chat', 'vendor/x', 'deepseek/r1']);
});

test('deletions wait for the service, are repeated after a failure, and the oldest of too many goes', async () => {
  const { bridge, service, sent, answers } = openBridge({ 'DELETE /v1/chat/conversation/c%2F4999': refusal(500) });
  service.status = 'crashed';
  // These are 5001 ids for 5000 places, so c/-1, the oldest, is dropped. Nothing is sent yet.
  for (let index = -1; index < 5000; index++) await bridge.deleteConversation(`c/${index}`);
  service.status = 'ready';
  // An empty id adds nothing to the queue but still sends what waits there. The first one out is
  // then c/0, with its slash encoded.
  await bridge.deleteConversation('');
  assert.deepEqual([sent.length, sent[0]?.[1]], [5000, '/v1/chat/conversation/c%2F0']);
  answers['DELETE /v1/chat/conversation/c%2F4999'] = {};
  await bridge.warmProvidersCache();
  await bridge.deleteConversation('');
  // 5000 from the first round and one repetition of c/4999. The last call sends none, because that
  // id had left the queue by then.
  assert.equal(sent.filter(([method]) => method === 'DELETE').length, 5001);
});

test("a reminder reaches a platform's default chat, if need be through the agent", async () => {
  const binding = { 'GET /v1/platform/bindings/whatsapp': { home_channel: 'family' } };
  const { bridge, sent, passedOn, answers } = openBridge({ ...binding, 'POST /acp/cluster': { status: 'ok' } });
  // The binding is looked up, and the message sent, under "whatsapp", without the ending.
  await bridge.sendReminder('whatsapp_personal', 'Tea!');
  const params = { platform: 'whatsapp', chat_id: 'family', content: 'Tea!' };
  assert.deepEqual(sent.at(-1), ['POST', '/acp/cluster', { verb: 'platform.send', params }]);
  // The detail matters here: it says that the platform isn't running in the service, and the agent
  // takes over with the same chat and text.
  answers['POST /acp/cluster'] = refusal(503, 'platform_runtime_not_ready: whatsapp');
  await bridge.sendReminder('whatsapp', 'Tea!');
  assert.deepEqual(passedOn, [['whatsapp', 'family', 'Tea!']]);
  // The outer status is ok, but the inner result isn't. This has to fail with the inner message
  // instead of passing for a delivery.
  answers['POST /acp/cluster'] = { status: 'ok', data: { ok: false, error: 'Chat is gone' } };
  await assert.rejects(bridge.sendReminder('whatsapp', 'Tea!'), /Chat is gone/);
  answers['GET /v1/platform/bindings/slack'] = {};
  await assert.rejects(bridge.sendReminder('slack', 'Tea!'), /尚未设置默认接收位置/);
  await assert.rejects(bridge.sendReminder('Slack/../x', 'Tea!'), { code: 'REMINDER_CHANNEL_INVALID' });
});
