/*
 * Drives whole runs of the engine through a step named compare and checks what comes out: the
 * prompts its employee got, the variables in the checkpoint and the reports on shared work. Each
 * test launches a run with a played crew of helpers, waits until it has ended, and then looks at
 * `asked` for the employee's turns and at `last` for the latest report of a kind. Order is
 * controlled with event loop turns and hand-resolved promises instead of timers. Tests about a
 * restart give a second engine the same persister.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { WorkflowEngine } from '../engine/engine.ts';
import type { WorkflowExecutors } from '../engine/executors.ts';
import { ended, RunsInJson, scripted, workflowOf } from '../engine/testing/scripted.ts';
import type { DynamicRunRequest } from './dynamicRun.ts';
import { crew } from './testing/crew.ts';
import { byRow, compare, launch, offers } from './testing/launch.ts';

/**
 * `needs` may name a piece by its position or by its label. Prices, Terms and History need nothing
 * and can start together; Advice waits for two of them. Report needs all the others, so no helper
 * gets it: it becomes part of what the employee is told at the merge.
 */
const plan = [
  { label: 'Prices', task: 'Compare the prices' },
  { label: 'Terms', task: 'Compare the terms' },
  { label: 'Advice', task: 'Say which offer is best', needs: [0, 'Terms'] },
  { label: 'History', task: 'Look up earlier orders' },
  { label: 'Report', task: 'Write one report', needs: [0, 1, 2, 3] },
];

test('twelve helpers do a row each after a person agreed, and the employee merges in the order of the rows', async () => {
  const questions: string[] = [];
  // `push` gives the new length, so this notes the question and agrees to it in one go.
  const humanConfirm = async (question: string) => questions.push(question) > 0;
  // The later the row, the sooner its helper is done.
  const work = async ({ label }: { label: string }) => {
    // Row 1 waits eleven turns and row 12 none, so results arrive in reverse. A merge in order of
    // arrival would fail the check on the prompt below.
    for (let turn = Number(label); turn < 12; turn++) await nextTurn();
    return { seen: Number(label) };
  };
  const { engine, run, asked, last } = launch({ humanConfirm, dynamicRun: crew({ work }) });
  await ended(engine, run);
  assert.equal(run.error, undefined);
  assert.equal(questions.length, 1);
  assert.match(questions[0] ?? '', /12 个分身.* 12 个分片/);
  assert.equal(asked.length, 1);
  const results = offers.map(({ id }) => ({ shard: String(id), result: { seen: id } }));
  // The whole list must stand in the prompt as one piece of JSON, which fixes both the order of
  // the rows and the form of each entry.
  assert.ok(asked[0]?.includes(JSON.stringify(results)), asked[0]);
  assert.equal(run.checkpoint?.variables.node_compare_result, 'answer 1');
  assert.equal(last('done')?.helpersPeak, 12);
  // What the step remembered for a retry is gone once it has its answer. The emptied record itself
  // must still be there, as a missing one would give undefined here instead of 0.
  assert.equal(run.checkpoint?.variables.__scale_out && Object.keys(run.checkpoint.variables.__scale_out).length, 0);
});

// Each row takes away one condition for sharing. The last one has a crew with a usable plan, so
// that only the side effect can be what keeps the employee alone.
for (const [why, workflow, executors, input] of [
  ['a person wants it so', compare(), { humanConfirm: async () => false }, { offers }],
  ['there are too few rows', compare(), {}, { offers: offers.slice(0, 2) }],
  ['there are no rows', compare(), {}, { offers: 'none' }],
  ['only a sample is there', compare(), {}, { offers: { rows: offers, sampled: true } }],
  ['the planner sees nothing to share', compare({}), {}, {}],
  ['nobody runs helpers', compare(), { dynamicRun: undefined }, { offers }],
  ['helpers are turned off', compare(), { scaleOutEnabled: () => false }, { offers }],
  ['the workflow wants it so', compare({ scalable: byRow }, 'single'), {}, { offers }],
  ['the step wants it so', compare({ multiAgent: false }), {}, {}],
  ['it writes outside', compare({ sideEffect: { businessKey: 'x' } }), { dynamicRun: crew({ plan }) }, {}],
] as const) {
  test(`the employee works alone when ${why}`, async () => {
    // The case's executors are spread last, so `dynamicRun: undefined` really removes the crew
    // that stands before it.
    const { engine, run, asked } = launch({ dynamicRun: crew({}), ...executors }, { workflow, input });
    await ended(engine, run);
    assert.equal(run.status, 'success', run.error);
    // Exactly one turn with the bare task: no results, notes or hints of a failed attempt at
    // sharing may be added to it.
    assert.deepEqual(asked, ['Compare']);
  });
}

test('a row that fails is tried again; a run that failed on it goes on with that row alone, also in the next process', async () => {
  const persister = new RunsInJson();
  const done: string[] = [];
  let isBroken = true;
  const dynamicRun = crew({
    work: ({ label }) => {
      // Noted before the throw, so that failed attempts count too. That is how the two tries at
      // row 7 can be seen further down.
      done.push(label);
      if (label === '7' && isBroken) throw new Error('no price');
      return label;
    },
  });
  const { engine, run, last, executors, workflow } = launch({ dynamicRun }, { persister });
  await ended(engine, run);
  assert.match(run.error ?? '', /「compare」有 1 个分片没做完：7（Error: no price）/);
  assert.deepEqual(last('failed')?.missing, ['7']);
  assert.equal(done.filter((label) => label === '7').length, 2);

  isBroken = false;
  // Emptied in place, because the crew's `work` holds on to this same array.
  done.length = 0;
  // A new engine that knows only what the persister kept plays the next process.
  const next = new WorkflowEngine({ persister, getSeatCap: () => 12 });
  let resumed: number | undefined;
  next.on('node:scale_out', (report) => {
    resumed = report.resumed;
  });
  await next.hydrate();
  const again = next.getRun(run.id) ?? run;
  await next.retryFromFailed(workflow, again, executors);
  assert.equal(again.status, 'success', again.error);
  // Of twelve rows, eleven come from memory and only row 7 is worked on again.
  assert.deepEqual([done, resumed], [['7'], 11]);
});

test('what helpers did before somebody edited the step is of no use', async () => {
  const done: string[] = [];
  let isBroken = true;
  const work = ({ label }: { label: string }) => {
    if (isBroken && label === '2') throw new Error('no price');
    // Noted after the throw, unlike in the test before: here the list holds finished rows only.
    return done.push(label);
  };
  const { engine, run, executors } = launch({ dynamicRun: crew({ work }) }, { input: { offers: offers.slice(0, 3) } });
  await ended(engine, run);
  assert.equal(run.status, 'failed');
  isBroken = false;
  // The changed goal makes the kept results of rows 1 and 3 stale. With the step unedited, row 2
  // alone would be left to do.
  await engine.retryFromFailed(compare({ scalable: byRow, goal: 'Compare in euros' }), run, executors);
  assert.deepEqual(done, ['1', '3', '1', '2', '3']);
});

test('a task is cut into sub-tasks, split further, reviewed, merged and corrected', async () => {
  const given = new Map<string, string>();
  const dynamicRun = crew({
    plan,
    work: ({ label, data }) => {
      given.set(label, String(data));
      // Prices is called twice. At first it hands back a split; once the parts are done their
      // results are in its data, "net done" is found there, and it answers for the whole.
      if (label !== 'Prices' || String(data).includes('net done')) return `${label} done`;
      return { split: [{ label: 'net', task: 'Net prices' }, 'Freight costs'] };
    },
    reviews: [
      { conflicts: ['3 or 4 days'], followups: [{ label: 'Terms', task: 'Ask when they deliver' }] },
      undefined,
    ],
    issues: [['The date is missing']],
  });
  const { engine, run, asked, last } = launch({ dynamicRun }, { workflow: compare({}) });
  await ended(engine, run);
  assert.equal(run.error, undefined);
  // A Map keeps a key where it was first set, so the second call for Prices doesn't move it. The
  // part without a label is called by its number, "Prices / 2", and the follow-up, whose label is
  // taken, becomes "Terms (2)".
  assert.deepEqual(
    [...given.keys()],
    ['Prices', 'Terms', 'History', 'Prices / net', 'Prices / 2', 'Advice', 'Terms (2)'],
  );
  assert.match(given.get('Advice') ?? '', /Prices: Prices done\n- Terms: Terms done/);
  assert.match(given.get('Terms (2)') ?? '', /3 or 4 days/);
  const [merge = '', correction = ''] = asked;
  assert.match(merge, /"shard":"Prices","result":"Prices done"/);
  // Parts of a split reach the employee only through the answer of the piece they came from.
  assert.doesNotMatch(merge, /Prices \/ net/);
  assert.match(merge, /- Write one report/);
  assert.match(merge, /3 or 4 days/);
  assert.match(correction, /answer 1[\s\S]*- The date is missing/);
  assert.equal(run.checkpoint?.variables.node_compare_result, 'answer 2');
  const { splits, followups, reviewRounds, revised, takenOver } = last('done') ?? {};
  // Two rounds of review: the first asks for the follow-up, the second finds nothing more. Report
  // doesn't count as taken over, since it was the employee's from the start.
  assert.deepEqual([splits, followups, reviewRounds, revised, takenOver], [1, 1, 2, true, undefined]);
});

// Unlike a failed row of data, which fails the run, a failed piece of a planned task goes to the
// employee. Advice needs Terms and yet isn't listed, so it was done without that result.
test('what helpers leave undone the employee does itself', async () => {
  const work = ({ label }: { label: string }) => {
    if (label === 'Terms') throw new Error('no idea');
    return 'done';
  };
  const { engine, run, asked, last } = launch({ dynamicRun: crew({ plan, work }) }, { workflow: compare({}) });
  await ended(engine, run);
  assert.equal(run.status, 'success', run.error);
  assert.match(asked[0] ?? '', /- Terms: Compare the terms/);
  assert.deepEqual(last('done')?.takenOver, ['Terms']);
});

// The crew has a plan ready, so the lone turn shows that the seat cap alone decided.
test('with a single seat, where helpers would only queue, no model cuts the task', async () => {
  const options = { workflow: compare({}), getSeatCap: () => 1 };
  const { engine, run, asked } = launch({ dynamicRun: crew({ plan }) }, options);
  await ended(engine, run);
  assert.deepEqual(asked, ['Compare']);
});

// The cast gets a text past the type, as a stored document could. All five rows then run at once.
test('a number of helpers that is none sets no limit', async () => {
  const scalable = { ...byRow, maxWorkers: 'many' as unknown as number };
  const input = { offers: offers.slice(0, 5) };
  const { engine, run, last } = launch({ dynamicRun: crew({}) }, { workflow: compare({ scalable }), input });
  await ended(engine, run);
  assert.equal(last('done')?.helpersPeak, 5);
});

for (const getSeatCap of [() => 1, () => 2, () => 5]) {
  test(`steps that share their work never wait for each other's seats: ${getSeatCap()} of them`, async () => {
    const steps = ['a', 'b', 'c'];
    const shared = Object.fromEntries(steps.map((id) => [id, [['end'], 'llm_call', { scalable: byRow }] as const]));
    const workflow = workflowOf({ start: [steps, 'start'], ...shared }, { agentMode: 'multi' });
    // Counted across all three steps, as the seats are shared by the whole run and not given out
    // per step.
    let [working, most] = [0, 0];
    const work = async () => {
      working += 1;
      most = Math.max(most, working);
      await nextTurn();
      working -= 1;
      return 'done';
    };
    // As whoever runs helpers does, only so many at once.
    const dynamicRun = async (request: DynamicRunRequest) => {
      const { shards } = request.vars;
      const left = [...shards.entries()];
      const results: unknown[] = [];
      const help = async () => {
        // `shift` takes a shard before anything is awaited, so no two helpers get the same one.
        // Results are stored by the shard's index, whoever finishes first.
        for (let next = left.shift(); next; next = left.shift()) results[next[0]] = await work();
      };
      await Promise.all(Array.from({ length: request.guardrails.maxConcurrency }, help));
      return { vars: { shard_results: results } };
    };
    const { engine, run } = launch({ dynamicRun }, { workflow, getSeatCap });
    await ended(engine, run);
    assert.equal(run.status, 'success', run.error);
    // Equality checks both sides: never more helpers at once than seats, and no seat left idle at
    // the peak. Steps that held one seat while waiting for another would never end.
    assert.equal(most, getSeatCap());
  });
}

test('what a person says in the middle reaches the merge, and with "redo" the step begins anew and follows it', async () => {
  const attempts = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const open = Promise.withResolvers<void>();
  const done: string[] = [];
  // Four rows are finished when the fifth is under way.
  const work = async ({ label }: { label: string }) => {
    done.push(label);
    if (label !== '5') return 'done';
    // The current call is in `done` already, hence the minus one. A third attempt finds no entry
    // and simply goes on.
    attempts[done.filter((one) => one === label).length - 1]?.resolve();
    await open.promise;
    return 'done';
  };
  const workflow = compare({ scalable: { ...byRow, maxWorkers: 1 } });
  const input = { offers: offers.slice(0, 5) };
  const { engine, run, asked } = launch({ dynamicRun: crew({ work }) }, { workflow, input });
  await attempts[0]?.promise;
  assert.equal(engine.steerScaleOut(run.id, '  '), 0);
  assert.equal(engine.steerScaleOut(run.id, 'In euros'), 1);
  // The helper is busy and there is no board, so nobody at work hears this and the count is 0. The
  // note is kept all the same and shows up in the merge.
  assert.deepEqual(await engine.interjectScaleOut(run.id, 'With freight'), { steered: 0, rerun: 0 });
  assert.deepEqual(await engine.interjectScaleOut(run.id, 'Only Riyadh', true), { steered: 0, rerun: 1 });
  await attempts[1]?.promise;
  assert.deepEqual(await engine.interjectScaleOut(run.id, 'By ship', true), { steered: 0, rerun: 1 });
  open.resolve();
  await ended(engine, run);
  assert.equal(run.status, 'success', run.error);
  // Each redo starts from row 1, finished rows included, because they were done without the new
  // feedback. One first attempt and two redos make three passes.
  assert.equal(done.join(''), '12345'.repeat(3));
  assert.match(asked[0] ?? '', /Only Riyadh\nBy ship[\s\S]*- In euros\n- With freight/);
});

test('helpers share a board, on which their lead and people speak to all of them', async () => {
  const boards = new Map<string, Record<string, string>>();
  const heard = Promise.withResolvers<void>();
  const executors: Partial<WorkflowExecutors> = {
    boardRead: (board) => boards.get(board) ?? {},
    boardWrite: (board, key, text) => {
      boards.set(board, { ...boards.get(board), [key]: text });
      if (text === 'Use euros') heard.resolve();
    },
    boardDrop: (board) => void boards.delete(board),
  };
  const dynamicRun = crew({
    plan,
    instruction: 'Use euros',
    work: async ({ label }, request) => {
      const board = request.ast.stages[0]?.board ?? '';
      await executors.boardWrite?.(board, label, `${label} in dollars`);
      const agents = [{ label: 'pipeline[i0][s0]', status: 'running' }];
      request.onProgress({ agents, usage: { tokensIn: 1, tokensOut: 1 } });
      // Everyone waits until the lead's words are on the board, so the result of each helper is
      // read after them.
      await heard.promise;
      // With a board the note gets to helpers at work, so the step counts as steered. `engine` and
      // `run` are declared further down, which works because helpers start only after `launch` has
      // returned.
      if (label === 'Terms') assert.equal((await engine.interjectScaleOut(run.id, 'And days')).steered, 1);
      return Object.values(boards.get(board) ?? {});
    },
  });
  const { engine, run, asked, last } = launch({ dynamicRun, ...executors }, { workflow: compare({}) });
  await ended(engine, run);
  assert.equal(run.status, 'success', run.error);
  const [merge = ''] = asked;
  // The helpers' own entries and the notes to them come separately, and the notes close the prompt
  // in the order in which they were said.
  assert.match(merge, /- Prices: Prices in dollars[\s\S]*- Use euros\n- And days$/);
  assert.ok(last('batch_progress')?.shardStates?.some(({ status }) => status === 'running'));
  assert.equal(boards.size, 0);
});

test('a question that was open when the process died is asked again, and nothing is planned twice', async () => {
  const persister = new RunsInJson();
  const isAsked = Promise.withResolvers<void>();
  const dead = launch(
    {
      dynamicRun: crew({ plan }),
      humanConfirm: () => {
        isAsked.resolve();
        // Never settles, so the first engine stays at its question for good, like a process that
        // died there.
        return new Promise<never>(() => {});
      },
    },
    { workflow: compare({}), persister, scaleOutCostGate: { maxHelpers: 2 } },
  );
  await isAsked.promise;
  await nextTurn();
  const engine = new WorkflowEngine({ persister, getSeatCap: () => 12, scaleOutCostGate: { maxHelpers: 2 } });
  await engine.hydrate();
  let questions = 0;
  const humanConfirm = async () => ++questions > 0;
  // It would see nothing to share now.
  const executors = scripted({ dynamicRun: crew({ plan: [] }), humanConfirm });
  const run = await ended(engine, await engine.resumeWaitingRun(dead.workflow, dead.run.id, executors));
  assert.equal(run.status, 'success', run.error);
  // Counts only what the second engine asks; the question of the first went to its own
  // `humanConfirm`.
  assert.equal(questions, 1);
  assert.match(JSON.stringify(run.checkpoint?.variables.node_compare_shards), /Prices.*Terms.*Advice.*History/);
});

test('a run that is stopped while a person weighs the cost ends, and nobody works', async () => {
  const { engine, run, reports } = launch({
    dynamicRun: crew({ work: () => assert.fail('nobody agreed') }),
    humanConfirm: async (_question, { signal }) => {
      // Put off to a microtask so that the listener below is in place before the abort comes;
      // otherwise the event would be missed and the promise would never settle.
      queueMicrotask(() => engine.cancelRun(run.id));
      await new Promise((resolve) => signal.addEventListener('abort', resolve));
      return false;
    },
  });
  await ended(engine, run);
  assert.equal(run.status, 'cancelled');
  // Not even "skipped" is reported, which a plain refusal of the cost would give.
  assert.deepEqual(reports, []);
});
