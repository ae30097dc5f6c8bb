/*
 * Checks how the addresses of the main site and the relay, and the permission to send credentials,
 * depend on the surroundings. These are one value held by the module, so a test settles them
 * before it asks, and the hook puts back a development run with an empty environment.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import {
  LOCAL_CLOUD_URL,
  mainSiteUrl,
  mayCarryCredentials,
  resolveRelayBaseUrl,
  settleCloudAddresses,
} from './cloudAddresses.ts';

afterEach(() => settleCloudAddresses({ isPackaged: false, env: {} }));

test('only a development run can be sent to another cloud', () => {
  // The final slash must go, or the relay address built from it would hold a double one.
  const env = { QUORVANE_CLOUD_URL: 'http://127.0.0.1:4000/' };
  settleCloudAddresses({ isPackaged: false, env });
  assert.equal(mainSiteUrl('https://configured.example'), 'http://127.0.0.1:4000');
  assert.equal(resolveRelayBaseUrl(), 'http://127.0.0.1:4000/relay/v1');
  // The same environment again: once packaged, the variable no longer counts and the configured
  // address wins.
  settleCloudAddresses({ isPackaged: true, env });
  assert.equal(mainSiteUrl('https://configured.example/'), 'https://configured.example');
  assert.equal(mainSiteUrl(), LOCAL_CLOUD_URL);
});

// The last row sets both variables: the relay's own address wins and gets no "/v1" added.
for (const [env, relay] of [
  [{}, `${LOCAL_CLOUD_URL}/relay/v1`],
  [{ QUORVANE_TOKEN_WEB_BASE_URL: ' https://billing.example/ ' }, 'https://billing.example/v1'],
  [{ QUORVANE_TOKEN_WEB_BASE_URL: 'x', QUORVANE_RELAY_BASE_URL: ' https://relay.example ' }, 'https://relay.example'],
] as const) {
  test(`the relay is ${relay} for ${JSON.stringify(env)}`, () => {
    settleCloudAddresses({ isPackaged: true, env });
    assert.equal(resolveRelayBaseUrl(), relay);
  });
}

for (const [address, inDevelopment, packaged] of [
  ['https://account.example/api', true, true],
  ['http://account.example/api', false, false],
  [`${LOCAL_CLOUD_URL}/api`, true, true],
  ['http://127.0.0.1:4000/api', true, false],
  ['http://127.0.0.1.example/api', false, false],
  ['ftp://127.0.0.1/api', false, false],
  ['', false, false],
] as const) {
  test(`credentials to "${address}": ${inDevelopment} in development, ${packaged} packaged`, () => {
    settleCloudAddresses({ isPackaged: false, env: {} });
    assert.equal(mayCarryCredentials(address), inDevelopment);
    settleCloudAddresses({ isPackaged: true, env: {} });
    assert.equal(mayCarryCredentials(address), packaged);
  });
}
