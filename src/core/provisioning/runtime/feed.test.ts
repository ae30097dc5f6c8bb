import assert from 'node:assert/strict';
import { test } from 'node:test';
import { checkedUrl, compareRuntimeVersions, fetchFeed, resolveRuntimeVersion, validateEntry } from './feed.ts';

const entry = {
  ...{ archive: 'tar.gz', layout: 'vendor-root-v1', url: 'a.tar.gz', sha256: 'a'.repeat(64) },
  ...{ size: 10, unpackedBytes: 20, appVersion: '2.0.0' },
};
const feed = (pins: object = {}, versions: readonly string[] = ['1.9.9', '1.10.0']) => ({
  ...{ schemaVersion: 1, kind: 'quorvane-runtime', latest: '1.10.0', pins },
  versions: Object.fromEntries(versions.map((version) => [version, { 'linux-x64': entry }])),
});

for (const [what, pins, buildVersion, version] of [
  ['the pinned one', { '2.0.0': '1.9.9' }, '1.10.0', '1.9.9'],
  ['its own when the pinned one is missing', { '2.0.0': '5.0.0' }, '1.9.9', '1.9.9'],
  ['the highest when its own is missing, too', { '2.0.0': '5.0.0' }, '4.0.0', '1.10.0'],
  ['the highest when it has none', {}, undefined, '1.10.0'],
] as const) {
  test(`an application takes ${what}`, () => {
    const wanted = { platform: 'linux-x64', appVersion: '2.0.0', buildVersion };
    assert.equal(resolveRuntimeVersion(feed(pins), wanted), version);
  });
}

test('versions are compared number by number, then as texts', () => {
  const sorted = ['1.2a', '1.10.0', '1.9.9', '1.2'].sort(compareRuntimeVersions);
  assert.deepEqual(sorted, ['1.2', '1.2a', '1.9.9', '1.10.0']);
});

for (const [what, changed, version] of [
  ['another kind of file', { ...feed(), kind: 'x' }, '1.9.9'],
  ['nothing', undefined, '1.9.9'],
  ['no such version', feed(), '3.0.0'],
  ['a version that climbs', feed(), '1..0'],
  ['a latest version for another application', feed(), undefined],
] as const) {
  test(`finds no runtime in a feed with ${what}`, () => {
    const appVersion = version ? '2.0.0' : '1.0.0';
    assert.throws(() => validateEntry(changed, 'linux-x64', appVersion, version));
  });
}

test('an unsound delta or transport doesn’t spoil the entry', () => {
  const unsound = { ...entry, delta: { url: 'x' }, transport: { archive: 'tar.zst' } };
  const found = validateEntry(
    { ...feed(), versions: { '1.9.9': { 'linux-x64': unsound } } },
    'linux-x64',
    '2.0.0',
    '1.9.9',
  );
  assert.deepEqual([found.delta, found.transport, found.size], [undefined, undefined, 10]);
});

for (const [address, allowLocalHttp, isFine] of [
  ['https://cdn.example/feed.json', false, true],
  ['http://cdn.example/feed.json', true, false],
  ['http://127.0.0.1:8/feed.json', true, true],
  ['http://127.0.0.1:8/feed.json', false, false],
  ['https://ann:secret@cdn.example/feed.json', true, false],
  ['file:///etc/passwd', true, false],
] as const) {
  test(`${isFine ? 'asks' : 'never asks'} ${address}${allowLocalHttp ? ' where this computer is allowed' : ''}`, () => {
    if (isFine) assert.equal(checkedUrl(address, allowLocalHttp).href, address);
    else assert.throws(() => checkedUrl(address, allowLocalHttp));
  });
}

const { signal } = new AbortController();

test('a redirect can’t lead to an open connection', async () => {
  const fetch = async (address: unknown) =>
    String(address).startsWith('https:') ? Response.redirect('http://cdn.example/feed.json') : Response.json({});
  await assert.rejects(fetchFeed('https://cdn.example/feed.json', { allowLocalHttp: true, fetch }, signal));
});

test('a feed without end is left', async () => {
  const fetch = async () => new Response('x'.repeat(1024 * 1024 + 1));
  const read = fetchFeed('https://cdn.example/feed.json', { allowLocalHttp: false, fetch }, signal);
  await assert.rejects(read, { kind: 'permanent' });
});
