import assert from 'node:assert/strict';
import { test } from 'node:test';
import { describeFailureCause, kindOfStatus, RuntimeFailure, runtimeFailureKind, sentenceFor } from './failures.ts';

const coded = (code: string, message = code) => Object.assign(new Error(message), { code });
const fetchFailed = (cause?: unknown) => new TypeError('fetch failed', { cause });

for (const [what, error, kind] of [
  ['a lost connection', fetchFailed(coded('ECONNRESET')), 'network'],
  ['a connection that nobody took', fetchFailed(new AggregateError([coded('ECONNREFUSED')])), 'network'],
  ['a silent server', fetchFailed(coded('UND_ERR_HEADERS_TIMEOUT')), 'network'],
  ['a connection cut in the middle', new TypeError('terminated'), 'network'],
  ['a certificate of somebody else', fetchFailed(coded('ERR_TLS_CERT_ALTNAME_INVALID')), 'permanent'],
  ['a certificate that nobody vouches for', fetchFailed(coded('DEPTH_ZERO_SELF_SIGNED_CERT')), 'permanent'],
  ['a full disk', coded('ENOSPC'), 'permanent'],
  ['what was judged before', new Error('x', { cause: new RuntimeFailure('integrity', 'y') }), 'integrity'],
  ['an error in our own code', new TypeError('x is undefined'), 'permanent'],
] as const) {
  test(`${what} is "${kind}"`, () => assert.equal(runtimeFailureKind(error), kind));
}

test('only refusals that may pass are worth another attempt', () => {
  assert.deepEqual([404, 401, 408, 429, 503].map(kindOfStatus), ['permanent', 'permanent', 'http', 'http', 'http']);
});

test('the log names what lies behind a failure', () => {
  const behind = coded('EAI_AGAIN', 'no address');
  assert.equal(describeFailureCause(fetchFailed(behind)), 'EAI_AGAIN no address');
  const both = new AggregateError([coded('ECONNREFUSED'), coded('ETIMEDOUT')]);
  assert.equal(describeFailureCause(fetchFailed(both)), 'ECONNREFUSED/ETIMEDOUT');
});

for (const [error, sentence] of [
  [fetchFailed(coded('ECONNRESET')), /^下载连接中断/],
  [fetchFailed(coded('CERT_NOT_YET_VALID')), /日期和时间/],
  [coded('ENOSPC', 'ENOSPC: no space left on device, write'), /^磁盘空间不足/],
  [coded('EACCES'), /^运行时文件写入失败/],
  [coded('Z_DATA_ERROR', 'incorrect header check'), /^运行时下载或安装失败/],
] as const) {
  test(`people read what ${String(error.cause ?? error)} means`, () => {
    assert.match(sentenceFor(error, 'installing'), sentence);
  });
}
