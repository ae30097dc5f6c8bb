/*
 * Runs the data rules end to end on a small SQLite table with one phone number: who may open a
 * database, which models may see its rows and in what form, and what is stored of its password.
 * Policies are written as JSON into fresh home folders, and the tests then call the database tool,
 * the access functions or a whole agent process and look at the answer or the refusal code. The
 * staff file and the query options are shared by several tests, which only read them. The later
 * tests check loopback hosts, missing files, column names, sealed passwords and masking.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import type { ModelPlace } from '../../src/base/onPremises.ts';
import { POLICY_FOLDER, type PolicyDocuments } from '../contract.ts';
import { compactConversation } from '../service/conversations.ts';
import { Workers } from '../service/workers.ts';
import { AgentProcess, emptyFolder } from '../testing/agentProcess.ts';
import { startModelServer } from '../testing/modelServer.ts';
import { databaseTool } from '../tools/database.ts';
import { isOutsideModel, openGranted } from './access.ts';
import { openDatabase, saveDatabase } from './databases.ts';
import { halfCovered, maskText } from './masking.ts';
import { queryDatabase } from './query.ts';
import { changeShare } from './shares.ts';

const folder = emptyFolder();
const file = join(folder, 'staff.db');
// The block ends the life of `database`, so the file is closed before a test opens it. The phone
// is stored as an integer, so masking has to work on number cells as well as on text.
{
  using database = new DatabaseSync(file);
  database.exec("CREATE TABLE staff (name, phone INTEGER); INSERT INTO staff VALUES ('Ann', 13812345678)");
}
const own = { baseUrl: 'https://llm.example.com/v1' };
const outside = { baseUrl: 'https://api.example.org/v1' };

/** What the tool says under this policy, or why it says nothing. */
async function ask(model: ModelPlace | undefined, policy?: Partial<PolicyDocuments['data-source-grants']> | string) {
  // Each call gets a home of its own, so no policy carries over from one case to the next.
  const home = emptyFolder();
  saveDatabase(home, 'staff', { type: 'sqlite', file });
  if (policy !== undefined) {
    mkdirSync(join(home, POLICY_FOLDER));
    // A string goes to disk as it stands, which is how a case can bring broken JSON; an object is
    // written out with a version.
    const written = typeof policy === 'string' ? policy : JSON.stringify({ version: 1, ...policy });
    writeFileSync(join(home, POLICY_FOLDER, 'data-source-grants.json'), written);
  }
  const context = {
    ...{ folder: home, home, sessionId: 's', environment: {}, knownFiles: new Map<string, string>() },
    companyData: { home, variables: {}, config: {}, model },
    signal: new AbortController().signal,
    // Hands the text back unchanged, so the stars that the cases expect can't come from here.
    mask: (text: string) => text,
    onOutput: () => {},
  };
  // A refusal becomes its message, so one pattern per case can match either the rows or the reason
  // for their absence.
  return databaseTool.run({ source: 'db:staff', sql: 'SELECT * FROM staff' }, context).catch(({ message }) => message);
}

const hosts = { private_hosts: ['llm.example.com'] };
// An undefined model isn't counted as the company's own, so it gets masked rows. The truncated
// policy falls back to an empty `allowed` list, hence the same refusal as for a grant that names
// another database.
for (const [what, model, policy, expected] of [
  ['the company’s own model sees everything', own, hosts, /13812345678/],
  ['an outside model sees personal data masked', outside, hosts, /"Ann","phone":"138\*{4}5678"/],
  ['several models at once count as outside', undefined, hosts, /138\*{4}5678/],
  ['data that must stay are kept from outside models', outside, { no_egress: ['db:staff'] }, /^"db:staff" is marked/],
  ['and shown to the company’s own', own, { ...hosts, no_egress: ['db:staff'] }, /13812345678/],
  ['what isn’t granted is refused', own, { allowed: ['db:sales'] }, /grants don't allow/],
  ['a policy that can’t be read allows nothing', own, '{"version":', /grants don't allow/],
] as const) {
  test(what, async () => assert.match(await ask(model, policy), expected));
}

test('whoever shares a database says where its data may go', () => {
  // `home` belongs to the account that shares, `team` holds what is shared, and `other` is the
  // home of the account that borrows.
  const [home, team, other] = [emptyFolder(), emptyFolder(), emptyFolder()];
  saveDatabase(home, 'staff', { type: 'sqlite', file });
  changeShare(
    home,
    { folder: team, account: '138', master: '', department: '' },
    { name: 'staff', action: 'share', accounts: ['139'] },
  );
  const write = (where: string, policy: object) => {
    mkdirSync(join(where, POLICY_FOLDER));
    writeFileSync(join(where, POLICY_FOLDER, 'data-source-grants.json'), JSON.stringify({ version: 1, ...policy }));
  };
  write(home, { no_egress: ['db:staff'] });
  // Both entries are there to be overruled: the empty `allowed` doesn't stop a shared database,
  // and the private host counts for nothing because the sharer's policy is the one asked for
  // private hosts.
  write(other, { allowed: [], private_hosts: ['api.example.org'] });
  const variables = {
    QUORVANE_SHARED_CREDENTIALS_DIR: team,
    QUORVANE_ACCOUNT_ID: '139',
    QUORVANE_ACCOUNT_MASTER_ID: '138',
  };
  const reader = { home: other, variables };
  assert.equal(openGranted(reader, 'staff').file, file);
  const asMember = { folder: team, account: '139', master: '138', department: '' };
  assert.throws(() => changeShare(home, asMember, { name: 'staff', action: 'unshare' }), { code: 'not_owner' });
  // Under another main account the share isn't seen. The empty home has no policy and so allows
  // every name, which is why the error is `db_not_found` and not `db_not_granted`.
  const ofOthers = { ...variables, QUORVANE_ACCOUNT_MASTER_ID: '777' };
  assert.throws(() => openGranted({ home: emptyFolder(), variables: ofOthers }, 'staff'), { code: 'db_not_found' });
  assert.throws(() => isOutsideModel(reader, 'staff', outside), { code: 'data_residency_blocked' });
  // Nobody knows any more what it says.
  writeFileSync(join(home, POLICY_FOLDER, 'data-source-grants.json'), '{"no_egress":');
  // The broken file now reads as `noEgress: ['*']` without private hosts, so the refusal rests on
  // the star and no longer on the name.
  assert.throws(() => isOutsideModel(reader, 'staff', outside), { code: 'data_residency_blocked' });
});

test('a conversation that holds data which must stay goes on with the company’s own models only', async () => {
  const home = emptyFolder();
  saveDatabase(home, 'staff', { type: 'sqlite', file });
  const ask = { call: 'db_query', input: { source: 'db:staff', sql: 'SELECT * FROM staff' } };
  // The replies stand in the order in which they are needed: the query, the answer about the
  // number, a summary once the conversation grows long, and the last answer.
  await using own = await startModelServer([ask, 'It is 13812345678.', 'They spoke of Ann.', 'Still here.']);
  await using foreign = await startModelServer([]);
  // It only counts as this computer when it is written out.
  const address = foreign.address.replace('127.0.0.1', '127.1');
  // The low threshold makes the long message at the end call for a summary, and the summary is
  // assigned to the foreign model, the very place where the data must not go.
  const settings = {
    compression: { threshold: 0.05 },
    providers: { foreign: { base_url: address } },
    auxiliary: { compression: { provider: 'foreign', model: 'brief' } },
  };
  // JSON is also valid YAML, so it can serve as the configuration file.
  writeFileSync(join(home, 'config.yaml'), JSON.stringify(settings));
  {
    await using agent = new AgentProcess({ home, address: own.address });
    assert.equal((await agent.say('Which number has Ann?')).final_message, 'It is 13812345678.');
  }
  // The mark comes after the rows were read, so it has to hold for a conversation that already
  // contains them.
  mkdirSync(join(home, POLICY_FOLDER));
  writeFileSync(join(home, POLICY_FOLDER, 'data-source-grants.json'), '{"version":1,"no_egress":["db:staff"]}');
  // The question asks for no data; what the conversation holds is reason enough to refuse. The
  // second case keeps the company's own address and is refused because of the added models.
  for (const brain of [{ address }, { address: own.address, args: ['--moa-model', 'moa:team'] }]) {
    await using agent = new AgentProcess({ home, ...brain });
    const { failure } = await agent.say('And Bob?');
    assert.match(JSON.stringify(failure), /policy_blocked.*「不出网」/);
  }
  const signal = new AbortController().signal;
  // Compacting by hand takes another path than a question does, and must be refused too when its
  // model is foreign.
  const compacted = compactConversation(home, new Workers(home, false), 's1', settings.auxiliary.compression, signal);
  await assert.rejects(compacted, { code: 'data_residency_blocked' });
  await using agent = new AgentProcess({ home, address: own.address });
  assert.equal((await agent.say(`Are you there? ${'more '.repeat(6000)}`)).final_message, 'Still here.');
  // Not a single request may have arrived, the automatic summary included.
  assert.deepEqual(foreign.requests, []);
});

const options = { home: folder, mostRows: 9, allowsLoopback: false, signal: new AbortController().signal };

for (const host of ['localhost', '127.1', '::ffff:127.0.0.1', '::']) {
  test(`a server at ${host} isn't asked unless that is allowed`, async () => {
    const database = { name: 'x', type: 'postgresql', host, port: 9, password: '' } as const;
    const ask = (allowsLoopback: boolean) => queryDatabase(database, 'SELECT 1', { ...options, allowsLoopback });
    await assert.rejects(ask(false), { code: 'db_loopback_forbidden' });
    // The different code shows that the host check was passed and the query itself failed.
    await assert.rejects(ask(true), { code: 'db_query_failed' });
  });
}

test('a database file that isn’t there is not made', async () => {
  const missing = { name: 'x', type: 'sqlite', file: join(emptyFolder(), 'none.db'), password: '' } as const;
  await assert.rejects(queryDatabase(missing, 'SELECT 1', options), { code: 'db_query_failed' });
  // SQLite creates a missing file when it opens one for writing, so the error alone wouldn't prove
  // that nothing was left behind.
  assert.equal(existsSync(missing.file), false);
});

test('columns of the same name are all there', async () => {
  const home = emptyFolder();
  saveDatabase(home, 'staff', { type: 'sqlite', file });
  const database = openGranted({ home, variables: {} }, 'staff');
  // Rows are built as objects keyed by column, so without the numbered `name_2` the value Bob
  // would replace Ann.
  const { rows } = await queryDatabase(database, "SELECT name, 'Bob' AS name FROM staff", options);
  assert.deepEqual(rows, [{ name: 'Ann', name_2: 'Bob' }]);
});

test('a password is stored sealed, and goes to no other server', () => {
  const home = emptyFolder();
  const server = { type: 'postgresql', host: 'a.example', user: 'ai' };
  saveDatabase(home, 'x', { ...server, password: 'hunter2' });
  assert.doesNotMatch(readFileSync(join(home, 'databases.json'), 'utf8'), /hunter2/);
  // Type, host, port and user are unchanged, so the stored password stays although the database
  // name is new. With another host, as in the next save, it is dropped and opens as an empty
  // string.
  saveDatabase(home, 'x', { ...server, database: 'shop' });
  assert.equal(openDatabase(home, 'x')?.password, 'hunter2');
  saveDatabase(home, 'x', { ...server, host: 'evil.example' });
  assert.equal(openDatabase(home, 'x')?.password, '');
});

test('a picture written as text holds nobody up', () => {
  // 1.1 million characters without a break: a pattern that starts over at each position would take
  // far too long here. The phone number behind them must still be found.
  const picture = 'iVBORw0KGgo'.repeat(100_000);
  assert.equal(maskText(`${picture} 13812345678`, [], halfCovered), `${picture} 138****5678`);
});

// Numbers keep their first three and last four characters. The card number passes the Luhn check,
// while the order number, one higher, fails it and stays whole. Dates, times and amounts must stay
// readable, and a listed word such as Falcon disappears entirely.
for (const [written, masked] of [
  ['Call 138 1234 5678 or +44 20 7946 0958', 'Call 138****5678 or +44****0958'],
  ['ann.lee@mail.example.com', 'a***@mail.example.com'],
  ['card 4111 1111 1111 1111, order 4111111111111112', 'card 411****1111, order 4111111111111112'],
  ['id 11010519491231002X', 'id 110****002X'],
  ['Project Falcon: 2026-01-02 12:30, 1,234,567.89', 'Project ****: 2026-01-02 12:30, 1,234,567.89'],
] as const) {
  test(`"${written}" becomes "${masked}"`, () => assert.equal(maskText(written, ['Falcon'], halfCovered), masked));
}
