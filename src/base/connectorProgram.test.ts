/*
 * Checks which variables a connector's program receives from our own environment, from its
 * settings and from its guard, and which of them wins.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { programEnvironment } from './connectorProgram.ts';

test("a program reaches the person's network, and gets nothing else that isn't meant for it", () => {
  const own = {
    PATH: '/bin',
    https_proxy: 'http://proxy:1',
    NODE_EXTRA_CA_CERTS: '/ca.pem',
    AWS_SECRET: 'x',
    HOME: '/me',
  };
  assert.deepEqual(programEnvironment({ variables: { KEY: 'k', HOME: null } }, own), {
    PATH: '/bin',
    https_proxy: 'http://proxy:1',
    NODE_EXTRA_CA_CERTS: '/ca.pem',
    KEY: 'k',
  });
});

test('its guard has the last word, but what needs no proxy still needs none', () => {
  const guard = {
    npm_config_registry: 'guard',
    UV_INDEX_URL: null,
    NO_PROXY: 'localhost',
    npm_config_noproxy: 'localhost',
  };
  const variables = { npm_config_registry: 'other', UV_INDEX_URL: 'other', no_proxy: 'crm.corp' };
  // The null of the guard removes UV_INDEX_URL altogether. Hosts are joined in the order guard,
  // variables, own, without duplicates, but only under the names that the guard uses: no_proxy
  // keeps crm.corp alone.
  assert.deepEqual(programEnvironment({ variables, guard }, { NO_PROXY: 'intranet.corp,localhost' }), {
    npm_config_registry: 'guard',
    NO_PROXY: 'localhost,crm.corp,intranet.corp',
    no_proxy: 'crm.corp',
    npm_config_noproxy: 'localhost,crm.corp,intranet.corp',
  });
});
