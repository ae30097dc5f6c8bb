/*
 * Runs a small workflow whose steps are real chats of the application, while the workflow engine
 * itself lives in the test's process. Two comparisons feed one piece of advice, a human refuses it
 * once, and the second question is left open while the application restarts. A new engine then
 * reads the run back from the account's database and finishes it. At the end the recorded trace is
 * held against the application's own token statistics.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { TokenStats, TokenUsageEntry } from '../src/bridge/requests/usage.ts';
import { SHARED_MEMORY_FILE } from '../src/core/accounts/sharedMemory/accountMemory.ts';
import { SqliteMemoryRepository } from '../src/core/accounts/sharedMemory/sqliteMemory.ts';
import { ModelPrices } from '../src/core/telemetry/prices/modelPrices.ts';
import { RunTraceRecorder } from '../src/core/telemetry/traces/recorder.ts';
import { WorkflowEngine } from '../src/features/workflow/engine/engine.ts';
import type { HumanDecision, WorkflowExecutors } from '../src/features/workflow/engine/executors.ts';
import { workflowPersister } from '../src/features/workflow/engine/runStore.ts';
import { ended, scripted, workflowOf } from '../src/features/workflow/engine/testing/scripted.ts';
import { attachRunTraceRecorder } from '../src/features/workflow/traces/recordRuns.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication();
after(() => application.stop());
const person = new Person(application);

/**
 * An entry holds the nodes that follow, the kind of node and its settings. North and south both
 * lead to advice, whose goal takes in their results; the single quotes leave the placeholders for
 * the engine to fill.
 */
const workflow = workflowOf({
  start: [['north', 'south'], 'start'],
  north: [['advice'], 'llm_call', { goal: 'Compare: the offer from the north is 120' }],
  south: [['advice'], 'llm_call', { goal: 'Compare: the offer from the south is 140' }],
  advice: [['check'], 'llm_call', { goal: 'Advise on\n${node_north_result}\n${node_south_result}' }],
  check: [['end'], 'human_confirm', { question: '${node_advice_result}' }],
});

const prices = new ModelPrices();
// Gives the practice model a price, without which the check for a cost above zero at the end would
// have nothing to rest on.
prices.setPricingSource(new Map([['quorvane', { input: 4, output: 16 }]]));

/** An engine as a process of its own has it, with what the account's database holds. */
function openEngine() {
  // The path depends on the account, so openEngine is called only after the person has signed in.
  const home = join(application.folder, 'data', 'accounts', person.accountHome());
  const memory = new SqliteMemoryRepository(join(home, SHARED_MEMORY_FILE));
  // An error in the recorder or a reported secret leak fails the test instead of passing
  // unnoticed.
  const fail = (error: unknown) => assert.fail(String(error));
  const traces = new RunTraceRecorder({ memory, prices, onError: fail, onSecretLeak: fail });
  const engine = new WorkflowEngine({ persister: workflowPersister(memory) });
  attachRunTraceRecorder(engine, traces);
  return { engine, traces };
}

test('employees of the chat compare, advise and correct themselves, across a restart of the application', async () => {
  await person.beSignedIn();
  const turns: string[] = [];
  /** Each step is a chat of its own. */
  const llmCall: WorkflowExecutors['llmCall'] = async (prompt, roleId, { runId, nodeId }) => {
    turns.push(nodeId);
    const chat = await person.newChat(roleId);
    await person.send(chat, prompt);
    // The usage entry may come later than the answer. While find gives undefined the wait goes on,
    // so the step is noted only with its real token counts.
    const used = await application.page.until<TokenUsageEntry>(`quorvane.getTokenRecent({}).then((recent) =>
      recent.find(({ conversationId }) => conversationId === '${chat}'))`);
    // life is read when a step runs, not when llmCall is made, so a step after the restart would
    // be noted in the new recorder. It has to be set before the first run starts.
    life.traces.noteLlmCall(runId, nodeId, { ...used, prompt });
    // The practice model repeats what it heard, then says what else it can do.
    const [, answer = ''] = (await person.linesOf(chat)).at(-1)?.match(/“(.*?)”/s) ?? [];
    return answer;
  };
  let life = openEngine();
  const first = life.engine;
  const asked = Promise.withResolvers<string>();
  // The first question takes this refusal and sends the run back to advice with the reply. The
  // second finds the list empty, hands its question to asked and never settles, which keeps the
  // run waiting.
  const answers: HumanDecision[] = [{ approved: false, reply: 'Freight is missing' }];
  const humanConfirm = async (question: string) => {
    const answer = answers.shift();
    if (answer) return answer;
    asked.resolve(question);
    return await new Promise<never>(() => {});
  };
  const run = first.startRun(workflow, scripted({ llmCall, humanConfirm }));
  // The s flag lets the dots cross line breaks. The order matters: both offers come first, then
  // the correction, which shows that the second advice heard the refusal.
  assert.match(await asked.promise, /north is 120.*south is 140.*Freight is missing/s);

  life.traces.close();
  await application.restart();
  life = openEngine();
  const second = life.engine;
  // The new engine knows nothing of the run until hydrate has read the stored ones, so this comes
  // before resuming by id.
  await second.hydrate();
  const resumed = await second.resumeWaitingRun(workflow, run.id, scripted({ llmCall }));
  assert.equal((await ended(second, resumed)).status, 'success');
  // Sorted, since north and south may run in either order. Advice stands twice for the refusal,
  // and a third would mean that the restart repeated finished work.
  assert.deepEqual(turns.toSorted(), ['advice', 'advice', 'north', 'south']);

  const trace = await life.traces.load(run.id);
  const { total } = await application.page.run<TokenStats>('quorvane.getTokenStats()');
  // The totals agree only if the trace kept its steps across both engines and the application has
  // counted no other chats.
  assert.deepEqual(
    [trace?.totals.tokensIn, trace?.totals.tokensOut, trace?.nodes.advice?.attempts.length],
    [total.tokensIn, total.tokensOut, 2],
  );
  assert.ok(Number(trace?.totals.costCny) > 0);
});
