import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { WorkflowDefinition } from '../document/definition.ts';
import { WorkflowEngine } from './engine.ts';
import type { HumanDecision } from './executors.ts';
import { ended, RunsInJson, scripted, workflowOf } from './testing/scripted.ts';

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
  assert.deepEqual(events, ['started']);
  await ended(engine, run);
  assert.deepEqual(asked, ['a', 'b', 'from a + from b']);
  assert.deepEqual(events, ['started', 'start', 'a', 'b', 'join', 'end', 'success, 0 active']);
});

test('a failed run goes on where it stopped, also in the next process', async () => {
  const persister = new RunsInJson();
  const first = new WorkflowEngine({ persister });
  const begun: string[] = [];
  const isDone = Promise.withResolvers<void>();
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
  assert.deepEqual(begun.toSorted(), ['a', 'a', 'b', 'c', 'j']);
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
      return await new Promise<never>(() => {});
    },
  });
  const chain = workflowOf({ start: [['a'], 'start'], a: [['b']], b: [['end']] });
  const run = stuck.startRun(chain, never);
  await reached.promise;

  for (const _restart of [1, 2]) {
    const engine = new WorkflowEngine({ persister });
    await engine.hydrate();
    assert.equal(engine.getRun(run.id)?.status, 'failed');
    assert.equal(persister.loadById(run.id)?.checkpoint?.variables.node_a_result, 'kept');
  }
});

const branching = (condition: string) =>
  workflowOf({
    start: [['choose'], 'start'],
    choose: [['high', ''], 'branch', { condition }],
    high: [['join']],
    always: [['join']],
    join: [['end']],
  });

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
  const answers: HumanDecision[] = [
    { approved: false, reply: 'Freight is missing', targetNodeIds: ['two'] },
    { approved: false, reply: 'Shorter' },
    { approved: true, reply: 'Good' },
  ];
  const prompts = new Map<string, string[]>();
  const questions: string[] = [];
  const engine = new WorkflowEngine();
  const executors = scripted({
    llmCall: async (prompt, _role, { nodeId }) => {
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
  assert.deepEqual(questions, ['Is three v1 right?', 'Is three v2 right?', 'Is three v3 right?']);
  const times = (nodeId: string) => prompts.get(nodeId)?.length;
  assert.deepEqual([times('one'), times('two'), times('three')], [1, 2, 3]);
  assert.match(prompts.get('two')?.[1] ?? '', /第 1 次人工退回.*Freight is missing.*two v1/s);
  assert.doesNotMatch(prompts.get('three')?.[1] ?? '', /Freight/);
  assert.equal(run.checkpoint?.variables.node_check_choice, 'Good');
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
    return prompt.includes('Freight is missing') ? 'North, with freight' : `${nodeId}'s words`;
  };
  const first = new WorkflowEngine({ persister });
  const corrected = Promise.withResolvers<string>();
  const humanConfirm = async (question: string) => {
    if (question === "advice's words") return { approved: false, reply: 'Freight is missing' };
    corrected.resolve(question);
    return await new Promise<never>(() => {});
  };
  const run = first.startRun(workflow, scripted({ llmCall, humanConfirm }));
  assert.equal(await corrected.promise, 'North, with freight');
  await nextTurns();

  const second = new WorkflowEngine({ persister });
  await second.hydrate();
  assert.equal(second.getRun(run.id)?.status, 'waiting_human');
  const resumed = await second.resumeWaitingRun(workflow, run.id, scripted({ llmCall }));
  assert.equal((await ended(second, resumed)).status, 'success');
  assert.deepEqual(turns, ['north', 'south', 'advice', 'advice']);
});

test('a run that still waits after a restart can be stopped, once', async () => {
  const persister = new RunsInJson();
  persister.save({
    ...{ id: 'wfrun_1', workflowId: 'wf', status: 'waiting_human', startedAt: 1, idempotencyKey: 'wf_1' },
    checkpoint: { variables: {}, completedNodes: [] },
  });
  const engine = new WorkflowEngine({ persister });
  await engine.hydrate();
  const events: string[] = [];
  engine.on('run:cancelled', ({ run }) => events.push(run.id));
  assert.deepEqual([engine.cancelRun('wfrun_1'), engine.cancelRun('wfrun_1')], [true, false]);
  assert.deepEqual(events, ['wfrun_1']);
});

test('a stopped run ends at once, without a word of its steps', async () => {
  const engine = new WorkflowEngine();
  const events: string[] = [];
  engine.on('node:failed', () => events.push('node:failed'));
  engine.on('run:cancelled', ({ error }) => events.push(error));
  const entered = Promise.withResolvers<AbortSignal>();
  const llmCall = (_prompt: string, _role: unknown, { signal }: { signal: AbortSignal }) => {
    entered.resolve(signal);
    return new Promise<string>((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)));
  };
  const run = engine.startRun(diamond, scripted({ llmCall }));
  const signal = await entered.promise;
  assert.deepEqual([engine.hasRunningNodes(run.id), engine.cancelRun(run.id, 'enough')], [true, true]);
  assert.equal(signal.aborted, true);
  await nextTurns();
  assert.deepEqual(events, ['enough']);
  assert.deepEqual([engine.cancelRun(run.id), engine.noteInterjection(run.id, 'too late')], [false, false]);
});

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
  assert.throws(() => engine.startRun(diamond, scripted()), /最大并发工作流数 \(1\)/);
  await ended(engine, run);
  assert.deepEqual(counted, { admitted: 1, released: 1 });
});
