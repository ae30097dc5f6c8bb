/*
 * Checks who may use which source, with grants kept in temporary folders and plain objects for the
 * signed-in user. Objects built on the same folder read the same stored table, which is how one
 * test can play the main account and its sub-account in turn. Later tests cover lists that come
 * from the service, shares that change the grants, and the log of former shares. Throughout, an
 * empty list means nothing is allowed, while no list means no restriction.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Loose } from '../../base/loose.ts';
import { AccountScope } from '../accounts/accountScope.ts';
import { DataSourceGrants, ownerGrantKeys } from './grants.ts';
import { changeDbSourceShare, sourcesOnceSharedToMe } from './shares.ts';

const ann = { phone: '138', id: 'u1' };
/**
 * Knows the main account by its id alone, so his grants are found only if they are stored under
 * `u1` as well as under the phone.
 */
const bob = { phone: '139', masterId: 'u1' };
const master = ownerGrantKeys(ann);

/**
 * Without a folder each call starts with an empty table; passing one on gives the second user the
 * first one's decisions.
 */
function grantsFor(user: unknown, folder = mkdtempSync(join(tmpdir(), 'grants-'))) {
  const scope = new AccountScope(folder);
  return { folder, scope, grants: new DataSourceGrants({ scope, currentUser: () => user }) };
}

test('a sub-account may use what its main account grants, whichever name it knows that by', () => {
  const { folder, grants } = grantsFor(ann);
  assert.equal(grants.isSourceAllowed('db:any'), true);
  // Blanks are trimmed, and the duplicate, the empty text and the number are dropped.
  assert.deepEqual(grants.setGrant(master, '139', [' db:sales', 'db:sales', '', 7, 'erp:*']), ['db:sales', 'erp:*']);
  const bobs = grantsFor(bob, folder).grants;
  // `erp:orders` passes through `erp:*`. The other two match nothing in the list.
  const asked = ['db:sales', 'db:salaries', 'erp:orders', 'intranet_api:x'];
  assert.deepEqual(
    asked.filter((key) => bobs.isSourceAllowed(key)),
    ['db:sales', 'erp:orders'],
  );
  // Null removes the list instead of storing an empty one, so the sub-account is unrestricted
  // again.
  grants.setGrant(master, '139', null);
  assert.equal(grantsFor(bob, folder).grants.allowedSourcesForCurrentUser(), null);
});

for (const [what, spoil] of [
  ['damaged', (path: string) => writeFileSync(path, '{"138":')],
  ['unreadable', (path: string) => mkdirSync(path)],
] as const) {
  test(`while the grants are ${what}, a sub-account may use nothing, and its main account everything`, () => {
    const folder = mkdtempSync(join(tmpdir(), 'grants-'));
    spoil(grantsFor(bob, folder).scope.devicePath('data-source-grants.json'));
    // A lost table must not look like one without decisions, as that would allow everything. The
    // main account never depends on it.
    assert.equal(grantsFor(bob, folder).grants.isSourceAllowed('db:sales'), false);
    assert.equal(grantsFor(ann, folder).grants.isSourceAllowed('db:sales'), true);
  });
}

test('what is shared may be used until another account comes; the vendor’s word wins', () => {
  const { folder, grants: anns } = grantsFor(ann);
  // The empty list forbids everything, so what is allowed next can only come from the share.
  anns.setGrant(master, '139', []);
  const { grants, scope } = grantsFor(bob, folder);
  grants.noteSharedSources(['sales']);
  assert.equal(grants.isSourceAllowed('db:sales'), true);
  // Another account key clears the shared names, which belonged to the account before.
  scope.setActiveAccountKey('other');
  assert.equal(grants.isSourceAllowed('db:sales'), false);
  // Null from the vendor's side means no restriction and goes ahead of the empty list stored here.
  grants.configureDataSourceGrants({ teamSources: () => null });
  assert.equal(grants.isSourceAllowed('db:sales'), true);
});

test('the service adds only what nobody decided here', () => {
  const { grants } = grantsFor(ann);
  grants.setGrant(master, '139', []);
  // One entry for each case: 139 has a list here, even if empty, and keeps it; 137 is new and
  // taken; 136 is skipped by name; 135 has no list.
  const fromServer = { '139': ['*'], '137': ['db:a'], '136': ['db:a'], '135': null };
  assert.equal(grants.hydrateMasterGrants(master, fromServer, new Set(['136'])), true);
  assert.deepEqual(grants.grantsOfMaster(master), { '139': [], '137': ['db:a'] });
  // The same lists a second time add nothing, so the answer is false.
  assert.equal(grants.hydrateMasterGrants(master, fromServer, new Set(['136'])), false);
});

test('grants follow a share once the service has taken it', async () => {
  const { grants } = grantsFor(ann);
  grants.setGrant(master, '139', []);
  const shares = [{ name: 'sales', accounts: ['139', '137'] }];
  const service = {
    get: async () => ({ shares }),
    post: async (_path: string, body: unknown) => body,
  };
  const change = (wanted: Loose, client = service, user: unknown = ann) =>
    changeDbSourceShare(client, user, wanted, grants);
  const failing = { ...service, post: () => Promise.reject(new Error('down')) };
  // The service fails first, so the grants must stay as they were.
  await assert.rejects(change({ name: 'sales', action: 'share', accounts: ['139'] }, failing));
  assert.deepEqual(grants.grantsOfMaster(master), { '139': [] });
  await change({ name: 'sales', action: 'share', accounts: ['139', '137'] });
  // 137 has no list and gets none: one holding just `db:sales` would take away everything else.
  assert.deepEqual(grants.grantsOfMaster(master), { '139': ['db:sales'] });
  // No accounts are named here; 139 loses the source all the same.
  await change({ name: 'sales', action: 'unshare' });
  assert.deepEqual(grants.grantsOfMaster(master), { '139': [] });
  await assert.rejects(change({ name: 'sales', action: 'share' }), { code: 'NOBODY_CHOSEN' });
  await assert.rejects(change({ name: 'sales', action: 'unshare' }, service, bob), { code: 'OWNER_REQUIRED' });
});

test('the log tells what was once shared with an account or its department', () => {
  const log = join(mkdtempSync(join(tmpdir(), 'shares-')), 'log.jsonl');
  const lines = [
    { event: 'grant', owner: '138', source: 'sales', accounts: ['139'] },
    { event: 'grant', owner: '138', source: 'stock', departments: ['Sales'] },
    { event: 'revoke', owner: '138', source: 'hr', accounts: ['139'], was: 'grant' },
    { event: 'grant', owner: '130', source: 'other', accounts: ['139'] },
  ];
  // The first line is broken JSON, which must not keep the others from being read.
  writeFileSync(log, `{"grant"\n${lines.map((line) => JSON.stringify(line)).join('\n')}`);
  const who = { me: '139', master: '138', department: 'Sales' };
  // `sales` came to the account and `stock` to its department. `hr` appears only as revoked, and
  // `other` belongs to a different owner.
  assert.deepEqual(sourcesOnceSharedToMe(log, who), ['sales', 'stock']);
  assert.deepEqual(sourcesOnceSharedToMe(`${log}.gone`, who), []);
});
