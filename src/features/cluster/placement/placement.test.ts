import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { HelperRuns } from '../../workflow/dynamic-runs/inFlight.ts';
import { WorkflowEngine } from '../../workflow/engine/engine.ts';
import { ended, scripted, workflowOf } from '../../workflow/engine/testing/scripted.ts';
import { crew } from '../../workflow/scale-out/testing/crew.ts';
import { compare, launch, offers } from '../../workflow/scale-out/testing/launch.ts';
import { decodeCheckpoint, encodeCheckpoint, type PartOwner } from './checkpoint.ts';
import type { Cluster, Dispatch, DispatchResult } from './cluster.ts';
import { buildDistributedExecutors, type NodeDispatched } from './executors.ts';
import { helpersPerPart, withClusterDynamicRun } from './scaleOut.ts';

type Answer = (dispatch: Dispatch) => DispatchResult | Promise<DispatchResult>;

/** Two machines beside this one. */
function team(answer: Answer, { isEncrypted = true } = {}) {
  const sent: Dispatch[] = [];
  const node = (nodeId: string) =>
    ({ nodeId, host: `${nodeId}.local`, status: 'online', roles: ['employee'] }) as const;
  const cluster: Cluster = {
    machines: { refresh: async () => {}, get: () => ({ legions: ['sales'], busy: 0 }), noteAssigned() {} },
    getOnlineNodes: () => [node('here'), node('ann'), node('bob')],
    getSelf: () => ({ nodeId: 'here' }),
    async dispatchTask(dispatch) {
      sent.push(dispatch);
      return dispatch.roleId === 'cluster.cancel' ? { status: 'success' } : answer(dispatch);
    },
    isEncrypted: () => isEncrypted,
    isPreDispatchFailure: (error) => String(error).includes('ECONNREFUSED'),
    pickWorkerNode: (_strategy, [first]) => first,
  };
  return { cluster, sent, kinds: () => sent.map(({ roleId }) => roleId) };
}

async function runStep(config: object, answer: Answer, { isEncrypted = true, stopsAt = '' } = {}) {
  const { cluster, sent, kinds } = team(answer, { isEncrypted });
  const told: NodeDispatched[] = [];
  const workflow = workflowOf({
    start: [['work'], 'start'],
    work: [['end'], 'llm_call', { goal: 'Work', model: 'provider/m', ...config }],
  });
  const needs = {
    ...{ cluster, log: silentLog, schedulingStrategy: () => 'load_balance', resolveRoleName: (id: string) => id },
    isConnectorHere: (id: string) => id === 'mine',
    credentialFor: () => ({ provider: 'provider', apiKey: 'secret-key' }),
    emit: (event: NodeDispatched) => {
      told.push(event);
      if (event.dispatchStatus === stopsAt) queueMicrotask(() => engine.cancelRun(run.id));
    },
  };
  const placed = { runId: () => 'run', permissionMode: () => 'craft' as const };
  let here = 0;
  const base = scripted({ llmCall: async () => `done here ${++here}` });
  const engine = new WorkflowEngine();
  const run = engine.startRun(workflow, buildDistributedExecutors(needs, base, workflow, placed));
  await ended(engine, run);
  return { run, sent, kinds, here, places: told.map(({ dispatchStatus }) => dispatchStatus) };
}

const succeeds: Answer = () => ({ status: 'success', output: { text: 'done there' } });

for (const [what, config, places] of [
  ['on the machine that has least to do', {}, ['dispatched', 'done']],
  ['here, where its settings say so', { targetMachine: 'local' }, ['local']],
  ['here, when its machine is off', { targetMachine: 'carl' }, ['fallback']],
  ['here, when no machine has its department', { legionId: 'lawyers' }, ['fallback']],
  ['where its department is', { legionId: 'sales' }, ['dispatched', 'done']],
  ['here, when it needs a connector of this machine', { picked: { connectorIds: ['mine'] } }, ['local']],
] as const) {
  test(`a step is done ${what}`, async () => {
    const { run, here, places: seen } = await runStep(config, succeeds);
    assert.deepEqual([run.status, seen, here], ['success', places, places.length === 1 ? 1 : 0]);
  });
}

for (const [what, answer, kinds] of [
  ['fails there', () => ({ status: 'failed', error: 'no paper' }), ['worker.run']],
  ['may have begun there', () => Promise.reject(new Error('lost')), ['worker.run', 'cluster.cancel']],
  ['never got there', () => Promise.reject(new Error('ECONNREFUSED')), ['worker.run']],
] as const) {
  test(`a step that ${what} is never done here`, async () => {
    const attempt = await runStep({}, answer);
    assert.deepEqual([attempt.run.status, attempt.here, attempt.kinds()], ['failed', 0, kinds]);
  });
}

test('the end of a run ends its work on other machines', async () => {
  const { run, kinds } = await runStep({}, () => new Promise(() => {}), { stopsAt: 'dispatched' });
  assert.deepEqual([run.status, kinds()], ['cancelled', ['worker.run', 'cluster.cancel']]);
});

test('a model key travels only where nobody else can read it', async () => {
  const open = await runStep({}, succeeds, { isEncrypted: false });
  const safe = await runStep({}, succeeds);
  assert.deepEqual(
    [open, safe].map(({ sent }) => JSON.stringify(sent).includes('secret-key')),
    [false, true],
  );
});

for (const [sizes, helpers, shares] of [
  [[5, 1], 4, [3, 1]],
  [[1, 1], 1, [1, 1]],
  [[2, 2], 4, [2, 2]],
] as const) {
  test(`${helpers} helpers for parts of ${sizes} are ${shares}`, () => {
    assert.deepEqual(helpersPerPart(sizes, helpers), shares);
  });
}

const owner = (indices: readonly number[], more: Partial<PartOwner> = {}): PartOwner => ({
  ...{ nodeId: 'ann', runId: 'part-1', taskId: 'task', indices, sources: [] },
  ...more,
});

for (const [what, owners] of [
  ['names a shard twice', [owner([0, 2]), owner([1, 2])]],
  ['leaves a shard out', [owner([0, 1])]],
  ['has too many parts', Array.from({ length: 17 }, () => owner([0]))],
  ['is too long', [owner([0, 1, 2], { nodeId: 'a'.repeat(32_001) })]],
  ['names no run', [owner([0, 1, 2], { runId: '../x' })]],
] as const) {
  test(`a checkpoint that ${what} starts nothing`, () => {
    assert.throws(() => decodeCheckpoint(encodeCheckpoint(owners), 3), { __workflowNoRetry: true });
  });
}

test('machines share the shards of a step, and only those of a machine that fails are done again', async () => {
  const helpers = crew({});
  let failures = 1;
  const { cluster, sent } = team(async (dispatch) => {
    if (dispatch.targetNodeId === 'bob' && failures-- > 0) return { status: 'failed', error: 'out of paper' };
    const output = await helpers(dispatch.payload as never);
    return { status: 'success', output };
  });
  const dynamicRun = withClusterDynamicRun({ cluster, helperRuns: new HelperRuns(), log: silentLog }, helpers);
  const { engine, run, last } = launch({ dynamicRun }, { workflow: compare(), input: { offers: offers.slice(0, 6) } });
  await ended(engine, run);
  assert.equal(run.status, 'success');
  assert.deepEqual(last('done')?.missing, []);
  const shards = sent.map(({ payload }) =>
    (payload.vars as { shards: { label: string }[] }).shards.map(({ label }) => label),
  );
  assert.deepEqual(shards.slice(0, 2), [
    ['2', '5'],
    ['3', '6'],
  ]);
  assert.deepEqual(shards.slice(2).flat(), ['6']);
});
