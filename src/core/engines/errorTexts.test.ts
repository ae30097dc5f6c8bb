/*
 * Checks the sentences people read for failed turns, failed starts and early exits, and that these
 * sentences can still be sorted by their text. Several tests feed a shown sentence back into
 * classifyError or classifyEngineStartFailure, so a new wording must keep being recognised there.
 * The patterns match the Chinese texts, which are also the keys given to t.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { classifyError } from '../../base/errors/classify.ts';
import { classifyEngineStartFailure } from '../../base/errors/engineStart.ts';
import { adviseBy } from '../models/calls/replyErrors.ts';
import { humanizeExit, humanizeFailure, humanizeSpawnError, humanizeStreamError } from './errorTexts.ts';

for (const raw of ['HTTP 401: invalid api key', 'HTTP 402 insufficient balance', 'model not found: m-1']) {
  test(`"${raw}" becomes a sentence that still tells its kind`, () => {
    for (const shown of [humanizeStreamError(raw), humanizeExit(raw)]) {
      assert.match(shown, /请/);
      assert.equal(classifyError(shown).kind, classifyError(raw).kind);
    }
  });
}

// The kind is put before the message, under another name where sorting needs one: "prompt is too
// long" is looked up as "payload too large: prompt is too long". The last message is already meant
// for people and must come through unchanged.
for (const [kind, message, shown] of [
  ['network', 'terminated: other side closed', /网络连接失败/],
  ['context_limit', 'prompt is too long', /内容太大/],
  ['server_overloaded', 'Rate limit reached', /稍等片刻/],
  ['budget_exceeded', '这一轮的时间已用完', /^这一轮的时间已用完$/],
] as const) {
  test(`"${message}" of a failed turn is told by its kind`, () => {
    assert.match(humanizeFailure({ kind, message }), shown);
  });
}

test('a service that wants a pause is not called out of order', () => {
  // Kind and message are the same both times, so the status alone decides: 429 is looked up as
  // "rate limit: slow down", 503 as "server_overloaded: slow down".
  const failure = { kind: 'server_overloaded', message: 'slow down' } as const;
  assert.match(humanizeFailure({ ...failure, status: 429 }), /过于频繁/);
  assert.match(humanizeFailure({ ...failure, status: 503 }), /不可用/);
});

test('advice goes by what is known of the model settings', () => {
  const refused = { kind: 'unauthorized', message: 'bad key' } as const;
  adviseBy(() => ({ credentialReentryProvider: 'openai' }));
  assert.match(humanizeFailure(refused), /已保存的 openai API Key/);
  adviseBy(() => {
    throw new Error('unreadable');
  });
  assert.match(humanizeFailure(refused), /无效或已失效/);
  // The advice source outlives the test, so the throwing one is replaced by one that knows
  // nothing.
  adviseBy(() => ({}));
});

test('what the agent wrote for people stays, what it wrote for engineers goes', () => {
  assert.equal(humanizeStreamError('这一轮没有正常做完，请重试'), '这一轮没有正常做完，请重试');
  const trace = 'TypeError: Cannot read properties of undefined\n    at run (/opt/agent/turn.ts:3:1)';
  assert.equal(humanizeStreamError(trace), 'AI 运行时处理出错，请重试；若反复出现，请重启应用');
  // The trace gives no usable hint about the exit, so the caller's own sentence is used.
  assert.equal(humanizeExit(trace, '它中途退出了'), '它中途退出了');
});

// ENOENT has its own sentence about missing files. EACCES gets the general one directly, since its
// usual advice concerns people's own files.
for (const [code, cause] of [
  ['ENOENT', 'missing_files'],
  ['UNKNOWN', 'crash'],
  ['EACCES', 'crash'],
] as const) {
  test(`a start that failed with ${code} is recognised by engine repair`, () => {
    const shown = humanizeSpawnError(Object.assign(new Error(`spawn /opt/quorvane ${code}`), { code }));
    assert.doesNotMatch(shown, /spawn|opt/);
    assert.equal(classifyEngineStartFailure(shown)?.cause, cause);
    assert.equal(classifyEngineStartFailure(humanizeExit(''))?.cause, 'crash');
  });
}
