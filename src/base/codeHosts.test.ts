/*
 * Checks how addresses are translated between the two hosts, which host is asked first, and when a
 * failure moves on to the other. The translation depends on nothing but the address. The order of
 * hosts also depends on a preference that is kept for the whole process, so what one test leaves
 * there the next one finds.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mirrorUrlOf, mirrorUrls, preferMirrorOf, STICKY_TTL_MS, withMirrorFallback } from './codeHosts.ts';

const [gitee, github] = ['https://gitee.com/quorvane', 'https://github.com/quorvane'];
const [raw, archives] = ['https://raw.githubusercontent.com/quorvane', 'https://codeload.github.com/quorvane'];

for (const [what, one, other] of [
  ['a repository', `${gitee}/a.b-c.git`, `${github}/a.b-c.git`],
  ['a raw file', `${gitee}/a/raw/main/x/y%20z.json`, `${raw}/a/main/x/y%20z.json`],
  ['an archive', `${gitee}/a/repository/archive/v1.2.tar.gz`, `${archives}/a/tar.gz/v1.2`],
  ['a release', `${gitee}/a/releases/download/v1/x.zip`, `${github}/a/releases/download/v1/x.zip`],
] as const) {
  test(`${what} is found on the other host, both ways`, () => {
    assert.deepEqual([mirrorUrlOf(one), mirrorUrlOf(other)], [other, one]);
  });
}

test('a file asked of the first host by its API is found on the other one, without the access token', () => {
  const api = 'https://gitee.com/api/v5/repos/quorvane/a/raw/x/y.json';
  // The ref is decoded from the query and encoded again, so de%2Fv stays one segment of the path.
  assert.equal(mirrorUrlOf(`${api}?access_token=secret&ref=de%2Fv`), `${raw}/a/de%2Fv/x/y.json`);
  assert.equal(mirrorUrlOf(`${api}?access_token=secret`), `${raw}/a/master/x/y.json`);
});

test("nobody else's repositories have a mirror", () => {
  // Another owner, a host that merely begins with the right name, and a repository name with a
  // slash in it.
  for (const url of ['https://gitee.com/other/a.git', 'https://gitee.com.example/quorvane/a.git', `${gitee}/a/b.git`]) {
    assert.deepEqual(mirrorUrls(url), [url]);
  }
});

test('the host that served is asked first for five minutes', async () => {
  const [first, second] = [`${gitee}/a.git`, `${github}/a.git`];
  const moves: string[] = [];
  const served = await withMirrorFallback(
    first,
    async (url) => {
      if (url === first) throw new Error('unreachable');
      return url;
    },
    { onFallback: (from, to) => moves.push(from, to) },
  );
  assert.deepEqual([served, moves], [second, [first, second]]);
  const archive = `${gitee}/b/repository/archive/main.tar.gz`;
  // The preference belongs to the host, not to the repository: b is asked of GitHub first because
  // a was served there.
  assert.equal(mirrorUrls(archive)[0], `${archives}/b/tar.gz/main`);
  // The preference was set before this moment, so a full term from now it has run out.
  assert.equal(mirrorUrls(archive, Date.now() + STICKY_TTL_MS)[0], archive);
  preferMirrorOf(first);
  assert.equal(mirrorUrls(archive)[0], archive);
});

test('a failure that no mirror mends is told at once', async () => {
  const asked: string[] = [];
  const run = async (url: string) => {
    asked.push(url);
    throw new Error('refused');
  };
  await assert.rejects(withMirrorFallback(`${gitee}/a.git`, run, { shouldFallback: () => false }), /refused/);
  assert.equal(asked.length, 1);
});
