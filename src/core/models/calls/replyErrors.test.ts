/*
 * Feeds raw failures to the classifier and checks the kind and the words that people get. The
 * first table calls classifyReplyError with its own context for each row, so nothing registered
 * through adviseBy matters there. The stream frames and the failed call at the end pass no context
 * and rely on the empty default.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  classifyReplyError,
  humanizeConversationErrorFrame,
  humanizeLlmError,
  type ReplyErrorContext,
} from './replyErrors.ts';

const invalidKey = 'Error code: 401 - Incorrect API key provided';
const platform = { channelIsToken: true };

// The refinements run in order: "no idle worker" starts as busy, becomes missing without a model,
// and then credential_reentry when a saved key must be entered again. A brand's channel answers
// before them all, so its reconnect stays auth even without a sign-in.
for (const [what, failure, context, kind, message] of [
  ['no text', undefined, {}, 'other', /^$/],
  ['a text that nobody knows', 'Something odd', {}, 'other', /^Something odd$/],
  ['a refused key', invalidKey, {}, 'auth', /请到「设置 → AI 模型」检查并更新 Key/],
  ['the platform without a sign-in', invalidKey, { ...platform, loggedIn: false }, 'login_required', /尚未登录/],
  ['the platform with an old sign-in', invalidKey, platform, 'token_expired', /^登录状态已失效/],
  ['the platform without a model', 'no model configured', platform, 'missing', /填好任意一家/],
  [
    'the same, long after the sign-in',
    'no model configured',
    { ...platform, tokenExpired: true },
    'token_expired',
    /^登录已过期/,
  ],
  ['a busy agent', 'no idle worker', {}, 'busy', /请稍候几秒/],
  ['a busy agent without a model', 'no idle worker', { hasProviderConfigured: false }, 'missing', /请到「设置/],
  [
    'a key that nobody can read any more',
    'no idle worker',
    { hasProviderConfigured: false, credentialReentryProvider: ' openai ' },
    'credential_reentry',
    /^已保存的 openai API Key .*请到「设置/,
  ],
  [
    'a small context window',
    'context window of 4,096 tokens, which is below the minimum 16,384',
    {},
    'model',
    /只有 4K，低于智能体最低要求的 16K/,
  ],
  ['a missing model', 'model_not_found', {}, 'model', /^当前模型不可用/],
  ['an engine that can not start', 'spawn quorvane-agent ENOENT', platform, 'spawn_failed', /请重启应用或重新安装/],
  [
    "a brand's own channel",
    invalidKey,
    { ...platform, loggedIn: false, brandChannelFailure: () => ({ kind: 'reconnect', message: '请重新连接' }) },
    'auth',
    /^请重新连接$/,
  ],
] as const satisfies readonly (readonly [string, string | undefined, ReplyErrorContext, string, RegExp])[]) {
  test(`says what to do about ${what}`, () => {
    const found = classifyReplyError(failure, context);
    assert.equal(found.kind, kind);
    assert.match(found.message, message);
  });
}

test('an empty balance is told by its notice', () => {
  const found = classifyReplyError('HTTP 402 insufficient balance', { channelIsToken: false });
  // Compares only the fields named here; the message is matched on its own below.
  assert.partialDeepStrictEqual(found, { kind: 'quota', billing: 'thirdparty' });
  assert.match(found.message, /你自己配置的模型服务商/);
});

const told = { type: 'error', kind: 'auth', rawMessage: invalidKey };
// The raw text is the first that isn't empty: a blank raw_message gives way to message, and a
// nested raw_message wins over "Failed". When no rule knows the raw text, the frame's own message
// is shown.
for (const [what, frame, expected] of [
  ['an error', { type: 'error', raw_message: '', message: invalidKey, code: 'E' }, { ...told, code: 'E' }],
  ['an error without a type', { error: { message: 'Failed', raw_message: invalidKey } }, told],
  ['an ending with an error', { choices: [{ finish_reason: 'error' }], message: invalidKey }, told],
  ['an unknown error', { type: 'error', message: 'Odd', rawMessage: 'raw' }, { message: 'Odd', rawMessage: 'raw' }],
] as const) {
  test(`${what} in a stream gets its kind and words`, () => {
    assert.partialDeepStrictEqual(humanizeConversationErrorFrame(frame), expected);
  });
}

// An error without a type counts only if the delta has no content, and an empty string is content
// too.
for (const frame of [
  undefined,
  { type: 'token', error: { message: 'x' } },
  { error: { message: 'x' }, choices: [{ delta: { content: '' } }] },
]) {
  // Strict equality: the very same object comes back, not a copy.
  test(`${JSON.stringify(frame)} stays as it is`, () => assert.equal(humanizeConversationErrorFrame(frame), frame));
}

test('a failed call never shows a technical text', () => {
  // A failure without advice of its own gets its words from userFacingError.
  assert.match(humanizeLlmError(new TypeError('fetch failed')), /^网络连接失败/);
});
