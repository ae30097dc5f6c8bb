import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { AuthHttpError, sanitizeAuthUserMessage } from './errors.ts';
import { parseAuthJson, type RequestConfig, serviceRequests } from './request.ts';
import type { RequestLogEntry } from './requestLog.ts';

const BASE_URL = 'https://account.example';

/** Requests that are answered here, with what was sent. */
function answered(reply: () => Response | Promise<Response>, config: RequestConfig = {}) {
  const sent: { url: string; headers: Headers }[] = [];
  const { apiRequest } = serviceRequests({
    baseUrl: BASE_URL,
    fetch: async (url, init) => {
      sent.push({ url: String(url), headers: new Headers(init?.headers) });
      return reply();
    },
    ...config,
  });
  return { apiRequest, sent };
}

test('tells each service what it may know', async () => {
  const config = { appId: ' app ', brand: ' ', deviceId: 'device' };
  const { apiRequest, sent } = answered(() => Response.json({}), config);
  await apiRequest('POST', 'api/growth/survey', { bearer: 'token', body: {} });
  await apiRequest('GET', '/api/auth/me', { tokenWeb: true });
  const [main, billing] = sent;
  assert.equal(main?.url, `${BASE_URL}/api/growth/survey`);
  assert.equal(billing?.url, `${BASE_URL}/relay/api/auth/me`);
  const ofInterest = [
    'x-quorvane-app-id',
    'x-quorvane-brand',
    'x-device-id',
    'authorization',
    'x-quorvane-survey-version',
  ];
  const seen = (headers?: Headers) => ofInterest.map((name) => headers?.get(name));
  assert.deepEqual(seen(main?.headers), ['app', null, 'device', 'Bearer token', '2']);
  assert.deepEqual(seen(billing?.headers), ['app', null, null, null, null]);
});

test('sends nothing over an open connection, nor where the edition may not go', async () => {
  const open = answered(() => Response.json({}), { baseUrl: 'http://account.example' });
  await assert.rejects(open.apiRequest('GET', '/api/auth/me'), /HTTP/);
  const limited = answered(() => Response.json({}), { tokenWebPathAllowed: (path) => path === '/api/tokens' });
  await limited.apiRequest('GET', '/api/tokens', { tokenWeb: true });
  const refused = limited.apiRequest('GET', '/api/topup', { tokenWeb: true });
  await assert.rejects(refused, { code: 'TOKEN_WEB_PATH_BLOCKED' });
  assert.deepEqual([open.sent.length, limited.sent.length], [0, 1]);
});

test('a service that never answers runs into the time limit, and the trace says so', async () => {
  const { apiRequest } = serviceRequests({
    baseUrl: BASE_URL,
    fetch: (_url, init) => new Promise((_, reject) => init?.signal?.addEventListener('abort', reject)),
  });
  const entries: RequestLogEntry[] = [];
  const onRequestLog = (entry: RequestLogEntry) => entries.push(entry);
  const stalled = apiRequest('GET', '/x', { timeoutMs: 10, traceId: 'trace', onRequestLog });
  // The time limit alone keeps no process alive.
  const awake = setInterval(() => {}, 1000);
  await assert.rejects(stalled, { code: 'AUTH_REQUEST_TIMEOUT' });
  clearInterval(awake);
  assert.deepEqual(
    entries.map(({ outcome, code }) => [outcome, code]),
    [
      ['start', undefined],
      ['error', 'AUTH_REQUEST_TIMEOUT'],
    ],
  );
});

for (const [status, reply, failure] of [
  [302, '{"ok":true}', { status: 302, code: 'AUTH_REDIRECT_BLOCKED' }],
  [502, '<html>Bad gateway</html>', { message: 'HTTP 502 (响应非 JSON)', bodySnippet: '<html>Bad gateway</html>' }],
  [400, '{"message":"太短","code":"SHORT"}', { message: '太短', code: 'SHORT' }],
  [400, '{"error":"太短","code":7}', { message: '太短', code: undefined }],
  [410, '', { message: 'HTTP 410' }],
  [200, 'OK', { message: '响应解析失败，请稍后重试' }],
] as const) {
  test(`a reply ${status} "${reply}" is a failure`, (t: TestContext) => {
    t.mock.method(console, 'warn', () => {});
    assert.throws(() => parseAuthJson(status, reply), failure);
  });
}

test('an id that no number can hold stays exact', () => {
  const reply = '{"id":1234567890123456781,"age":30,"rate":0.5}';
  assert.deepEqual(parseAuthJson(200, reply), { id: '1234567890123456781', age: 30, rate: 0.5 });
});

test('an empty reply is an empty record', () => assert.deepEqual(parseAuthJson(204, ''), {}));

for (const [error, shown] of [
  [new AuthHttpError(401, 'jwt expired'), '登录已过期，请重新登录'],
  [new AuthHttpError(502, 'HTTP 502 (响应非 JSON)'), '服务暂时不可用，请稍后重试'],
  [new AuthHttpError(400, '验证码不正确'), '验证码不正确'],
  [new Error('connect ETIMEDOUT 1.2.3.4'), '请求超时，请稍后重试'],
  [new TypeError('fetch failed'), '网络连接失败，请检查网络后重试'],
  [new Error('ENOENT: no such file'), 'fallback'],
  [new Error('SyntaxError: Unexpected token'), 'fallback'],
  [new Error('HTTP 418'), 'fallback'],
  [new Error('C:\\Users\\me'), 'fallback'],
  [undefined, 'fallback'],
] as const) {
  test(`people read "${shown}" for ${error}`, () => assert.equal(sanitizeAuthUserMessage(error, 'fallback'), shown));
}
