/*
 * Runs small workflows through the engine with scripted employees and people, and checks what a
 * host can observe: events, status, checkpoint and the prompts and questions that were asked.
 * Where the order of parallel steps matters, promises that the test resolves itself hold a step
 * back until another has come far enough, so no test depends on a clock. A restart is played by a
 * second engine that reads the persister which the first one wrote to. Texts such as "a v2" or
 * "from a" carry their origin, so that an expected prompt shows which result went into it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { WorkflowDefinition } from '../document/definition.ts';
import { WorkflowEngine } from './engine.ts';
import type { HumanDecision, StepContext } from './executors.ts';
import type { WorkflowRun } from './run.ts';
import { ended, RunsInJson, scripted, workflowOf } from './testing/scripted.ts';

/**
 * Lets promises that can already settle do so, along with whatever they set off. Used where there
 * is no event to wait for, above all to show that nothing more happens.
 */
const nextTurns = async () => {
  for (let turn = 0; turn < 5; turn++) await new Promise(setImmediate);
};

/** Two employees side by side, a third joins their work. */
const diamond = workflowOf({
  start: [['a', 'b'], 'start'],
  a: [['join']],
  b: [['join']],
  join: [['end'], 'llm_call', { prompt: '${node_a_result} + ${node_b_result}' }],
});

test('a step begins once all before it are done, and hears their results', async () => {
  const engine = new WorkflowEngine();
  const asked: string[] = [];
  const events: string[] = [];
  engine.on('run:started', () => events.push('started'));
  engine.on('node:completed', ({ node }) => events.push(node.id));
  engine.on('run:completed', ({ run }) => events.push(`${run.status}, ${engine.getActiveRuns().length} active`));
  const llmCall = async (prompt: string, _role: unknown, { nodeId }: { nodeId: string }) => {
    asked.push(prompt);
    return `from ${nodeId}`;
  };
  const run = engine.startRun(diamond, scripted({ llmCall }));
  // Checked without an await in between: `run:started` is sent before `startRun` returns, so
  // listeners have to be there beforehand.
  assert.deepEqual(events, ['started']);
  await ended(engine, run);
  assert.deepEqual(asked, ['a', 'b', 'from a + from b']);
  // The run is no longer among the active ones when `run:completed` is sent, so a listener may
  // count them without subtracting it.
  assert.deepEqual(events, ['started', 'start', 'a', 'b', 'join', 'end', 'success, 0 active']);
});

test('a failed run goes on where it stopped, also in the next process', async () => {
  const persister = new RunsInJson();
  const first = new WorkflowEngine({ persister });
  const begun: string[] = [];
  const isDone = Promise.withResolvers<void>();
  // Step a is held until b has completed, so the failure surely finds finished work beside it that
  // mustn't be done again.
  first.on('node:completed', ({ node }) => node.id === 'b' && isDone.resolve());
  let isBroken = true;
  const executors = scripted({
    llmCall: async (_prompt, _role, { nodeId }) => {
      begun.push(nodeId);
      if (nodeId !== 'a' || !isBroken) return nodeId;
      await isDone.promise;
      throw new Error('no paper');
    },
  });
  const workflow = workflowOf({ start: [['a', 'b'], 'start'], a: [['j']], b: [['c']], c: [['j']], j: [['end']] });
  const run = await ended(first, first.startRun(workflow, executors));
  assert.match(run.error ?? '', /no paper/);

  isBroken = false;
  const second = new WorkflowEngine({ persister });
  assert.deepEqual(await second.hydrate(), { recovered: 1, markedFailed: 0 });
  const again = second.getRun(run.id) ?? run;
  await second.retryFromFailed(workflow, again, executors);
  assert.equal(again.status, 'success');
  // Sorted, because c may run before the failure or only after the retry. Either way it runs once,
  // as does b; only a, which failed, is asked twice.
  assert.deepEqual(begun.toSorted(), ['a', 'a', 'b', 'c', 'j']);
  // The step that joins both ways still comes last, although one of them was finished in the first
  // process.
  assert.equal(begun.at(-1), 'j');
});

test('a run that was going on when the process died has failed, and keeps its progress', async () => {
  const persister = new RunsInJson();
  const stuck = new WorkflowEngine({ persister });
  const reached = Promise.withResolvers<void>();
  const never = scripted({
    llmCall: async (_prompt, _role, { nodeId }) => {
      if (nodeId === 'a') return 'kept';
      reached.resolve();
      // Step b never ends, so the stored run stays as it would if the process had died in the
      // middle of it.
      return await new Promise<never>(() => {});
    },
  });
  const chain = workflowOf({ start: [['a'], 'start'], a: [['b']], b: [['end']] });
  const run = stuck.startRun(chain, never);
  await reached.promise;

  // The second restart reads what the first one left behind. A persister may load runs without
  // their checkpoints, so marking a run as failed mustn't cost the stored progress.
  for (const _restart of [1, 2]) {
    const engine = new WorkflowEngine({ persister });
    await engine.hydrate();
    assert.equal(engine.getRun(run.id)?.status, 'failed');
    assert.equal(persister.loadById(run.id)?.checkpoint?.variables.node_a_result, 'kept');
  }
});

/**
 * The second slot of the branch is empty, so a condition that isn't met leads nowhere. No step
 * leads to `always`; `join` names it as a predecessor in effect, and must not wait for it.
 */
const branching = (condition: string) =>
  workflowOf({
    start: [['choose'], 'start'],
    choose: [['high', ''], 'branch', { condition }],
    high: [['join']],
    always: [['join']],
    join: [['end']],
  });

// With a total of 1200 the first condition holds and the second doesn't. The third isn't carried
// out as code: it counts as not met, and the run still succeeds.
for (const [condition, done] of [
  ['total > 1000', ['start', 'choose', 'high', 'join', 'end']],
  ['total > 5000', ['start', 'choose']],
  ['constructor.constructor("return process")()', ['start', 'choose']],
] as const) {
  test(`a branch takes one way: ${condition}`, async () => {
    const engine = new WorkflowEngine();
    const run = await ended(engine, engine.startRun(branching(condition), scripted(), { total: 1200 }));
    assert.equal(run.status, 'success');
    assert.deepEqual(run.checkpoint?.completedNodes, done);
  });
}

test('a person sends work back, and what was built on it is done again before they are asked anew', async () => {
  const workflow = workflowOf({
    start: [['one'], 'start'],
    one: [['two']],
    two: [['three']],
    three: [['check']],
    check: [['end'], 'human_confirm', { question: 'Is ${node_three_result} right?' }],
  });
  // The first refusal names step two, so two and three are redone. The next ones name no step, and
  // only three, directly before the question, is redone. That makes one version of one, two of two
  // and four of three.
  const answers: HumanDecision[] = [
    { approved: false, reply: 'Freight is missing', targetNodeIds: ['two'] },
    { approved: false, reply: 'Shorter' },
    { approved: false, reply: 'Warmer' },
    { approved: true, reply: 'Good' },
  ];
  const prompts = new Map<string, string[]>();
  const questions: string[] = [];
  const engine = new WorkflowEngine();
  const executors = scripted({
    llmCall: async (prompt, _role, { nodeId }) => {
      // The number of prompts a step has had becomes the version in its answer, which is how the
      // questions below show that each one is about fresh work.
      const asked = [...(prompts.get(nodeId) ?? []), prompt];
      prompts.set(nodeId, asked);
      return `${nodeId} v${asked.length}`;
    },
    humanConfirm: async (question) => {
      questions.push(question);
      return answers.shift() ?? false;
    },
  });
  const run = await ended(engine, engine.startRun(workflow, executors));
  assert.equal(run.status, 'success');
  assert.deepEqual(questions, ['Is three v1 right?', 'Is three v2 right?', 'Is three v3 right?', 'Is three v4 right?']);
  const times = (nodeId: string) => prompts.get(nodeId)?.length;
  assert.deepEqual([times('one'), times('two'), times('three')], [1, 2, 4]);
  // The step that is sent back gets the reply together with its own refused version. The s flag
  // lets the pattern run across lines.
  assert.match(prompts.get('two')?.[1] ?? '', /第 1 次人工退回.*Freight is missing.*two v1/s);
  // Three is redone only because its input changed; the remark was meant for two and isn't passed
  // on.
  assert.doesNotMatch(prompts.get('three')?.[1] ?? '', /Freight/);
  // Only the newest reply is in the prompt: "Shorter", from the refusal before, must not appear
  // anywhere after the first line.
  assert.match(prompts.get('three')?.[3] ?? '', /^three\n(?!.*Shorter).*Warmer/s);
  // The words that came with the approval are kept as the choice of the step, for later steps to
  // use.
  assert.equal(run.checkpoint?.variables.node_check_choice, 'Good');
});

test('two people send the same work back, and its next version follows both', async () => {
  const workflow = workflowOf({
    start: [['notes'], 'start'],
    notes: [['offer']],
    offer: [['finance', 'legal']],
    finance: [['end'], 'human_confirm', { question: '${node_offer_result}' }],
    legal: [['end'], 'human_confirm', { question: '${node_offer_result}' }],
  });
  const prompts: string[] = [];
  const questions: string[] = [];
  const areBothAsked = Promise.withResolvers<void>();
  const isSentBack = Promise.withResolvers<void>();
  const isSentBackTwice = Promise.withResolvers<void>();
  const engine = new WorkflowEngine();
  // Tells that the second refusal has arrived, while the offer is still being rewritten for the
  // first.
  engine.on('node:rerun', ({ node }) => node.id === 'legal' && isSentBackTwice.resolve());
  const executors = scripted({
    llmCall: async (prompt, _role, { nodeId }) => {
      prompts.push(prompt);
      // The calls are notes, offer, offer, offer. The third is the rewrite after finance's
      // refusal: it lets legal refuse as well, and is then held until the engine has taken that
      // in. So the second refusal always meets a rewrite under way.
      if (prompts.length === 3) isSentBack.resolve();
      if (prompts.length === 3) await isSentBackTwice.promise;
      return `${nodeId} ${prompts.length}`;
    },
    humanConfirm: async (question, { nodeId }) => {
      questions.push(question);
      if (questions.length > 2) return true;
      if (questions.length === 2) areBothAsked.resolve();
      // Finance waits until both have been asked, and legal until the rewrite has begun. Without
      // this, one refusal could come before the other person had seen the offer.
      await (nodeId === 'legal' ? isSentBack : areBothAsked).promise;
      return { approved: false, reply: `More ${nodeId}` };
    },
  });
  await ended(engine, engine.startRun(workflow, executors));
  assert.deepEqual(questions, ['offer 2', 'offer 2', 'offer 4', 'offer 4']);
  // Both replies stand in the last prompt, in the order in which they were given.
  assert.match(prompts[3] ?? '', /^offer\n.*More finance\nMore legal/s);
  // Notes ran once and the offer three times; one more call would mean that the two refusals were
  // handled one after the other.
  assert.equal(prompts.length, 4);
});

test('a person corrects the advice of three employees, and the run outlives the process', async () => {
  const persister = new RunsInJson();
  const workflow = workflowOf({
    start: [['north', 'south'], 'start'],
    north: [['advice']],
    south: [['advice']],
    advice: [['check'], 'llm_call', { goal: 'Advise: ${node_north_result}, ${node_south_result}' }],
    check: [['end'], 'human_confirm', { question: '${node_advice_result}' }],
  });
  const turns: string[] = [];
  const llmCall = async (prompt: string, _role: unknown, { nodeId }: { nodeId: string }) => {
    turns.push(nodeId);
    // Answers differently only if the reply of the person has reached the prompt, so the second
    // question proves that it did.
    return prompt.includes('Freight is missing') ? 'North, with freight' : `${nodeId}'s words`;
  };
  const first = new WorkflowEngine({ persister });
  const corrected = Promise.withResolvers<string>();
  const humanConfirm = async (question: string) => {
    if (question === "advice's words") return { approved: false, reply: 'Freight is missing' };
    corrected.resolve(question);
    // The second question stays open, which leaves the run waiting for a person when the next
    // engine takes over.
    return await new Promise<never>(() => {});
  };
  const run = first.startRun(workflow, scripted({ llmCall, humanConfirm }));
  assert.equal(await corrected.promise, 'North, with freight');
  // Gives saves that are still under way their turns before the second engine reads the runs.
  await nextTurns();

  const second = new WorkflowEngine({ persister });
  await second.hydrate();
  assert.equal(second.getRun(run.id)?.status, 'waiting_human');
  const resumed = await second.resumeWaitingRun(workflow, run.id, scripted({ llmCall }));
  assert.equal((await ended(second, resumed)).status, 'success');
  // Resuming asks the person again but no employee: the corrected advice comes from the
  // checkpoint, so the four turns stay four.
  assert.deepEqual(turns, ['north', 'south', 'advice', 'advice']);
});

test('a run that still waits after a restart can be stopped, once, and keeps its progress', async () => {
  const persister = new RunsInJson();
  const checkpoint = { variables: { node_a_result: 'kept' }, completedNodes: ['start', 'a'] };
  // Stored by hand, so the engine below knows the run from disk alone and has no step of it at
  // work.
  persister.save({
    ...{ id: 'wfrun_1', workflowId: 'wf', status: 'waiting_human', startedAt: 1, idempotencyKey: 'wf_1' },
    checkpoint,
  });
  const engine = new WorkflowEngine({ persister });
  await engine.hydrate();
  const events: string[] = [];
  engine.on('run:cancelled', ({ run }) => events.push(run.id));
  // The second call finds a run that has already ended, gives false and sends no second event.
  assert.deepEqual([engine.cancelRun('wfrun_1'), engine.cancelRun('wfrun_1')], [true, false]);
  assert.deepEqual(events, ['wfrun_1']);
  await nextTurns();
  const next = new WorkflowEngine({ persister });
  await next.hydrate();
  // A third reader checks that the stop itself was stored, and that storing it left the checkpoint
  // as it was.
  const { status, checkpoint: stored } = (await next.rehydrateRun('wfrun_1')) ?? assert.fail();
  assert.deepEqual([status, stored], ['cancelled', checkpoint]);
});

test('a stopped run ends at once, without a word of its steps', async () => {
  const engine = new WorkflowEngine();
  const events: string[] = [];
  engine.on('node:failed', () => events.push('node:failed'));
  engine.on('run:cancelled', ({ error }) => events.push(error));
  const entered = Promise.withResolvers<AbortSignal>();
  const llmCall = (_prompt: string, _role: unknown, { signal }: { signal: AbortSignal }) => {
    entered.resolve(signal);
    // Fails as soon as it is aborted, as a real call would. That failure comes from the stop and
    // must not be reported as `node:failed`.
    return new Promise<string>((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)));
  };
  const run = engine.startRun(diamond, scripted({ llmCall }));
  const signal = await entered.promise;
  // The list is worked out from left to right, so the engine is asked about running steps before
  // the run is stopped.
  assert.deepEqual([engine.hasRunningNodes(run.id), engine.cancelRun(run.id, 'enough')], [true, true]);
  assert.equal(signal.aborted, true);
  await nextTurns();
  assert.deepEqual(events, ['enough']);
  // A run that has ended takes neither a second stop nor a word from a person.
  assert.deepEqual([engine.cancelRun(run.id), engine.noteInterjection(run.id, 'too late')], [false, false]);
});

test('a step begins only once the work that it builds on is on disk', async () => {
  const isSavingOther = Promise.withResolvers<void>();
  let onDisk: readonly string[] = [];
  // A slow disk: a save counts as written only some turns after it began. The run may go on
  // meanwhile, which is the gap this test looks into.
  const save = async ({ checkpoint }: WorkflowRun) => {
    if (checkpoint?.completedNodes.includes('other')) isSavingOther.resolve();
    await nextTurns();
    onDisk = checkpoint?.completedNodes ?? [];
  };
  const engine = new WorkflowEngine({ persister: { save, loadAll: () => [] } });
  const workflow = workflowOf({ start: [['other', 'a'], 'start'], other: [['end']], a: [['b']], b: [['end']] });
  const llmCall = async (_prompt: string, _role: unknown, { nodeId }: StepContext) => {
    // Step a ends while the save that holds only `other` is still being written. If the engine
    // took the end of that save for its own, b would begin before a is on disk.
    if (nodeId === 'a') await isSavingOther.promise;
    if (nodeId === 'b') assert.ok(onDisk.includes('a'), `Only ${onDisk} are on disk`);
    return nodeId;
  };
  // A failed assertion inside the employee's call is thrown into the engine and surfaces as the
  // error of the run, so this line is what makes the test fail.
  assert.equal((await ended(engine, engine.startRun(workflow, scripted({ llmCall })))).error, undefined);
});

test('what an employee still does after a stop wakes nobody', async () => {
  const engine = new WorkflowEngine();
  const isStopped = Promise.withResolvers<void>();
  // These employees don't heed the signal and go on after the stop. One then ends with words that
  // offer a choice, the other asks a question outright; neither may reach a person.
  const llmCall = async (_prompt: string, _role: unknown, step: StepContext) => {
    await isStopped.promise;
    return step.nodeId === 'a' ? 'A or B' : ((await step.waitForHumanInput?.({ question: 'Which?' })) ?? '');
  };
  const unwanted = () => assert.fail('Nobody is to be asked');
  const events: string[] = [];
  engine.on('node:waiting_human', ({ node }) => events.push(node.id));
  const run = engine.startRun(diamond, scripted({ llmCall, humanConfirm: unwanted, choiceGate: unwanted }));
  await nextTurns();
  engine.cancelRun(run.id);
  isStopped.resolve();
  await nextTurns();
  // The late results change nothing: the run stays cancelled, can't be stopped again, and no step
  // has reported that it waits.
  assert.deepEqual([run.status, engine.cancelRun(run.id), events], ['cancelled', false, []]);
});

test('a run fails with its first failure, and asks nobody any more', async () => {
  const engine = new WorkflowEngine();
  const isBroken = Promise.withResolvers<void>();
  engine.on('node:failed', () => isBroken.resolve());
  const workflow = workflowOf({ start: [['a', 'b', 'c'], 'start'], a: [['end']], b: [['end']], c: [['end']] });
  const llmCall = async (_prompt: string, _role: unknown, step: StepContext) => {
    // Steps b and c go on only after the failure of a has been reported, which fixes which failure
    // is the first.
    if (step.nodeId !== 'a') await isBroken.promise;
    if (step.nodeId === 'c') await step.waitForHumanInput?.({ question: 'Which?' });
    throw new Error(`no ${step.nodeId}`);
  };
  const humanConfirm = () => assert.fail('Nobody is to be asked');
  const run = await ended(engine, engine.startRun(workflow, scripted({ llmCall, humanConfirm })));
  // The later failure of b replaces neither the error nor the step at which the run is said to
  // have stopped.
  assert.deepEqual([run.status, run.currentNodeId], ['failed', 'a']);
  assert.match(run.error ?? '', /no a$/);
});

test('a branch whose chosen step is gone chooses again', async () => {
  const engine = new WorkflowEngine();
  const failing = scripted({ llmCall: () => Promise.reject(new Error('no')) });
  // 1200 is over 1000, so the branch chooses `high`, which then fails. The choice itself is
  // already part of the run's progress.
  const run = await ended(engine, engine.startRun(branching('total > 1000'), failing, { total: 1200 }));
  // `high` still exists, but the branch no longer leads to it. The stored choice therefore can't
  // be followed, and the condition has to be decided again, now for `higher`.
  const edited = workflowOf({
    start: [['choose'], 'start'],
    choose: [['higher', ''], 'branch', { condition: 'total > 1000' }],
    higher: [['end']],
    high: [['end']],
  });
  await engine.retryFromFailed(edited, run, scripted());
  assert.equal(run.checkpoint?.variables.node_higher_result, 'higher done');
});

test('a run does not go on with a workflow that was broken meanwhile', async () => {
  const engine = new WorkflowEngine();
  const run = await ended(
    engine,
    engine.startRun(diamond, scripted({ llmCall: () => Promise.reject(new Error('no')) })),
  );
  // Both steps now lead to `joint`, which doesn't exist. The retry checks the workflow before it
  // touches the run, so the run stays failed and can be tried again with a sound one.
  const edited = workflowOf({ start: [['a', 'b'], 'start'], a: [['joint']], b: [['joint']], join: [['end']] });
  await assert.rejects(engine.retryFromFailed(edited, run, scripted()), /a .*joint/);
  assert.equal(run.status, 'failed');
});

// Each workflow has a single flaw, so that the message can be tied to it. In `diamond` the start
// is the first node and the end the last, so the slices remove just these.
for (const [what, workflow, message] of [
  ['no start', { ...diamond, nodes: diamond.nodes.slice(1) }, /缺少 start/],
  ['no end', { ...diamond, nodes: diamond.nodes.slice(0, -1) }, /缺少 end/],
  ['an unknown step', workflowOf({ start: [['a'], 'start'], a: [['gone', 'end']] }), /a .*gone/],
  ['an empty slot outside of a branch', workflowOf({ start: [['a'], 'start'], a: [['', 'end']] }), /a /],
  ['a circle', workflowOf({ start: [['a'], 'start'], a: [['b']], b: [['a', 'end']] }), /环引用.*a/],
  ['an engine that is not there', workflowOf({ start: [['a'], 'start'], a: [['end'], 'delegate'] }), /delegate/],
] satisfies [string, WorkflowDefinition, RegExp][]) {
  test(`refuses a workflow with ${what}`, () => {
    const engine = new WorkflowEngine();
    assert.throws(() => engine.startRun(workflow, scripted()), message);
    // The refusal is thrown by `startRun` itself and leaves no run behind that would take up a
    // place.
    assert.equal(engine.getActiveRuns().length, 0);
  });
}

test('no more runs than allowed, and each admission is given back', async () => {
  const counted = { admitted: 0, released: 0 };
  const admitRun = () => {
    counted.admitted += 1;
    return () => {
      counted.released += 1;
    };
  };
  const engine = new WorkflowEngine({ maxConcurrentRuns: 1, admitRun });
  const run = engine.startRun(diamond, scripted());
  // Refused for the limit before `admitRun` is asked; otherwise the count below would be two
  // admissions, one of them for a run that never began.
  assert.throws(() => engine.startRun(diamond, scripted()), /最大并发工作流数 \(1\)/);
  await ended(engine, run);
  // What `admitRun` gave is called once when the run ends, so a host can count its places by it.
  assert.deepEqual(counted, { admitted: 1, released: 1 });
});
