/*
 * Saves states of runs through the persister into an account's memory in a temporary folder, and
 * compares what was written with what can be loaded. A wrapper around the memory's `write` notes
 * the node of each state and can fail like a full disk. Most states share one run id, so they meet
 * in the same pause between two writes. The later tests add a change of account, a flush beneath a
 * working engine, and chains of runs that go on from each other.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { mock, test } from 'node:test';
import { AccountScope } from '../../../core/accounts/accountScope.ts';
import { accountScopedMemoryRepository } from '../../../core/accounts/sharedMemory/accountMemory.ts';
import type { NewMemoryEntry } from '../../../core/accounts/sharedMemory/memoryEntry.ts';
import { TASK_RUN_SCOPE } from '../../../core/telemetry/traces/storedTraces.ts';
import { WorkflowEngine } from '../../workflow/engine/engine.ts';
import type { WorkflowRun } from '../../workflow/engine/run.ts';
import { taskRunPersister } from './snapshots.ts';
import { taskRunSourceIds } from './sourceRuns.ts';

/** Notes what reaches the disk. */
function newAccount() {
  const scope = new AccountScope(mkdtempSync(join(tmpdir(), 'snapshots-')));
  scope.setActiveAccountKey('ann');
  const memory = accountScopedMemoryRepository({ scope, onDegraded: () => assert.fail() });
  const disk = { isFull: false, written: [] as unknown[] };
  const write = async (entry: NewMemoryEntry) => {
    // Thrown before the push, so `written` holds no state that the full disk refused.
    if (disk.isFull) throw new Error('ENOSPC');
    disk.written.push((entry.value as WorkflowRun).currentNodeId);
    return memory.write(entry);
  };
  const snapshots = taskRunPersister({ read: memory.read, write });
  // The persister has to hear of the change while the old key still holds, or waiting states would
  // be written into the next account.
  scope.beforeAccountKeyChange(() => snapshots.leaveAccount());
  return { scope, memory, disk, snapshots };
}

/**
 * The id is the same unless `more` replaces it. The checkpoint matters: `loadById` gives nothing
 * for a run without one.
 */
const runAt = (currentNodeId: string, more: Partial<WorkflowRun> = {}): WorkflowRun => ({
  id: 'wfrun_1',
  workflowId: 'wf',
  status: 'running',
  startedAt: 1,
  currentNodeId,
  idempotencyKey: 'wf_1',
  checkpoint: { variables: {}, completedNodes: [] },
  ...more,
});

test('a run that works is written twice a second at most, its end at once', async (at) => {
  mock.timers.enable({ apis: ['setTimeout'] });
  at.after(() => mock.timers.reset());
  const { disk, snapshots } = newAccount();
  await snapshots.save(runAt('a'));
  const changing = runAt('b');
  // The write of `a` began a pause, so both states wait. `c` takes the place of `b` but shares its
  // promise: one write settles both saves, and `b` never reaches the disk.
  const saves = [snapshots.save(changing), snapshots.save(runAt('c'))];
  changing.currentNodeId = 'changed later';
  assert.deepEqual([disk.written, (await snapshots.loadById('wfrun_1'))?.currentNodeId], [['a'], 'c']);
  // Ends the pause and writes `c`, which begins the next pause; that is why `d` has to wait below.
  mock.timers.tick(500);
  await Promise.all(saves);
  const waits = snapshots.save(runAt('d'));
  // A run that waits for a person is written at once. This drops the older `d` and settles its
  // promise too, so the long tick afterwards finds nothing left to write.
  await Promise.all([snapshots.save(runAt('card', { status: 'waiting_human' })), waits]);
  mock.timers.tick(5000);
  assert.deepEqual(disk.written, ['a', 'c', 'card']);
});

test('a full disk fails who saved, and the older state stays', async () => {
  const { disk, snapshots } = newAccount();
  await snapshots.save(runAt('a'));
  const waits = snapshots.save(runAt('b'));
  disk.isFull = true;
  // An ended run doesn't wait for the pause. Its failed write also rejects the save of `b`, whose
  // place it took.
  const ends = snapshots.save(runAt('end', { status: 'success' }));
  await Promise.all([assert.rejects(ends, /ENOSPC/), assert.rejects(waits, /ENOSPC/)]);
  assert.equal((await snapshots.loadById('wfrun_1'))?.currentNodeId, 'a');
});

test('at an account switch all is saved where it belongs, and nothing follows into the next account', async () => {
  const { memory, scope, snapshots } = newAccount();
  await snapshots.save(runAt('a'));
  void snapshots.save(runAt('b'));
  // Leaving writes the waiting `b` for `ann` and marks the unfinished `wfrun_1` as left. Its later
  // state `c` is therefore dropped without an error, while the new id `wfrun_ben` is saved for
  // `ben`.
  scope.setActiveAccountKey('ben');
  await snapshots.save(runAt('c', { status: 'cancelled' }));
  await snapshots.save(runAt('x', { id: 'wfrun_ben' }));
  assert.deepEqual(
    (await memory.listSummaries(TASK_RUN_SCOPE)).map(({ key }) => key),
    ['wfrun_ben'],
  );
  scope.setActiveAccountKey('ann');
  assert.equal((await snapshots.loadById('wfrun_1'))?.currentNodeId, 'b');
});

test('at the end of the application the newest state of a run that works is on disk', async () => {
  const { memory, snapshots } = newAccount();
  const engine = new WorkflowEngine({ persister: snapshots });
  const workflow = { id: 'wf', name: '', version: 1 };
  const nodes = [
    { id: 'start', type: 'start' as const, next: ['write'] },
    { id: 'write', type: 'llm_call' as const, next: ['end'], config: { roleId: 'r', goal: 'g' } },
    { id: 'end', type: 'end' as const, next: [] },
  ];
  const atWork = Promise.withResolvers<void>();
  // Tells that the step has begun and then never answers, so the run is still at work when the
  // flush comes.
  const llmCall = () => {
    atWork.resolve();
    return new Promise<never>(() => {});
  };
  const run = engine.startRun({ ...workflow, nodes }, { llmCall } as never);
  await atWork.promise;
  for (const step of ['one', 'two']) {
    engine.setRunVariable(run.id, 'step', step, true);
    await new Promise(setImmediate);
  }
  // No turn passes between this change and the flush, so the flush itself has to wait until the
  // engine hands the state over.
  engine.setRunVariable(run.id, 'step', 'three', true);
  await snapshots.flush();
  // Read from the memory and not by `loadById`, which would also return a state that is still
  // waiting.
  const stored = (await memory.read(TASK_RUN_SCOPE, run.id))?.value as WorkflowRun;
  assert.equal(stored.checkpoint?.variables.step, 'three');
});

test('a run knows those that it goes on from, of its own workflow', async () => {
  const { snapshots } = newAccount();
  const add = (id: string, of: string, workflowId = 'wf') =>
    snapshots.save(runAt('a', { id: `wfrun_${id}`, workflowId, status: 'success', rerunOf: { runId: `wfrun_${of}` } }));
  // `a` and `b` name each other, so the chain must stop at the first id that it meets again.
  // `other` belongs to `wf2`, which ends the chain of `c` after `c` itself.
  await Promise.all([add('a', 'b'), add('b', 'a'), add('c', 'other'), add('other', 'a', 'wf2')]);
  // Thirty runs in a row, 0 to 29, each naming the next: longer than the limit of 20 that is
  // expected below.
  for (let index = 0; index < 30; index++) await add(`${index}`, `${index + 1}`);
  await snapshots.save(runAt('a', { id: 'wfrun_light', status: 'success', checkpoint: undefined }));
  assert.deepEqual(await taskRunSourceIds(snapshots, 'wfrun_a'), ['wfrun_a', 'wfrun_b']);
  assert.deepEqual(await taskRunSourceIds(snapshots, 'wfrun_c'), ['wfrun_c']);
  assert.equal((await taskRunSourceIds(snapshots, 'wfrun_0')).length, 20);
  for (const unknown of ['wfrun_light', 'wfrun_gone', '']) {
    assert.deepEqual(await taskRunSourceIds(snapshots, unknown), []);
  }
});
