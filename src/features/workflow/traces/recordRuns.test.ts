/*
 * Runs small workflows through an engine with scripted answers and checks the traces that the
 * recorder keeps of them. `recordedEngine` connects engine and recorder, with prices and memory of
 * its own for each test. A test then starts a run, waits until it has ended, and loads the trace
 * by the id of the run. What the trace holds comes from the engine's events, its seat events and
 * the usage that model calls report.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LocalMemoryRepository } from '../../../core/accounts/sharedMemory/localMemory.ts';
import { ModelPrices } from '../../../core/telemetry/prices/modelPrices.ts';
import { RunTraceRecorder } from '../../../core/telemetry/traces/recorder.ts';
import type { EngineConfiguration } from '../engine/configuration.ts';
import { WorkflowEngine } from '../engine/engine.ts';
import type { HumanDecision } from '../engine/executors.ts';
import { ended, scripted, workflowOf } from '../engine/testing/scripted.ts';
import { crew } from '../scale-out/testing/crew.ts';
import { attributeRunCost } from './cost.ts';
import { attachRunTraceRecorder } from './recordRuns.ts';

/** An engine whose runs are recorded. */
function recordedEngine(configuration: EngineConfiguration = {}) {
  const prices = new ModelPrices();
  // Prices are per million tokens: the 900,000 in and 100,000 out of a call below cost 1 together.
  prices.setPricingSource(new Map([['pro', { input: 1, output: 1 }]]));
  // Throws as soon as the recorder reports an error or a leak, instead of letting it pass
  // unnoticed.
  const fail = (error: unknown) => assert.fail(String(error));
  const recorder = new RunTraceRecorder({
    memory: new LocalMemoryRepository(),
    prices,
    onError: fail,
    onSecretLeak: fail,
  });
  const onSeatEvent: EngineConfiguration['onSeatEvent'] = (runId, event) => recorder.seatEvent(runId, { ...event });
  // Comes after the spread, so it replaces an `onSeatEvent` that the caller passes.
  const engine = new WorkflowEngine({ ...configuration, onSeatEvent });
  // Has to happen before a run starts, or its first events would go unheard.
  attachRunTraceRecorder(engine, recorder);
  return { engine, recorder };
}

test('a trace tells what a run did, what it was told to do again, and what that cost', async () => {
  const { engine, recorder } = recordedEngine();
  const workflow = workflowOf({
    start: [['draft'], 'start'],
    draft: [['check'], 'llm_call', { roleId: 'ann' }],
    check: [['end'], 'human_confirm', { question: 'Good?' }],
  });
  recorder.addWorkflowLookup((id) => (id === workflow.id ? workflow : undefined));
  // Taken from the front, one for each question: the no sends the draft back, the yes lets the run
  // end.
  const answers: HumanDecision[] = [{ approved: false, reply: 'Freight is missing' }, { approved: true }];
  const run = engine.startRun(
    workflow,
    scripted({
      llmCall: async (prompt, _roleId, { runId, nodeId }) => {
        // The ids of run and step tell the recorder whose attempt has to bear the tokens.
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
  // The rejection doesn't touch the status of the draft's first attempt: it is `check` that gets
  // `rerun`, and the reply as its note.
  assert.deepEqual(
    draft?.attempts.map(({ status, output, costCny }) => ({ status, output, costCny })),
    Array.from({ length: 2 }, () => ({ status: 'done', output: 'Draft', costCny: 1 })),
  );
  // The offer was passed as a number; the trace holds it as text.
  assert.equal(draft?.attempts[0]?.variables?.offer, '120');
  assert.deepEqual(
    check?.attempts.map(({ status }) => status),
    ['rerun', 'done'],
  );
  assert.match(check?.attempts[0]?.note ?? '', /Freight is missing/);
  assert.ok(trace.seatEvents.some(({ action, nodeId }) => action === 'acquire' && nodeId === 'draft'));
  // Two drafts at 1 each. The check used no tokens and has no cost, so it gets no bucket.
  assert.deepEqual(
    attributeRunCost(trace).byRole.map(({ key, costCny }) => [key, costCny]),
    [['ann', 2]],
  );
});

test('a step that asked what its helpers may cost is one attempt, with all that they and their planner spent', async () => {
  // The plan below has two parts, more than the one helper allowed here, so the step has to ask
  // before it goes on.
  const { engine, recorder } = recordedEngine({ scaleOutCostGate: { maxHelpers: 1 } });
  const workflow = workflowOf({ start: [['sort'], 'start'], sort: [['end']] }, { agentMode: 'multi' });
  const plan = ['Sort the letters', 'Sort the parcels'];
  const run = await ended(engine, engine.startRun(workflow, scripted({ dynamicRun: crew({ plan }) })));
  const trace = await recorder.load(run.id);
  const attempts = trace?.nodes.sort?.attempts ?? [];
  // A single row also shows that entering the step again after the question opened no second
  // attempt.
  assert.deepEqual(
    attempts.map(({ status, tokensIn }) => [status, tokensIn]),
    // Its plan, a review and a check of the answer cost 10 each, the helpers 100.
    [['done', 130]],
  );
});
