import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { Announcements } from './announcements.ts';
import { cmpVersion } from './versions.ts';

function openAnnouncements(answer: () => Response, seenFile = join(mkdtempSync(join(tmpdir(), 'news-')), 'seen.json')) {
  const shown: string[] = [];
  const asked: string[] = [];
  const announcements = new Announcements({
    address: 'https://vendor.example/news.json?x=1',
    fetch: async (address) => {
      asked.push(String(address));
      return answer();
    },
    seenFile,
    version: '1.10.0',
    show: ({ id }) => shown.push(id),
    log: silentLog,
    now: () => 7,
  });
  return { announcements, shown, asked, seenFile };
}

test('an announcement comes until it is dismissed, also after a restart', async () => {
  const news = () => Response.json({ id: 'n1', title: 'Hello', address: 'javascript:alert(1)' });
  const { announcements, shown, asked, seenFile } = openAnnouncements(news);
  await announcements.check();
  await announcements.check();
  assert.deepEqual([shown, asked[0]], [['n1', 'n1'], 'https://vendor.example/news.json?x=1&_=7']);
  assert.deepEqual(announcements.pending(), { id: 'n1', title: 'Hello' });
  announcements.markSeen('n1');
  assert.equal(announcements.pending(), undefined);
  const later = openAnnouncements(news, seenFile);
  await later.announcements.check();
  assert.deepEqual(later.shown, []);
  for (let at = 0; at < 50; at++) later.announcements.markSeen(`other${at}`);
  await later.announcements.check();
  assert.deepEqual(later.shown, ['n1']);
});

for (const [what, answer] of [
  ['without a title', () => Response.json({ id: 'n1' })],
  ['for later versions', () => Response.json({ id: 'n1', title: 'x', minVersion: '1.11' })],
  ['for earlier versions', () => Response.json({ id: 'n1', title: 'x', maxVersion: '1.9' })],
  ['that is no JSON', () => new Response('<html>')],
  ['that is not there', () => Response.json({ id: 'n1', title: 'x' }, { status: 404 })],
] as const) {
  test(`an announcement ${what} is not shown`, async () => {
    const { announcements, shown } = openAnnouncements(answer);
    await announcements.check();
    assert.deepEqual(shown, []);
  });
}

test('versions are compared as numbers', () => {
  const pairs = [
    ['1.10', '1.9'],
    ['1.2', '1.2.0'],
    ['1.2-beta', '1.2'],
    ['1', '1.0.1'],
  ] as const;
  assert.deepEqual(
    pairs.map(([one, other]) => cmpVersion(one, other)),
    [1, 0, 0, -1],
  );
});
