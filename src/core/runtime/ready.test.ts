import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { ensureReadyForDataQuery, ensureReadyOrThrow } from './ready.ts';
import type { YelvoApiStatus } from './service.ts';

const serviceThatIs = (status: YelvoApiStatus) => ({
  getStatus: () => status,
  getBaseUrl: () => 'http://127.0.0.1:1',
  getBearerToken: () => 'token',
});

// Without a status there is no service at all. `unavailable` has no sentence of its own and gets
// the general one.
for (const [status, code, message] of [
  [undefined, 'YELVO_API_NOT_INITIALIZED', 'AI 工具箱服务暂未启用'],
  ['starting', 'YELVO_API_STARTING', 'AI 工具箱正在启动中，请稍候再试'],
  ['crashed', 'YELVO_API_CRASHED', 'AI 工具箱服务异常退出，正在尝试恢复'],
  ['unavailable', 'YELVO_API_UNAVAILABLE', 'AI 工具箱暂不可用，请稍后重试'],
] as const) {
  test(`a command hears ${code} while there is no service to talk to`, () => {
    const service = status && serviceThatIs(status);
    assert.throws(() => ensureReadyOrThrow(service, 'test', silentLog), { code, message });
    const bracketed = { message: new RegExp(`^\\[${code}\\]`) };
    assert.throws(() => ensureReadyForDataQuery(service, 'test', silentLog), bracketed);
  });
}

test('a command gets its client from a service that is ready', () => {
  assert.ok(ensureReadyOrThrow(serviceThatIs('ready'), 'test', silentLog));
});
