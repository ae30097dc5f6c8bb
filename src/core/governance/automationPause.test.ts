import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { listAudit, openAuditTrail } from '../../base/log/auditTrail.ts';
import { silentLog } from '../../base/log/log.ts';
import { AccountScope } from '../accounts/accountScope.ts';
import { emptyDevice, writeFiles } from '../accounts/testing/homes.ts';
import { AutomationRecord, doReconcile, type ScheduledJob } from './automationPause.ts';

const FILE = 'local-automation-paused.json';

function open(jobs: readonly ScheduledJob[], failing: readonly string[] = []) {
  const device = emptyDevice();
  const close = openAuditTrail(join(device, 'audit'));
  const running = new Map(jobs.map((job) => [job.id, job]));
  const set = (enabled: boolean) => async (id: string) => {
    // Whatever happens from here on, the job is known to be ours.
    if (!enabled) assert.ok(JSON.parse(readFileSync(join(device, FILE), 'utf8')).pausedIds.includes(id));
    const job = running.get(id);
    if (!job || failing.includes(id)) return false;
    running.set(id, { ...job, enabled });
    return true;
  };
  const ops = { list: async () => [...running.values()], pause: set(false), resume: set(true) };
  const reconcile = (isClosed: boolean) =>
    doReconcile({
      gateClosed: () => isClosed,
      record: new AutomationRecord(new AccountScope(device)),
      ops,
      logger: silentLog,
      now: () => 7,
    });
  const enabled = () => [...running.values()].filter((job) => job.enabled).map(({ id }) => id);
  return { device, running, reconcile, enabled, close };
}

test('exactly the jobs that the policy paused go on when it lets them', async () => {
  const jobs = [
    { id: 'a', name: 'Report', enabled: true },
    { id: 'b', enabled: false },
    { id: 'c', enabled: true },
    { id: 'd', enabled: true },
  ];
  const { device, running, reconcile, enabled, close } = open(jobs, ['c']);
  assert.deepEqual(await reconcile(true), { action: 'paused', paused: ['a', 'd'], resumed: [], failed: ['c'] });
  const [entry] = listAudit();
  assert.deepEqual([entry?.result, entry?.subject, entry?.reason], ['fail', 'Report, c, d', 'failed: c']);
  const stored = () => JSON.parse(readFileSync(join(device, FILE), 'utf8'));
  assert.deepEqual([enabled(), stored()], [['c'], { version: 1, pausedIds: ['a', 'd'], pausedAt: 7 }]);
  running.delete('d');
  assert.deepEqual(await reconcile(false), { action: 'resumed', paused: [], resumed: ['a'], failed: [] });
  assert.deepEqual([enabled(), stored()], [['a', 'c'], { version: 1, pausedIds: [] }]);
  assert.equal((await reconcile(false)).action, 'none');
  close();
});

test('a record that somebody edited is read as far as it makes sense', () => {
  const device = emptyDevice();
  writeFiles(device, { [FILE]: { pausedIds: ['a', '', 5, 'a'], pausedAt: 'x' } });
  assert.deepEqual(new AutomationRecord(new AccountScope(device)).read(), { version: 1, pausedIds: ['a'] });
});
