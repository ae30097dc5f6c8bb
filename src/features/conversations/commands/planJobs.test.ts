/*
 * Runs createPlanCronJobs against a scheduler that only collects jobs in memory, with the real
 * file system below a temporary folder. The fake scheduler decides by a job's name whether it
 * waits for tasks or fails, so one plan covers a job that is free, one that can't be created and
 * one that is paused. The tests then compare the returned records with what the scheduler
 * received.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { createPlanCronJobs, type ScheduledJob } from './planJobs.ts';

const job = (name: string) => ({ name, schedule: 'daily', cron: '0 9 * * *' });
/**
 * Positions in the task list: Report waits for Collect and Check. A name that isn't here has no
 * prerequisites.
 */
const prerequisites: Readonly<Record<string, readonly number[]>> = { Report: [0, 1] };

function scheduler(folder: string) {
  const saved: ScheduledJob[] = [];
  const needs = {
    planJobPrerequisites: (_plan: unknown, { name }: { readonly name: string }) => prerequisites[name] ?? [],
    planJobPrompt: (_plan: unknown, { name }: { readonly name: string }, dataFolder = '') => `${name} in ${dataFolder}`,
    planDataFolder: (_task: unknown, chainId: string) => join(folder, 'requirements', chainId),
    // Jobs arrive one per call, so taking the first is enough. The id counts saved jobs only:
    // Broken throws before it is saved, which is why Report gets job-2 and not job-3.
    saveRuzuRidaCronJobs: async ([added]: readonly ScheduledJob[]) => {
      if (added?.name === 'Broken') throw new Error('计划不可用');
      if (added) saved.push(added);
      return { created: [`job-${saved.length}`] };
    },
    log: silentLog,
  };
  return { saved, needs };
}

test('jobs wait for their tasks, one that fails keeps none back, and they work where the tasks share files', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'plans-'));
  const { saved, needs } = scheduler(folder);
  const records = await createPlanCronJobs(needs, {
    plan: { jobs: [job('Backup'), job('Broken'), job('Report')], contractRoots: ['D:/data'] },
    tasks: [{ name: 'Collect' }, { name: 'Check' }],
    startsByHand: false,
    chainId: 'chain',
  });
  assert.deepEqual(
    records.map(({ name, cronJobId, afterNames, enabled, error }) => [name, cronJobId, afterNames, enabled, error]),
    [
      ['Backup', 'job-1', '', true, undefined],
      ['Broken', undefined, '', false, '计划不可用'],
      ['Report', 'job-2', 'Collect、Check', false, undefined],
    ],
  );
  // The test made only the temporary root, so the two levels below it come from
  // createPlanCronJobs.
  const shared = join(folder, 'requirements', 'chain');
  assert.equal(existsSync(shared), true);
  assert.deepEqual([saved[0]?.workdir, saved[0]?.prompt], [shared, `Backup in ${shared}`]);
});

test('when the first task is started by hand, no job runs before it', async () => {
  const { saved, needs } = scheduler('');
  const request = { tasks: [{ name: 'Collect' }], startsByHand: true, chainId: 'chain' };
  // Without contract roots no data folder is made, so the scheduler's empty folder is never used
  // and the job has no workdir.
  const plan = { jobs: [job('Backup')], contractRoots: [] };
  const [record] = await createPlanCronJobs(needs, { ...request, plan });
  // Backup has no prerequisites of its own; the start by hand puts position 0 in their place, and
  // that leaves the job disabled.
  assert.deepEqual([record?.after, saved[0]?.enabled, saved[0]?.workdir], [[0], false, undefined]);
  assert.deepEqual(await createPlanCronJobs(needs, { ...request, plan: undefined }), []);
});
