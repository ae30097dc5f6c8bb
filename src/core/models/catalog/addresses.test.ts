/*
 * Checks how endpoint addresses are compared, completed, placed on or off the local network, and
 * chosen when settings are saved. Tables drive the chat addresses and the hosts; the remaining
 * tests follow single scenarios. The last one pairs DashScope keys with addresses and then looks
 * at the message for a refused key.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  chatAddress,
  codingPlanAuthErrorText,
  codingPlanBaseUrlFor,
  DASHSCOPE_CODING_PLAN_BASE_URL,
  DASHSCOPE_DEFAULT_BASE_URL,
  DASHSCOPE_TOKEN_PLAN_BASE_URL,
  isLanOrLocalBaseUrl,
  isLocalOrPrivateHost,
  isSameEndpoint,
  resolveDefaultBaseUrl,
} from './addresses.ts';

test('two addresses are the same endpoint whatever their case and closing slashes, but nothing is like nothing', () => {
  assert.equal(isSameEndpoint(' https://A.example/v1// ', 'https://a.example/v1'), true);
  assert.equal(isSameEndpoint('', ''), false);
});

// A complete chat address stays as it is, and /v1 is added for Anthropic just when the base
// doesn't end in a version.
for (const [provider, baseUrl, address] of [
  ['openai', 'https://a.example/v1//', 'https://a.example/v1/chat/completions'],
  ['custom', 'https://a.example/v1/chat/completions', 'https://a.example/v1/chat/completions'],
  ['anthropic', 'https://a.example', 'https://a.example/v1/messages'],
  ['anthropic', 'https://a.example/v1/', 'https://a.example/v1/messages'],
] as const) {
  test(`${provider} at ${baseUrl} takes messages at ${address}`, () => {
    assert.equal(chatAddress(baseUrl, provider), address);
  });
}

for (const [host, isLan, isPrivate = isLan] of [
  ['localhost:11434', true],
  ['[::1]', true],
  ['[fe80::1]', true, false],
  ['10.0.0.5', true],
  ['172.20.1.1', true],
  ['172.32.0.1', false],
  ['169.254.3.4', true, false],
  ['8.8.8.8', false],
  ['NAS.lan', true],
  ['box.home', true, false],
  ['nas', false],
  ['10.evil.example', false],
] as const) {
  test(`${host} ${isLan ? 'lies' : "doesn't lie"} on this network`, () => {
    assert.equal(isLanOrLocalBaseUrl(`http://${host}/v1`), isLan);
    assert.equal(isLocalOrPrivateHost(new URL(`http://${host}`).hostname), isPrivate);
  });
}

test('an address sent with a save wins, unless the provider changes', () => {
  const sources = { payloadBaseUrl: 'https://sent/', savedProviderBase: 'https://saved', current: 'https://current' };
  assert.equal(resolveDefaultBaseUrl(sources), 'https://sent');
  assert.equal(resolveDefaultBaseUrl({ ...sources, provChanged: true }), 'https://saved');
  // A blank address counts as missing, and with no other source the result is empty.
  assert.equal(resolveDefaultBaseUrl({ payloadBaseUrl: ' ' }), '');
});

test('a coding-plan key and its address find each other', () => {
  const [plan, plain] = [DASHSCOPE_CODING_PLAN_BASE_URL, DASHSCOPE_DEFAULT_BASE_URL];
  assert.equal(codingPlanBaseUrlFor('qianwen', 'sk-sp-1', plain), plan);
  assert.equal(codingPlanBaseUrlFor('dashscope', 'sk-1', `${plan}/`), plain);
  // An ordinary key without an address is no mismatch, so nothing is suggested.
  assert.equal(codingPlanBaseUrlFor('qianwen', 'sk-1', undefined), undefined);
  assert.equal(codingPlanBaseUrlFor('openai', 'sk-sp-1', plain), undefined);
  // Keys of both plans begin alike, so either plan's address is accepted for such a key.
  assert.equal(codingPlanBaseUrlFor('qianwen', 'sk-sp-1', DASHSCOPE_TOKEN_PLAN_BASE_URL), undefined);
  const context = { provider: 'qianwen', apiKey: 'sk-sp-1', baseUrl: plain };
  // Key and address fit by their form here, yet the key was refused, so the text names the other
  // plan's address.
  assert.match(codingPlanAuthErrorText(401, { ...context, baseUrl: plan }) ?? '', /改成 https:\/\/token-plan/);
  assert.match(codingPlanAuthErrorText(401, context) ?? '', /^认证失败\(401\)：这是百炼 Coding Plan/);
  assert.equal(codingPlanAuthErrorText(429, context), undefined);
});
