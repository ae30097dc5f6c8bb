import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LocalMemoryRepository } from '../../../core/accounts/sharedMemory/localMemory.ts';
import { ModelPrices } from '../../../core/telemetry/prices/modelPrices.ts';
import { RunTraceRecorder } from '../../../core/telemetry/traces/recorder.ts';
import { WorkflowEngine } from '../engine/engine.ts';
import type { HumanDecision } from '../engine/executors.ts';
import { ended, scripted, workflowOf } from '../engine/testing/scripted.ts';
import { attributeRunCost } from './cost.ts';
import { attachRunTraceRecorder } from './recordRuns.ts';

test('a trace tells what a run did, what it was told to do again, and what that cost', async () => {
  const prices = new ModelPrices();
  prices.setPricingSource(new Map([['pro', { input: 1, output: 1 }]]));
  const fail = (error: unknown) => assert.fail(String(error));
  const recorder = new RunTraceRecorder({
    memory: new LocalMemoryRepository(),
    prices,
    onError: fail,
    onSecretLeak: fail,
  });
  const engine = new WorkflowEngine({ onSeatEvent: (runId, event) => recorder.seatEvent(runId, { ...event }) });
  attachRunTraceRecorder(engine, recorder);
  const workflow = workflowOf({
    start: [['draft'], 'start'],
    draft: [['check'], 'llm_call', { roleId: 'ann' }],
    check: [['end'], 'human_confirm', { question: 'Good?' }],
  });
  recorder.addWorkflowLookup((id) => (id === workflow.id ? workflow : undefined));
  const answers: HumanDecision[] = [{ approved: false, reply: 'Freight is missing' }, { approved: true }];
  const run = engine.startRun(
    workflow,
    scripted({
      llmCall: async (prompt, _roleId, { runId, nodeId }) => {
        recorder.noteLlmCall(runId, nodeId, { prompt, model: 'pro', tokensIn: 900_000, tokensOut: 100_000 });
        return 'Draft';
      },
      humanConfirm: async () => answers.shift() ?? false,
    }),
    { offer: 120 },
  );
  await ended(engine, run);

  const trace = await recorder.load(run.id);
  assert.ok(trace);
  assert.equal(trace.status, 'success');
  assert.equal(trace.workflowName, 'Test');
  const { draft, check } = trace.nodes;
  assert.deepEqual(
    draft?.attempts.map(({ status, output, costCny }) => ({ status, output, costCny })),
    Array.from({ length: 2 }, () => ({ status: 'done', output: 'Draft', costCny: 1 })),
  );
  assert.equal(draft?.attempts[0]?.variables?.offer, '120');
  assert.deepEqual(
    check?.attempts.map(({ status }) => status),
    ['rerun', 'done'],
  );
  assert.match(check?.attempts[0]?.note ?? '', /Freight is missing/);
  assert.ok(trace.seatEvents.some(({ action, nodeId }) => action === 'acquire' && nodeId === 'draft'));
  assert.deepEqual(
    attributeRunCost(trace).byRole.map(({ key, costCny }) => [key, costCny]),
    [['ann', 2]],
  );
});
