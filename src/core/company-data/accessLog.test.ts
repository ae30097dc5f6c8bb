/*
 * Runs DataAccessLog against real files: each test opens its own log in a fresh temporary folder,
 * writes through the recording methods and reads back with queryDataAccess. The tests cover the
 * split by months, the removal of secrets beside a hash that survives it, and the choice of agent
 * calls that count as data access.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { sha256Hex } from '../../base/digest.ts';
import { AccountScope } from '../accounts/accountScope.ts';
import { DataAccessLog, isDataTool } from './accessLog.ts';

const newLog = () => new DataAccessLog(new AccountScope(mkdtempSync(join(tmpdir(), 'access-'))));
/**
 * Month index 3 is April, so this is March's last millisecond in local time, which monthKey uses
 * too.
 */
const lastOfMarch = new Date(2026, 3, 1).getTime() - 1;

test('each month has its file, and a question looks only where it must', () => {
  const log = newLog();
  for (const [at, source] of [
    [lastOfMarch, 'db:old'],
    [lastOfMarch + 1, 'db:new'],
    [lastOfMarch + 2, 'db:new'],
  ] as const) {
    assert.equal(log.recordDataAccess({ action: 'read', source, via: 'workflow', ok: true, at }), true);
  }
  assert.deepEqual(readdirSync(log.auditDir()).sort(), ['2026-03.jsonl', '2026-04.jsonl']);
  assert.deepEqual(log.queryDataAccess({ from: lastOfMarch + 1 }).sources, ['db:new']);
  // The limit of 0 is raised to 1: one record comes back, yet the sources span both months.
  const newest = log.queryDataAccess({ limit: 0 });
  assert.deepEqual([newest.records.map(({ at }) => at), newest.sources], [[lastOfMarch + 2], ['db:new', 'db:old']]);
  assert.equal(log.queryDataAccess({ source: 'db:old', action: 'write' }).records.length, 0);
});

test('the log holds no secrets, and equal questions can be told by their hash', () => {
  const log = newLog();
  const detail = `SELECT 1 -- password=hunter2hunter2 ${'x'.repeat(600)}`;
  const error = 'postgres://ai:password=hunter2hunter2';
  log.recordDataAccess({ action: 'read', source: 'db:a', via: 'trigger', ok: false, detail, error });
  const [record] = log.queryDataAccess().records;
  assert.doesNotMatch(JSON.stringify(record), /hunter2/);
  // 500 characters are kept, and the ellipsis makes one more.
  assert.equal(record?.detail?.length, 501);
  assert.equal(record?.detailHash, sha256Hex(detail).slice(0, 16));
});

test('calls of agents count by what they declare, else by their names', () => {
  assert.deepEqual(['erp_submit', 'my-db', 'dbase', 'update_row', 'sql.run'].filter(isDataTool), [
    'erp_submit',
    'my-db',
    'sql.run',
  ]);
  const log = newLog();
  const declared = { access: 'read', data_sources: ['db:a', 'db:b'] };
  // Neither declared nor named like a data tool, so nothing is written.
  assert.equal(log.recordAgentDataTool('update_row', {}, true, {}), false);
  // The declared sources, joined by a comma, win over the "x" of the input.
  log.recordAgentDataTool('look', { source: 'x' }, true, { runId: 'r' }, undefined, declared);
  log.recordAgentDataTool('erp_submit', { doc_type: 'order' }, true, {});
  const found = log.queryDataAccess().records.map(({ source, action, runId }) => [source, action, runId]);
  assert.deepEqual(found.sort(), [
    ['db:a,db:b', 'read', 'r'],
    ['order', 'write', undefined],
  ]);
});
