import assert from 'node:assert/strict';
import { before, test } from 'node:test';
import { IPC_META_SENTINEL } from '../../base/errors/ipcMeta.ts';
import { workedTime } from '../../base/testing/workedTime.ts';
import { tIn } from '../../base/texts/translate.ts';
import { SUPPORTED_LOCALES, type UiLocale } from '../../base/texts/uiLocale.ts';
import { registerBridgeTexts } from './dictionaries.ts';
import { type ErrorKind, TEXT } from './errorKinds.ts';
import { localizeIpcErrorForLocale, safeIpcError, stripIpcErrorEnvelope } from './errorText.ts';

before(registerBridgeTexts);

const envelope = "Error invoking remote method 'auth:login': ";

for (const [raw, inner] of [
  [`${envelope}Error: [AUTH_REQUIRED] 请先登录`, '[AUTH_REQUIRED] 请先登录'],
  [`Uncaught (in promise) AxiosError: Error occurred in handler for "a:b": TypeError: 坏了`, '坏了'],
  [`出错了\n${IPC_META_SENTINEL}{"channel":"a:b"}`, '出错了'],
  ['保存失败\r\n   at save (store.ts:1:2)\n第三行', '保存失败'],
  ['第一行\n第二行', '第一行\n第二行'],
  ['Error: '.repeat(10), 'Error: Error:'],
  [new Error('  磁盘已满 '), '磁盘已满'],
  [undefined, ''],
  [new Error(''), ''],
  [{ message: 5 }, '[object Object]'],
] as const) {
  test(`inside ${JSON.stringify(String(raw))} stands ${JSON.stringify(inner)}`, () => {
    assert.equal(stripIpcErrorEnvelope(raw), inner);
  });
}

for (const [message, kind] of [
  ['用户名或密码错误', 'invalidCredentials'],
  ['Invalid  credentials', 'invalidCredentials'],
  ['[AUTH_REQUIRED:expired] 请先登录', 'authExpired'],
  ['token-expired', 'authExpired'],
  ['HTTP 401', 'authExpired'],
  ['Permission denied', 'forbidden'],
  ['upstream said: gateway timeout', 'timeout'],
  ['the operation timed out', 'timeout'],
  ['connect ETIMEDOUT 10.0.0.1', 'timeout'],
  ['TypeError: Failed to fetch', 'network'],
  ['fetch failed', 'network'],
  ['HTTP 429', 'rateLimit'],
  ['Request failed with status code 502', 'unavailable'],
  ['Bad Request', 'badRequest'],
  ["Cannot read properties of undefined (reading 'id')", 'generic'],
  ['[SESSION_GONE] 会话不存在', 'generic'],
  ['BUSY', 'generic'],
  ['', 'generic'],
] as const satisfies readonly (readonly [string, ErrorKind])[]) {
  test(`"${message}" reads as ${kind} in every language`, () => {
    for (const locale of SUPPORTED_LOCALES)
      assert.equal(localizeIpcErrorForLocale(message, locale), tIn(locale, TEXT[kind]));
  });
}

for (const [message, locale] of [
  ['最多 500 个文件', 'zh-CN'],
  ['没有 runtime output 可以显示', 'zh-CN'],
  ['The file is empty', 'en-US'],
  ['The folder “C:\\Users\\li\\报告” doesn’t exist', 'en-US'],
  ['文件夹“C:\\Users\\li\\HTTP 403”不存在', 'zh-CN'],
  ['Tệp này trống', 'vi'],
  ['الملف فارغ', 'ar'],
] as const satisfies readonly (readonly [string, UiLocale])[]) {
  test(`"${message}" is shown as it is in ${locale}`, () => {
    const { message: shown, sourceMessage } = safeIpcError(new Error(message), 'a:b', locale);
    assert.deepEqual([shown, sourceMessage], [message, message]);
  });
}

for (const [message, locale] of [
  ['The file is empty', 'zh-CN'],
  ['HTTP 4030', 'zh-CN'],
  ['The file is empty', 'ar'],
  ['文件是空的', 'ar'],
  ['文件是空的', 'ms'],
  ['الملف فارغ', 'vi'],
] as const satisfies readonly (readonly [string, UiLocale])[]) {
  test(`a reader of ${locale} isn't shown "${message}"`, () => {
    assert.equal(localizeIpcErrorForLocale(message, locale), tIn(locale, TEXT.generic));
  });
}

test('a name in an Arabic sentence keeps its own direction', () => {
  const shown = localizeIpcErrorForLocale('المجلد «C:\\a\\» غير موجود', 'ar');
  assert.equal(shown, 'المجلد «\u2068C:\\a\\\u2069» غير موجود');
});

test('a text that was written for the user is shown without its mark, if the reader can read it', () => {
  const message = 'CustomMediaError: 额度用完，HTTP 429\n请稍后';
  assert.equal(localizeIpcErrorForLocale(message, 'zh-CN'), '额度用完，HTTP 429\n请稍后');
  assert.equal(localizeIpcErrorForLocale(message, 'en-US'), tIn('en-US', TEXT.generic));
});

for (const [what, piece] of [
  ['line breaks', '\n'],
  ['opening quotes', '“'],
] as const) {
  test(`an error full of ${what} keeps nobody waiting`, () => {
    const start = workedTime();
    safeIpcError(new Error(`x${piece.repeat(100_000)}x`), 'a:b', 'zh-CN');
    assert.ok(workedTime() - start < 500);
  });
}

test('our own rate limit is told by its code, whatever its words', () => {
  const error = Object.assign(new Error('请求过于频繁，请稍后再试（AUTH_LOGIN: 10/min）'), { code: 'RATE_LIMITED' });
  assert.equal(safeIpcError(error, 'auth:login', 'zh-CN').message, TEXT.rateLimit);
  assert.match(safeIpcError(error, 'auth:login', 'vi').message, new RegExp(`^${tIn('vi', TEXT.rateLimit)}\n`));
});

test('a reader of another language gets a sentence and behind it the source, once', () => {
  const first = safeIpcError(new Error(`${envelope}[NO_ROLE] 没有这个角色`), 'role:get', 'en-US');
  const meta = '{"code":"NO_ROLE","channel":"role:get","sourceMessage":"[NO_ROLE] 没有这个角色"}';
  assert.equal(first.message, `${tIn('en-US', TEXT.generic)}\n${IPC_META_SENTINEL}${meta}`);
  assert.equal(safeIpcError(first, 'role:get', 'en-US').message.split(IPC_META_SENTINEL).length, 1);
  assert.ok(!safeIpcError(new Error('坏了 EPIPE'), 'role:get', 'zh-CN').message.includes(IPC_META_SENTINEL));
});

test("the page gets the error's own code and detail", () => {
  const thrown = { message: '[OTHER] 余额不足', code: 'NO_MONEY', detail: { missing: 3 } };
  const { code, channel, detail } = safeIpcError(thrown, 'media:run', 'zh-CN');
  assert.deepEqual({ code, channel, detail }, { code: 'NO_MONEY', channel: 'media:run', detail: { missing: 3 } });
});
