/*
 * Runs `TeamGrants` against a cloud server on this machine, with several simulated computers that
 * each have their own client, grants table and tiers. Most tests decide something on the main
 * account's computer, sync it so that the service holds the decision, and then sync the
 * sub-account's computer, which only learns of it by asking. That order matters, as no computer
 * hears of a change by itself. The server and what it remembers are shared by all tests, so each
 * test uses phone numbers of its own. Failures come from replies scripted with `play` or from a
 * replaced `way.to`.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, mock, test } from 'node:test';
import { type Cloud, startCloud } from '../../../../cloud/server.ts';
import { silentLog } from '../../../base/log/log.ts';
import { DataSourceGrants, ownerGrantKeys } from '../../company-data/grants.ts';
import { AccountScope } from '../accountScope.ts';
import { LibraryClient } from '../service/libraryClient.ts';
import { codeFor, newDevice, play, requestsTo } from '../service/testing/newDevice.ts';
import { userIdOf } from '../userRecord.ts';
import { type LocalTiers, TeamGrants } from './teamGrants.ts';

let cloud: Cloud;
before(async () => {
  // Port 0 lets the system choose a free one, so the address has to be read from `cloud.url`.
  cloud = await startCloud({ folder: mkdtempSync(join(tmpdir(), 'cloud-')), port: 0, control: true });
});
after(() => cloud.close());

/** A computer where this phone number has signed in. */
async function computerOf(phone: string, folder = mkdtempSync(join(tmpdir(), 'team-'))) {
  const { client } = newDevice(cloud.url);
  const { requestId } = await client.sendSmsCode(phone);
  await client.smsLogin(phone, await codeFor(cloud.url, phone), requestId);
  const user = (await client.tryRefreshAndMe())?.user;
  const scope = new AccountScope(folder);
  scope.setActiveAccountKey(phone);
  // Read anew at each call, so that another sign-in with the same client counts at once.
  const currentUser = () => client.readSession()?.user;
  const grants = new DataSourceGrants({ scope, currentUser });
  const master = ownerGrantKeys(user);
  // Undefined until a test sets it or `adopt` fills it, which `TeamGrants` takes as no tier ever
  // set here. It isn't kept in the folder, so a second computer on the same folder starts without
  // tiers too.
  let tiers: ReturnType<LocalTiers['mapping']>;
  // An object, so that a test can still change the way to the service after the client was built.
  const way = { to: fetch };
  const team = new TeamGrants({
    scope,
    client: new LibraryClient({
      baseUrl: () => cloud.url,
      token: () => client.readSession()?.accessToken,
      fetch: (...request) => way.to(...request),
    }),
    isEnabled: () => true,
    currentUser,
    dataSources: {
      // An empty table would say that everything was lifted. Undefined says that nothing was
      // decided here, and then `TeamGrants` lifts nothing.
      grants: () => (grants.hasDecisionsOf(master) ? grants.grantsOfMaster(master) : undefined),
      adopt: (held, decidedHere) => void grants.hydrateMasterGrants(master, held, decidedHere),
      replace: (phone, sources) => void grants.setGrant(master, phone, sources),
    },
    tiers: {
      names: ['reasoning', 'writing'],
      mapping: () => tiers,
      adopt: (held) => {
        tiers = held;
      },
    },
    onSourcesChanged: () => grants.notifyDataSourceGrantsChanged(),
    log: silentLog,
  });
  // Each needs the other: `team` was built with callbacks into `grants`, so `grants` gets its team
  // sources afterwards.
  grants.configureDataSourceGrants({ teamSources: team.teamSources });
  const setTiers = (mapping: typeof tiers) => {
    tiers = mapping;
  };
  return { client, folder, grants, master, scope, setTiers, team, tiersHere: () => tiers, way };
}

async function teamOf(masterPhone: string, phone: string) {
  const main = await computerOf(masterPhone);
  await main.client.addSubAccount({ phone });
  return { main, sub: await computerOf(phone) };
}

test('what a main account decides counts on the computers of its sub-accounts, and goes on while there is no way', async () => {
  const { main, sub } = await teamOf('13800000001', '13900000001');
  main.grants.setGrant(main.master, '13900000001', ['db:sales']);
  // `pickAssignment` doesn't know `other`, so it is left out of what is sent and is missing from
  // the sub-account's tiers below.
  main.setTiers({ reasoning: { primary: 'big', changedAt: 1, other: 'stays here' } });
  assert.equal(await main.team.sync(), 'ok');
  const heard = mock.fn();
  sub.grants.onDataSourceGrantsChanged(heard);
  assert.equal(await sub.team.sync(), 'ok');
  await sub.team.sync();
  // The second sync brought the same sources, and `#keep` tells of a change only when
  // `teamSources` gives something different.
  assert.equal(heard.mock.callCount(), 1);
  assert.equal(sub.grants.isSourceAllowed('db:sales'), true);
  assert.equal(sub.grants.isSourceAllowed('db:salaries'), false);
  assert.deepEqual(sub.team.teamTiers(), { reasoning: { primary: 'big', changedAt: 1 } });

  // A 429 is neither 200 nor one of `withoutGrants`, so the sync ends before `#keep`, and the last
  // answer stays in force.
  await play(cloud.url, '/api/team/grants', { status: 429, reply: {} });
  assert.equal(await sub.team.sync(), 'offline');
  assert.equal(sub.grants.isSourceAllowed('db:salaries'), false);

  main.grants.setGrant(main.master, '13900000001', null);
  main.setTiers({ reasoning: { primary: 'other' } });
  await main.team.sync();
  await sub.team.sync();
  assert.equal(sub.grants.isSourceAllowed('db:salaries'), true);
  assert.deepEqual(sub.team.teamTiers(), { reasoning: { primary: 'other' } });
});

test('a restriction that could not be lifted is lifted at the next try', async () => {
  const { main, sub } = await teamOf('13800000002', '13900000002');
  // An empty list allows no source at all, while null is no restriction. `sameKeys` tells them
  // apart, so going from one to the other is a change to send.
  main.grants.setGrant(main.master, '13900000002', []);
  await main.team.sync();
  main.grants.setGrant(main.master, '13900000002', null);
  // After the failed PUT, the empty list stays in `pushed`. The table no longer has the phone, so
  // the second sync finds the difference again and repeats the lift.
  await play(cloud.url, '/api/team/grants/data-sources/13900000002', { status: 500, reply: {} });
  await main.team.sync();
  await main.team.sync();
  await sub.team.sync();
  assert.equal(sub.grants.isSourceAllowed('db:any'), true);
});

for (const [what, lose] of [
  ['a new computer', () => mkdtempSync(join(tmpdir(), 'team-'))],
  [
    'a computer that lost its table',
    (folder: string) => {
      // Only the table goes; the cache in `team-grants.json` still says what was pushed. Compared
      // with that, every missing phone would look lifted, so `#tellDataSources` ignores `pushed`
      // when there is no table.
      rmSync(new AccountScope(folder).devicePath('data-source-grants.json'));
      return folder;
    },
  ],
] as const) {
  test(`${what} of the main account takes over what was decided, and lifts nothing`, async () => {
    const phones = what === 'a new computer' ? ['13800000003', '13900000003'] : ['13800000004', '13900000004'];
    const [master = '', member = ''] = phones;
    const { main, sub } = await teamOf(master, member);
    main.grants.setGrant(main.master, member, ['db:sales']);
    main.setTiers({ writing: { primary: 'good' } });
    await main.team.sync();
    const next = await computerOf(master, lose(main.folder));
    await next.team.sync();
    // The sub-account asks after the new computer has synced, so a lift sent by mistake would show
    // here.
    await sub.team.sync();
    assert.deepEqual(next.grants.grantsOfMaster(next.master), { [member]: ['db:sales'] });
    assert.deepEqual(next.tiersHere(), { writing: { primary: 'good' } });
    assert.equal(sub.grants.isSourceAllowed('db:salaries'), false);
  });
}

test('the page of a web filter on the way lifts no restriction, and counts for no decision', async () => {
  const { main, sub } = await teamOf('13800000007', '13900000007');
  // A function, because the body of a `Response` can be read only once.
  const filtered = async () => new Response('<html>Please accept our terms</html>');
  main.grants.setGrant(main.master, '13900000007', ['db:sales']);
  // Only PUT meets the filter. The question itself gets through, so the sync reaches the point
  // where it tells its decision and gets a page with status 200 back.
  main.way.to = async (url, init) => (init?.method === 'PUT' ? filtered() : fetch(url, init));
  await main.team.sync();
  main.way.to = fetch;
  // The restriction must not have been noted as pushed, or this round would find nothing to tell.
  await main.team.sync();
  await sub.team.sync();
  sub.way.to = filtered;
  assert.equal(await sub.team.sync(), 'offline');
  assert.equal(sub.grants.isSourceAllowed('db:salaries'), false);
});

test('whoever left the team follows it no longer, also while their record still names it', async () => {
  const { main, sub } = await teamOf('13800000008', '13900000008');
  main.setTiers({ reasoning: { primary: 'big' } });
  await main.team.sync();
  await sub.team.sync();
  // The sub-account's client isn't refreshed afterwards, so its session still has the old record.
  // `#syncOnce` goes by that record only when the answer names no role.
  await main.client.removeSubAccount(userIdOf(sub.client.readSession()?.user));
  await sub.team.sync();
  assert.equal(sub.team.teamTiers(), undefined);
});

test('what was taken away on one computer of the main account doesn’t come back from another', async () => {
  const { main, sub } = await teamOf('13800000009', '13900000009');
  main.grants.setGrant(main.master, '13900000009', ['db:sales', 'db:salaries']);
  await main.team.sync();
  const other = await computerOf('13800000009');
  await other.team.sync();
  main.grants.setGrant(main.master, '13900000009', ['db:sales']);
  await main.team.sync();
  // The other computer's table still equals what it had pushed, so it has no decision of its own
  // and takes over the shorter list. Otherwise the grant below would start from both sources and
  // give `db:salaries` back.
  await other.team.sync();
  const seen = other.grants.grantsOfMaster(other.master)['13900000009'] ?? [];
  other.grants.setGrant(other.master, '13900000009', [...seen, 'db:web']);
  await other.team.sync();
  await sub.team.sync();
  assert.deepEqual(sub.grants.allowedSourcesForCurrentUser(), ['db:sales', 'db:web']);
});

test('a restriction that was lifted on one computer of the main account is lifted on its others, tiers follow too', async () => {
  const { main, sub } = await teamOf('13800000012', '13900000012');
  main.grants.setGrant(main.master, '13900000012', ['db:sales']);
  main.setTiers({ writing: { primary: 'good' } });
  await main.team.sync();
  const other = await computerOf('13800000012');
  await other.team.sync();
  main.grants.setGrant(main.master, '13900000012', null);
  main.setTiers({ writing: { primary: 'better' }, reasoning: { primary: 'big' } });
  await main.team.sync();
  // This answer has no `dataSources`, which differs from a record without the phone: the first
  // leaves the local restriction alone, the second means that it was lifted elsewhere.
  await play(cloud.url, '/api/team/grants', { reply: { role: 'master' } });
  await other.team.sync();
  assert.deepEqual(other.grants.grantsOfMaster(other.master), { '13900000012': ['db:sales'] }, 'no word on data');
  await other.team.sync();
  // By now the phone is in neither the table nor `pushed`, so this round has nothing to tell and
  // can't bring the restriction back.
  await other.team.sync();
  await sub.team.sync();
  assert.deepEqual(other.grants.grantsOfMaster(other.master), {});
  // Once something was pushed, `#tellTiers` compares every name in `names`, so `reasoning`, which
  // this computer never had, is taken over as well.
  assert.deepEqual(other.tiersHere(), { writing: { primary: 'better' }, reasoning: { primary: 'big' } });
  assert.equal(sub.grants.isSourceAllowed('db:salaries'), true);
});

test('a restriction that was decided before somebody joined the team counts from when they do', async () => {
  const main = await computerOf('13800000013');
  main.grants.setGrant(main.master, '13900000013', ['db:sales']);
  const refusal = { status: 403, reply: { code: 'NOT_OWNED', message: 'Not yours' } };
  await play(cloud.url, '/api/team/grants/data-sources/13900000013', refusal);
  await main.team.sync();
  await main.client.addSubAccount({ phone: '13900000013' });
  // After `NOT_OWNED` the phone isn't noted in `pushed`, so the restriction still counts as untold
  // and is sent again.
  await main.team.sync();
  const sub = await computerOf('13900000013');
  await sub.team.sync();
  assert.deepEqual(sub.grants.allowedSourcesForCurrentUser(), ['db:sales']);
});

test('many changes while it asks bring one more question', async () => {
  const { team } = await computerOf('13800000005');
  // The server also counts what earlier tests asked, so only the difference says something.
  const before = (await requestsTo(cloud.url, '/api/team/grants')).length;
  const first = team.sync();
  for (let change = 0; change < 10; change++) void team.sync();
  await first;
  // `first` settles after its `finally` step has started the follow-up round. This call finds that
  // round running and so asks for a third.
  await team.sync();
  // The first, one for all the changes, and one for whoever came after them.
  assert.equal((await requestsTo(cloud.url, '/api/team/grants')).length - before, 3);
});

test('what was granted counts for nobody else, and an answer without a word on data restricts nobody', async () => {
  const { main, sub } = await teamOf('13800000010', '13900000010');
  main.grants.setGrant(main.master, '13900000010', []);
  await main.team.sync();
  await sub.team.sync();
  assert.equal(sub.grants.isSourceAllowed('db:any'), false);
  // The active account key stays that of the first phone, so the same cache file is read. Only the
  // comparison of `user` in `#own` keeps its restriction from the new account.
  await sub.client.loginByIdentifier('13800000011', 'secret');
  await sub.client.tryRefreshAndMe();
  assert.equal(sub.grants.isSourceAllowed('db:any'), true);
  // Taken alone, the empty list would forbid everything. With `dataSourcesSynced` false,
  // `teamSources` gives undefined instead.
  await play(cloud.url, '/api/team/grants', { reply: { role: 'sub', dataSources: [], dataSourcesSynced: false } });
  assert.equal(await sub.team.sync(), 'ok');
  assert.equal(sub.grants.isSourceAllowed('db:any'), true);
});

test('a service without grants leaves everything as it was', async () => {
  const { grants, team } = await computerOf('13800000006');
  await play(cloud.url, '/api/team/grants', { status: 404, reply: { message: 'Cannot GET /api/team/grants' } });
  assert.equal(await team.sync(), 'unsupported');
  assert.equal(grants.isSourceAllowed('db:any'), true);
});
