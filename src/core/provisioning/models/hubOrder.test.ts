/*
 * Checks the order in which hubs and release addresses are tried, without touching the network.
 * The first part is a table: each row gives the chosen source, the user's endpoint and the answer
 * of the location service, and a fake `fetch` passes that answer on. The second part hands a
 * made-up environment to the functions that build release addresses and compares whole lists,
 * since order is what counts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { whisperDownloadEndpoints } from './hubOrder.ts';
import { githubUrlPrefixes, HUBS, sherpaReleaseUrls } from './sources.ts';

const { cn, mirror, global } = HUBS;
const domestic = [cn, mirror, global];
const abroad = [global, cn, mirror];

for (const [what, source, endpoint, location, order] of [
  ['in China', 'auto', '', { success: true, country_code: 'CN' }, domestic],
  ['elsewhere', 'auto', `${global}/`, { success: true, country_code: 'SA' }, abroad],
  ['somewhere unknown', 'auto', '', { success: false, country_code: 'SA' }, domestic],
  ['offline', 'auto', '', undefined, domestic],
  ['with a hub of their own', 'auto', 'https://hub.example/', undefined, ['https://hub.example', global, cn, mirror]],
  ['who chose the domestic ones', 'cn', 'https://hub.example', undefined, domestic],
  ['who chose the global ones', 'global', '', undefined, abroad],
] as const) {
  test(`people ${what} get hubs in the order that serves them`, async () => {
    const fetch = async () => {
      // A row without a location stands for being offline: the request itself fails.
      if (!location) throw new TypeError('fetch failed');
      return Response.json(location);
    };
    assert.deepEqual(await whisperDownloadEndpoints(source, { fetch, env: { HF_ENDPOINT: endpoint } }), order);
  });
}

test('releases are tried at the own mirror, through proxies and at the code host', () => {
  // The blanks and the final slash must vanish from the mirror, and a proxy that is no address
  // must be dropped.
  const env = {
    QUORVANE_MODEL_MIRROR: ' https://own.example/ ',
    QUORVANE_GITHUB_PROXIES: 'https://p.example, nonsense',
  };
  const official = 'https://github.com/k2-fsa/sherpa-onnx/releases/download/kws-models/a.tar.bz2';
  const own = 'https://own.example/sherpa-onnx/kws-models/a.tar.bz2';
  const { all, proxied } = sherpaReleaseUrls('kws-models', 'a', true, env);
  assert.deepEqual(all, [own, `https://p.example/${official}`, official]);
  assert.deepEqual(proxied, [own, `https://p.example/${official}`]);
  assert.deepEqual(sherpaReleaseUrls('kws-models', 'a', false, env).all, [
    official,
    own,
    `https://p.example/${official}`,
  ]);
  // The empty prefix means the code host itself, without a proxy.
  assert.deepEqual(githubUrlPrefixes(true, env), ['https://p.example/', '']);
  assert.equal(githubUrlPrefixes(false, {}).length, 3);
});
