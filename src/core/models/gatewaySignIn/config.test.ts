/*
 * Compares what the two checks of a gateway's configuration return: undefined when there is
 * nothing to object to, otherwise the text that people read.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { checkEndpointUrl, validateOAuthConfig } from './config.ts';

for (const [address, problem] of [
  ['https://gateway.example/token', undefined],
  ['http://192.168.1.20/token', undefined],
  ['http://[::1]:8080/token', undefined],
  ['http://sso.corp/token', undefined],
  ['http://172.32.0.1/token', '公网地址必须使用 https'],
  ['http://gateway.example/token', '公网地址必须使用 https'],
  ['file:///etc/passwd', '公网地址必须使用 https'],
  ['https://ann@gateway.example/token', '地址里不能带用户名或密码'],
  ['gateway', '地址格式不正确'],
] as const) {
  test(`${address}: ${problem ?? 'may carry tokens'}`, () => assert.equal(checkEndpointUrl(address), problem));
}

test('the first thing that is wrong is named', () => {
  const config = { mode: 'oauth', authorizeUrl: ' ', tokenUrl: '', clientId: '', scope: '' } as const;
  assert.equal(validateOAuthConfig(config), '请填写授权地址');
  // The first address passes, so the complaint must carry the token address's label.
  const filled = { ...config, authorizeUrl: 'https://a.example', tokenUrl: 'http://a.example', clientId: 'app' };
  assert.equal(validateOAuthConfig(filled), '令牌地址：公网地址必须使用 https');
});
