/*
 * Runs the fetch tool against a real agent process, with a small SQLite database and a local HTTP
 * server in the part of the ERP. The setup at the top is shared by the tests and must finish in
 * its order: data first, then the servers, then the registration of both sources. After that,
 * queries go through grants, service, sampling, masking and access log together. The last tests
 * call masking and result building directly, with stubs for failures that the real service would
 * not give on demand.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { mkdtempSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { after, test } from 'node:test';
import { until } from '../../../tests/until.ts';
import type { Loose } from '../../base/loose.ts';
import { AccountScope } from '../accounts/accountScope.ts';
import { findFreePort } from '../runtime/freePort.ts';
import { DataAccessLog } from './accessLog.ts';
import { buildDataFetchResult, compactFetchResult } from './fetchResult.ts';
import { runDataFetchTool } from './fetchTool.ts';
import { RunMasking } from './masking.ts';
import { clientOf } from './service.ts';

const folder = mkdtempSync(join(tmpdir(), 'fetch-'));
const file = join(folder, 'shop.db');
{
  // `using` closes the database at the end of the block, before the agent is told of the file.
  using database = new DatabaseSync(file);
  // Ids run from 1 to 10001, odd ones in the south. The phone follows from the id: 1 gives
  // 13810000001, 201 gives 13810000201.
  database.exec(`CREATE TABLE orders AS WITH RECURSIVE n(id) AS (SELECT 1 UNION ALL SELECT id + 1 FROM n WHERE id < 10001)
    SELECT id, CASE id % 2 WHEN 0 THEN 'north' ELSE 'south' END AS region, '138' || (10000000 + id) AS phone FROM n`);
}

// The agent's own service, with a database and an ERP.
const erp = createServer((_, response) => response.end(JSON.stringify({ documents: [{ no: 1 }, { no: 2 }] })));
await new Promise<void>((resolve) => erp.listen(0, '127.0.0.1', resolve));
const port = await findFreePort();
const program = join(import.meta.dirname, '../../../agent/main.ts');
const env = { ...process.env, QUORVANE_HOME: join(folder, 'agent'), QUORVANE_API_TOKEN: 'token' };
const agent = spawn(process.execPath, [program, '--__serve', '--port', String(port)], { env, stdio: 'inherit' });
after(() => {
  agent.kill();
  erp.close();
});
const service = {
  getStatus: () => 'ready' as const,
  getBaseUrl: () => `http://127.0.0.1:${port}`,
  getBearerToken: () => 'token',
};
const client = clientOf(service, 10_000);
assert.ok(client);
// The process needs time to start, so the sources are registered only once it answers.
await until(() => client.get('/v1/health'));
await client.put('/v1/db/sources/shop', { type: 'sqlite', file });
const { port: erpPort } = erp.address() as AddressInfo;
await client.put('/v1/erp/status', { provider: 'books', address: `http://127.0.0.1:${erpPort}/query`, key: 'k' });

const scope = new AccountScope(join(folder, 'data'));
const masking = new RunMasking(() => service);
const accessLog = new DataAccessLog(scope);
/**
 * `db:gone` is granted but never registered. A query for it passes the grants and fails at the
 * service.
 */
const granted = new Set(['db:shop', 'db:gone', 'erp:order']);
const needs = {
  scope,
  service: () => service,
  grants: { isSourceAllowed: (key: string) => granted.has(key) },
  masking,
  accessLog,
};
const query = (sql: string, more: Loose = {}, audit = {}) =>
  runDataFetchTool(needs, 'data.db_query', { source: 'shop', sql, ...more }, audit);

test('a run for an outside model gets a masked sample and the keys, the file has all rows, and tools get real values', async () => {
  masking.planMaskingForWorkflow('w', true);
  // The stub calls `start` at once, which ties the run to workflow `w`. The plan for `w` is made
  // before that.
  masking.attachResidencyBinding({ on: (_, start) => start({ run: { id: 'run', workflowId: 'w' } }) });
  // 201 rows are one more than travel whole, the smallest result that gets sampled.
  const sql = 'SELECT * FROM orders WHERE id <= 201';
  const result = await query(sql, {}, { runId: 'run', nodeId: 'step 1' });
  // Only the 20 sample rows are masked, with one phone in each, hence 20 cells.
  assert.deepEqual([result.rowCount, result.rows.length, result.masked], [201, 20, { cells: 20 }]);
  // Of the ids 1 to 201, 101 are odd and 100 even. South comes first because the first row is odd.
  assert.deepEqual(result.keys, [
    { column: 'region', value: 'south', rows: 101 },
    { column: 'region', value: 'north', rows: 100 },
  ]);
  const [{ phone } = {}] = result.rows;
  assert.match(String(phone), /^\[PHONE-/);
  const restored = await masking.restoreDeepForRun(client, 'run', { call: [`Call ${phone}`], times: 2 });
  assert.deepEqual(restored, { call: ['Call 13810000001'], times: 2 });
  // The blank in `step 1` has become an underscore, and 12 characters of the checksum follow.
  assert.match(result.file ?? '', /data-exports.run.step_1-\w{12}\.csv$/);
  // The last row is outside the sample, and its phone stands there unmasked.
  assert.match(readFileSync(result.file ?? '', 'utf8'), /201,south,13810000201/);
  // Without a run nothing is masked, and the higher bound lets all rows through.
  assert.equal((await query(sql, { inlineMax: 500 }, { via: 'trigger' })).rows[0]?.phone, '13810000001');
});

// Each `ask` is a function, so the query starts inside its own test. The pattern looks for what a
// person needs in the message, such as the count or the source.
for (const [what, ask, message] of [
  ['more rows than can be worked with', () => query('SELECT * FROM orders'), /10001/],
  ['a second statement', () => query('SELECT 1; DROP TABLE orders'), /SELECT \/ WITH/],
  ['fewer rows than expected', () => query('SELECT 1', { expectRows: { min: 2 } }), /2/],
  ['a source without a grant', () => query('SELECT 1', { source: 'salaries' }), /db:salaries/],
  ['a source that nobody knows', () => query('SELECT 1', { source: 'gone' }), /gone/],
] as const) {
  test(`refuses ${what}, and notes it`, async () => {
    await assert.rejects(ask(), message);
    // Refusals must leave a record too, whether they come from the grants, the check of the SQL,
    // the service or the count of rows.
    assert.equal(accessLog.queryDataAccess({ limit: 1 }).records[0]?.ok, false);
  });
}

test('the ERP is asked by type of document; a full page counts as cut off', async () => {
  // The server gives the same two documents whatever is asked. A limit of 3 leaves room and
  // passes; with 2 the page is full.
  const ask = (limit: number) => runDataFetchTool(needs, 'data.erp_query', { docType: 'order', filters: { limit } });
  const { source, rows } = await ask(3);
  assert.deepEqual([source, rows], ['erp:books', [{ no: 1 }, { no: 2 }]]);
  await assert.rejects(ask(2), { code: 'DATA_FETCH_TRUNCATED' });
  // Its key goes to no other address.
  const moved = await client.put('/v1/erp/status', { provider: 'books', address: 'https://evil.example' });
  assert.partialDeepStrictEqual(moved, { configured: true, hasKey: false });
});

test('masking that fails lets nothing through', async () => {
  const rows = [{ name: 'a⁂b', n: 1 }];
  const broken = { postRaw: async () => ({ masked_text: 'a\n⁂⁂\nb', session_id: 's' }) };
  await assert.rejects(masking.maskRows(broken, 'other', rows), { code: 'MASKING_FAILED' });
  // The refused reply named a session, yet the run must not count as having one.
  assert.equal(masking.runHasMaskSessions('other'), false);
  // The special character in the cell comes back as an asterisk, also when masking succeeds.
  assert.deepEqual((await masking.maskRows(client, 'other', rows)).rows, [{ name: 'a*b', n: 1 }]);
  // With no service at all, a run that this object was never told about is refused instead of
  // being passed on unmasked.
  const down = new RunMasking(() => null);
  const result = buildDataFetchResult('data.db_query', { source: 'x' }, { rows }, 0);
  await assert.rejects(down.maskFetchResultIfNeeded('after a restart', result), { code: 'MASKING_NOT_READY' });
});

test('a page that isn’t the last counts as cut off; without a file the sample goes on', () => {
  const build = (answer: Loose) => buildDataFetchResult('data.db_query', { source: 'x' }, answer, 0);
  assert.throws(() => build({ data: { items: [{ a: 1 }], total: 2 } }), { code: 'DATA_FETCH_TRUNCATED' });
  // The 201 values all differ, more than half the number of rows, so there are no keys either.
  const result = build({ rows: Array.from({ length: 201 }, (_, a) => ({ a })) });
  const compact = compactFetchResult(result, {
    writeFile: () => {
      throw new Error('full');
    },
  });
  assert.deepEqual([compact.rows.length, compact.file, compact.keys], [20, undefined, undefined]);
});
