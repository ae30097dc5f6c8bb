/*
 * Runs OrgAccess against a scripted client and a clock that moves by hand, so answers can age by
 * days within one test. Before each test the log of questions is emptied, the answers and the time
 * are set anew and a fresh folder is made. The tests then count the paths in `asked` to tell a
 * remembered answer from a new question. The last test goes further: it registers the command
 * handlers and lets them read a chart from a small local HTTP server.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, beforeEach, test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { openRegistry } from '../../../bridge/testing/askAsPage.ts';
import { AccountScope } from '../accountScope.ts';
import { SealedFields } from '../sealedFields.ts';
import { ServerUnsupportedError } from '../service/libraryClient.ts';
import { registerOrgAccessHandlers } from './commands.ts';
import { OrgAccess } from './orgAccess.ts';

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
const asked: string[] = [];
let answers: Record<string, unknown>;
let now: number;
let dir: string;
beforeEach(() => {
  // The client below and all tests share this one array, so it is emptied in place rather than
  // replaced.
  asked.length = 0;
  now = Date.parse('2026-12-31T08:00:00Z');
  dir = mkdtempSync(join(tmpdir(), 'organisation-'));
  const issuedAt = new Date(now).toISOString();
  const closed = { configured: true, allowed: false };
  answers = {
    '/org/access/me': { issuedAt, me: { userId: 'u1', companyRole: 'admin' }, workbenches: { crm: { pc: closed } } },
    '/org/access/workbench/crm': { issuedAt, configured: true, version: 2, members: [{ userId: 'u1', name: '安' }] },
  };
});
const client = {
  request: async (_method: string, path: string) => {
    // The path is noted before the answer is looked up, so a question that fails counts as asked
    // too.
    asked.push(path);
    const answer = answers[path];
    if (answer instanceof Error) throw answer;
    return answer;
  },
};
/**
 * Folder and time are passed as functions, so a test may change `dir` or `now` after opening.
 * Opening a second time in the same folder stands for a restart: only what was saved is still
 * known.
 */
const open = () => new OrgAccess({ dir: () => dir, client: () => client, log: silentLog, now: () => now });

test('the company’s word counts for a minute before it is asked again, and for a week without it', async () => {
  const access = open();
  assert.equal((await access.fetchMine()).live, true);
  await access.fetchMine();
  assert.equal(asked.length, 1);
  assert.deepEqual(access.mine('crm')?.pc, { configured: true, allowed: false });
  // The answer names no workbench `other`, and one that isn't named is open.
  assert.equal(access.mine('other')?.pc.allowed, true);

  answers['/org/access/me'] = new Error('no network');
  now += DAY;
  // A new instance without network has nothing but the saved answer: it still gives the role, but
  // `live` is false.
  const later = open();
  const { live, snapshot } = await later.fetchMine();
  assert.deepEqual([live, snapshot?.me?.companyRole], [false, 'admin']);
  assert.equal(later.mine('crm')?.expired, false);
  // One day has passed already, so the saved answer is now eight days old and beyond its week.
  now += 7 * DAY;
  assert.equal(later.mine('crm')?.expired, true);
});

test('whoever looks again after a minute, or with a clock that was set back, soon sees the newest word', async () => {
  const access = open();
  await access.fetchMine();
  // After exactly 60,000 ms the answer is old enough to be asked for again. The second round then
  // puts the clock 59 minutes before the first answer, which must not make that answer look new
  // for an hour.
  for (const later of [MINUTE, -60 * MINUTE]) {
    const before = asked.length;
    now += later;
    assert.equal(access.mine('crm')?.pc.allowed, false);
    // `mine` answers at once from what it knows and starts the question in the background. A
    // second look while that is under way must not start another, hence one more path and not two.
    access.mine('crm');
    assert.equal(asked.length, before + 1);
    await access.fetchMine();
  }
});

test('an old list of members names nobody', async () => {
  const access = open();
  await access.fetchMembers('crm');
  assert.deepEqual(
    access.members('crm')?.members.map(({ name }) => name),
    ['安'],
  );
  now += 8 * DAY;
  // With no answers left, the list can't be renewed. What remains is an empty list and not null,
  // which is kept for a service without such rules.
  answers = {};
  assert.deepEqual(access.members('crm')?.members, []);
});

test('a service without such rules restricts nobody any more', async () => {
  const access = open();
  await Promise.all([access.fetchMine(), access.fetchMembers('crm')]);
  answers['/org/access/me'] = new ServerUnsupportedError();
  assert.deepEqual(await access.fetchMine(true), { snapshot: null, live: false });
  assert.equal(access.mine('crm'), null);
  // The one refusal clears both saved answers, the member list as well as one's own access, so
  // even a new instance in this folder finds no members.
  assert.deepEqual(readdirSync(dir), []);
  assert.equal(open().members('crm'), null);
});

test('an answer that was under way when something changed doesn’t count as new', async () => {
  const access = open();
  const answer = access.fetchMine();
  // The question has been sent but its answer hasn't been taken in yet. It may describe the state
  // before the change, so the next `fetchMine` must ask again although no time has passed.
  access.invalidate();
  await answer;
  await access.fetchMine();
  assert.equal(asked.length, 2);
});

test('where nothing can be written, the company’s word counts as long as the application runs', async () => {
  writeFileSync(join(dir, 'file'), '');
  // The folder would have to lie below a plain file, so it can't be created and each attempt to
  // save fails.
  dir = join(dir, 'file', 'org-access');
  const access = open();
  assert.equal((await access.fetchMine()).live, true);
  assert.equal(access.mine('crm')?.pc.allowed, false);
  answers['/org/access/me'] = new ServerUnsupportedError();
  await access.fetchMine(true);
  assert.equal(access.mine('crm'), null);
});

test('several who want to know anew while it is asked bring one more question', async () => {
  const access = open();
  // The two forced calls can't make do with the question already under way, as it began before
  // them, but they share the one that follows: two paths for three calls.
  await Promise.all([access.fetchMine(), access.fetchMine(true), access.fetchMine(true)]);
  assert.equal(asked.length, 2);
});

const wecom = createServer(({ url = '' }, response) => {
  const { pathname, searchParams } = new URL(url, 'http://wecom');
  // The token request is known by its secret, the later ones by the token that it gave out.
  const isKnown = searchParams.get('corpsecret') === 'right' || searchParams.get('access_token') === 'token';
  const replies: Record<string, object> = {
    '/gettoken': { access_token: 'token' },
    '/department/list': { department: [{ id: 2, name: '销售', parentid: 1 }] },
    '/user/list': { userlist: [{ userid: 'an', name: '安', mobile: '138', department: [2] }] },
  };
  // A refusal arrives with HTTP status 200 and shows only in the body, so the reader has to look
  // at `errcode`.
  response.end(JSON.stringify(isKnown ? replies[pathname] : { errcode: 40001, errmsg: 'invalid credential' }));
});
// Port 0 lets the system choose a free port; the test reads it from `address()` once the server
// listens.
before(() => new Promise<void>((listening) => void wecom.listen(0, '127.0.0.1', listening)));
after(() => wecom.close());

test('the chart comes from WeCom, whose secret never shows', async () => {
  const scope = new AccountScope(dir);
  const sent: unknown[] = [];
  const access = open();
  // With no protected storage at hand, SealedFields seals with the installation's key in `dir`.
  const secrets = { available: () => false, seal: () => Buffer.alloc(0), unseal: () => '' };
  const { ask, registry } = openRegistry();
  registerOrgAccessHandlers(registry, {
    access,
    client: () => ({
      request: async (...request) => {
        sent.push(request);
        return { ok: true };
      },
    }),
    scope,
    sealedFields: new SealedFields({ folder: dir, secrets, log: silentLog }),
    dataScopes: () => ({}),
    fetch,
    wecomApi: `http://127.0.0.1:${(wecom.address() as AddressInfo).port}`,
  });
  const save = (save: object) => ask('ORG_WECOM_CONFIG', { save });
  await assert.rejects(ask('ORG_WECOM_SYNC'), /CorpID/);
  await assert.rejects(save({ corpId: 'a b' }), /CorpID/);
  assert.deepEqual(await save({ corpId: ' ww1 ', secret: 'wrong' }), { corpId: 'ww1', hasSecret: true });
  await assert.rejects(ask('ORG_WECOM_SYNC'), /invalid credential/);
  // Each save changes just the fields it brings: the CorpID stays here, and the secret stays in
  // the next one.
  await save({ secret: 'right' });
  assert.deepEqual(await save({ corpId: 'ww2' }), { corpId: 'ww2', hasSecret: true });
  assert.deepEqual((await ask('ORG_WECOM_SYNC')).read, { depts: 1, people: 1 });
  // This is the first request sent, so the syncs that failed before passed nothing on to the
  // company's service.
  assert.partialDeepStrictEqual(sent[0], ['POST', '/org/sync/wecom', { people: [{ phone: '138', deptIds: ['2'] }] }]);
  assert.doesNotMatch(readFileSync(scope.accountPath('org-access/wecom.json'), 'utf8'), /right/);

  // The first fetch makes sure that an answer is known, so the count shows whether the action
  // alone made it outdated. Changing a role costs one new question, a simulation none.
  const questionsAfter = async (action: 'setRole' | 'simulate') => {
    await access.fetchMine();
    const before = asked.length;
    await ask('ORG_ACCESS_ADMIN', { action, payload: {} });
    await access.fetchMine();
    return asked.length - before;
  };
  assert.deepEqual([await questionsAfter('setRole'), await questionsAfter('simulate')], [1, 0]);
});
