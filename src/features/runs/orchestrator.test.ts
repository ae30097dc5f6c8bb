/*
 * Whole runs are started on a desk made by runsDesk and judged by their news, their records and
 * their transcripts. Most tests replace single executors, start a task, wait with hear for a
 * certain piece of news and then act on the run: they stop it, remark on it, answer its card or do
 * a step again. Steps that must still be at work at that moment wait on never, and such a run has
 * to be stopped in some way before the test ends. A desk built from another one takes over what
 * that one has kept, as after a restart.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises';
import { silentLog as log } from '../../base/log/log.ts';
import type { TurnHandle } from '../conversations/turns/turnControl.ts';
import type { WorkflowExecutors } from '../workflow/engine/executors.ts';
import { workflowOf } from '../workflow/engine/testing/scripted.ts';
import { stoppedError } from '../workflow/stopped.ts';
import { RunBudget } from './budget.ts';
import { raiseCard } from './cards/raise.ts';
import type { GovState } from './governance/state.ts';
import type { GroupRelayOptions } from './nodes/options.ts';
import { rollBack, transcriptOf } from './reads.ts';
import { runsDesk } from './testing/runsDesk.ts';

/**
 * The steps collect and write are given no kind, and both are done by llmCall, which the tests
 * replace.
 */
const twoSteps = workflowOf({ start: [['collect'], 'start'], collect: [['write']], write: [['end']] });
/**
 * A step that ends only when its signal aborts, and then as stopped. It has to be called before
 * the abort, since a listener added later doesn't hear of it.
 */
const never = (signal: AbortSignal) =>
  new Promise<never>((_, reject) => signal.addEventListener('abort', () => reject(stoppedError())));

test('a run goes from its first step to its end, and its record with it', async () => {
  const desk = runsDesk();
  const request = desk.newTask(twoSteps);
  const { runId } = await desk.runs.startTaskRun(request);
  // The task is taken as soon as the start has returned, and is free again only once the run has
  // ended, as the last check shows.
  assert.equal(desk.runs.canStartRun(request.taskId), false);
  await desk.hear('run-completed');
  // Keeps the milestones of the run and its steps and drops all other news, so the exact order can
  // be compared: each step is completed before the next is entered.
  const told = desk.events.filter(({ kind }) => /^(run|node)-(started|entered|completed)$/.test(kind));
  assert.deepEqual(
    told.map((event) => [event.kind, 'nodeId' in event ? event.nodeId : '']),
    [
      ['run-started', ''],
      ...['start', 'collect', 'write', 'end'].flatMap((id) => [
        ['node-entered', id],
        ['node-completed', id],
      ]),
      ['run-completed', ''],
    ],
  );
  const record = desk.recordOf(runId);
  assert.equal(record?.status, 'success');
  // Turning the states into a set shows in one comparison that every step is done, whatever their
  // number.
  assert.deepEqual(new Set(Object.values(record?.nodeStates ?? {})), new Set(['done']));
  assert.equal(desk.runs.canStartRun(request.taskId), true);
});

// The step never ends by itself, so the run is surely under way when the rollback is asked for.
// With dryRun off this would be a real rollback, and it has to be refused with a reason.
test('no file is taken back from under a run that goes on', async () => {
  const desk = runsDesk(() => ({ llmCall: (_prompt, _role, { signal }) => never(signal) }));
  const { runId } = await desk.runs.startTaskRun(desk.newTask(twoSteps));
  const { error, ok } = await rollBack(desk.runs.reading(), {
    runId,
    nodeId: 'collect',
    mode: 'retry_node',
    dryRun: false,
  });
  assert.equal(ok, false);
  assert.match(error ?? '', /^运行还没结束/);
  await desk.runs.cancel(runId);
});

test('a task has one run at a time, and what keeps it from starting leaves nothing behind', async () => {
  const desk = runsDesk(() => ({ llmCall: (_prompt, _role, { signal }) => never(signal) }));
  const request = desk.newTask(twoSteps);
  // Not awaited on purpose: the second request has to arrive while the first is still starting.
  // Once the first has returned, the same request is refused with RUN_ACTIVE instead of
  // RUN_STARTING.
  const first = desk.runs.startTaskRun(request);
  await assert.rejects(desk.runs.startTaskRun(request), { code: 'RUN_STARTING' });
  const { groupSessionId, runId } = await first;
  await assert.rejects(desk.runs.startTaskRun(request), { code: 'RUN_ACTIVE' });
  await desk.runs.cancel(runId);
  // The length of the transcript is taken before a start that fails for want of a checkpoint, and
  // has to be the same afterwards. The task must not stay taken either.
  const said = desk.transcripts.getTranscript(groupSessionId).length;
  const broken = { ...request, rerunFrom: { runId: 'wfrun_gone', nodeId: 'write' } };
  await assert.rejects(desk.runs.startTaskRun(broken), { code: 'CHECKPOINT_MISSING' });
  assert.equal(desk.transcripts.getTranscript(groupSessionId).length, said);
  assert.equal(desk.runs.canStartRun(request.taskId), true);
});

// Folders named in a goal count only if the goal is our own. For a package just the folder that
// the message adds is left, although the message repeats the goal with the other folder in it.
for (const [who, origin, folders] of [
  ['ourselves', undefined, ['/srv/team/old', '/srv/team/new']],
  ['whoever made its package', { kind: 'package' }, ['/srv/team/new']],
] as const) {
  test(`a task whose goal was written by ${who} has steps that write to ${folders.join(' and ')}`, async () => {
    const opened: (readonly string[] | undefined)[] = [];
    const desk = runsDesk(({ requestedOutputDirs }) => {
      opened.push(requestedOutputDirs);
      return {};
    });
    const description = 'Save the report to /srv/team/old';
    const request = desk.newTask({ ...twoSteps, description, ...(origin && { origin }) });
    await desk.runs.startTaskRun({ ...request, triggerMessage: `${description}\nSave a copy to /srv/team/new` });
    // The executors have been built exactly once by the time the start returns, so one list of
    // folders is expected.
    assert.deepEqual(opened, [folders]);
    await desk.hear('run-completed');
  });
}

// Both starts are under way at once. Without the shared requestId the second would be refused, as
// in the test of one run at a time; with it, both get the same run.
test('the same request starts one run', async () => {
  const desk = runsDesk();
  const request = { ...desk.newTask(twoSteps), requestId: 'click' };
  const [one, other] = await Promise.all([desk.runs.startTaskRun(request), desk.runs.startTaskRun(request)]);
  assert.equal(one.runId, other.runId);
});

test('a stopped run ends once, its steps hear of it, and its end stays', async () => {
  const desk = runsDesk(() => ({ llmCall: (_prompt, _role, { signal }) => never(signal) }));
  const { runId } = await desk.runs.startTaskRun(desk.newTask(twoSteps));
  await desk.hear('node-entered');
  assert.deepEqual(await desk.runs.cancel(runId), { ok: true });
  // The second stop finds nothing left to stop and says so without throwing.
  assert.deepEqual(await desk.runs.cancel(runId), { ok: false });
  // Leaves time for a late second ending to show up, which would raise the count of run-cancelled
  // above one.
  await wait(600);
  assert.equal(desk.events.filter(({ kind }) => kind === 'run-cancelled').length, 1);
  assert.equal(desk.recordOf(runId)?.status, 'cancelled');
  assert.deepEqual(await desk.runs.interject({ runId, message: 'Shorter' }), {
    ok: false,
    code: 'NOT_RUNNING',
    message: '这次运行已经结束，不能再补充',
  });
});

// Does write again on the result that collect had in the first run. The transcript of the new run
// shows the old line of collect under the first run's id and the new line of write under its own;
// the earlier line of write is left out.
test('a step is done again on the results of those before it', async () => {
  const done: string[] = [];
  const desk = runsDesk(() => ({
    llmCall: async (_prompt, _role, { nodeId, runId, upstream }) => {
      done.push(`${nodeId} after ${upstream.map(({ outputPreview }) => outputPreview)}`);
      const content = `result of ${nodeId}`;
      // The replaced executor has to speak in the group by itself, or transcriptOf would have no
      // lines of the steps to return.
      desk.runs.get(runId)?.say({ speakerId: 'writer', speakerName: 'W', kind: 'node', runId, nodeId, content });
      return content;
    },
  }));
  const request = desk.newTask(twoSteps);
  const { runId } = await desk.runs.startTaskRun(request);
  await desk.hear('run-completed');
  // Drops the news of the first run, so that its completion can't be taken for that of the second.
  desk.events.length = 0;
  const again = await desk.runs.startTaskRun({ ...request, rerunFrom: { runId, nodeId: 'write' } });
  await desk.hear('run-completed');
  // The first two entries are collect and write of the first run. Only write may follow them.
  assert.deepEqual(done.slice(2), ['write after result of collect']);
  const { utterances } = await transcriptOf(desk.runs.reading(), again.runId);
  assert.deepEqual(
    utterances.filter(({ kind }) => kind === 'node').map((line) => [line.nodeId, line.runId === runId]),
    [
      ['collect', true],
      ['write', false],
    ],
  );
});

test('of a step that says much the newest lines are read, and all when somebody asks for it', async () => {
  const desk = runsDesk();
  const { groupSessionId, runId } = await desk.runs.startTaskRun(desk.newTask(twoSteps));
  await desk.hear('run-completed');
  // 27 lines whose text is their position: 0 and 2 to 26 are from collect, 26 in all, and 1 is
  // from write.
  const lines = ['collect', 'write', ...Array.from({ length: 25 }, () => 'collect')];
  for (const [at, nodeId] of lines.entries()) {
    const line = { speakerId: 'writer', speakerName: 'W', kind: 'node', runId, nodeId, content: `${at}` } as const;
    desk.transcripts.appendUtterance(groupSessionId, line);
  }
  const said = async (nodeId?: string) => {
    const { earlier, utterances } = await transcriptOf(desk.runs.reading(), runId, nodeId);
    const found = utterances.filter(({ kind }) => kind === 'node').map(({ content }) => Number(content));
    return [earlier, found.length, found[0], found.at(-1)];
  };
  // Of collect the newest 20 lines remain, 7 to 26, and 6 are counted as earlier. With the one
  // line of write that makes 21, the first being 1. Asked for by name, collect gives all 26, from
  // 0 on.
  assert.deepEqual(await said(), [{ collect: 6 }, 21, 1, 26]);
  assert.deepEqual(await said('collect'), [{}, 26, 0, 26]);
});

test('the end of the application breaks a run off, and the next one goes on where it was', async () => {
  const desk = runsDesk(() => ({
    llmCall: (_prompt, _role, { nodeId, signal }) =>
      nodeId === 'write' ? never(signal) : Promise.resolve('collected'),
  }));
  const request = desk.newTask(twoSteps);
  const { runId } = await desk.runs.startTaskRun(request);
  // Waits for the record rather than for news, because it is the record that the next desk goes on
  // from.
  while (desk.recordOf(runId)?.nodeStates.write !== 'running') await wait(50);
  await desk.runs.interruptAll();
  const { autoResumePending, interrupted, resumeNodeId, status } = desk.recordOf(runId) ?? {};
  // Interrupting leaves the status at cancelled, as a stop by hand does. The other marks tell the
  // two apart and name the step to go on with.
  assert.deepEqual([status, interrupted, autoResumePending, resumeNodeId], ['cancelled', true, true, 'write']);

  const done: string[] = [];
  // The second desk is built on the first one. As push returns the new length, the reply of the
  // step is just the text 1.
  const next = runsDesk(() => ({ llmCall: async (_prompt, _role, { nodeId }) => `${done.push(nodeId)}` }), desk);
  const rerunFrom = { runId, nodeId: 'write', continueInterrupted: true } as const;
  await next.runs.startTaskRun({ ...request, rerunFrom, autoResumes: 1 });
  await next.hear('run-completed');
  // The result of collect was kept, so only the step that was broken off is done.
  assert.deepEqual(done, ['write']);
});

// Interrupting parks the open question instead of answering it. The answer then has to revive the
// same run, either on the desk that stayed or on a new one built from it.
for (const what of ['once somebody has signed in again', 'after a restart'] as const) {
  test(`a question that nobody has answered waits, and its answer goes on with the run ${what}`, async () => {
    const workflow = workflowOf({
      start: [['collect'], 'start'],
      collect: [['check']],
      check: [['write'], 'human_confirm', { question: 'Good?' }],
      write: [['end']],
    });
    const done: string[] = [];
    const steps = (options: GroupRelayOptions): Partial<WorkflowExecutors> => ({
      llmCall: async (_prompt, _role, { nodeId }) => `${done.push(nodeId)}`,
      // On the first pass no decision is there and a card is raised. When the run goes on, the
      // answer comes in through resumeChoice, and asking again would leave the run waiting.
      humanConfirm: async (question, { nodeId, nodeName, signal }) =>
        options.resumeChoice?.decision ??
        raiseCard(options, { cardId: nodeId, nodeName, signal, card: { question, source: 'human_confirm_node' } }),
    });
    const before = runsDesk(steps);
    const { runId } = await before.runs.startTaskRun(before.newTask(workflow));
    await before.hear('human-confirm-requested');
    await before.runs.interruptAll();
    assert.equal(before.recordOf(runId)?.pendingHumanConfirm?.parked, true);

    const desk = what === 'after a restart' ? runsDesk(steps, before) : before;
    const answer = desk.runs.cards.respondHumanConfirm({ runId, nodeId: 'check' }, { approved: true });
    assert.deepEqual(await answer, { ok: true });
    // Listens for a failure too, so that one shows up in the comparison instead of leaving the
    // test to wait.
    const end = await desk.hear('run-completed', 'run-failed');
    // The id is still that of the first run, and collect appears once, so nothing before the
    // question was done twice.
    assert.deepEqual([end.kind, end.runId, done], ['run-completed', runId, ['collect', 'write']]);
  });
}

// The answers are what each turn at work says to the remark, one handle for each. One queued among
// them makes the whole queued, one that can't hear it leads to a rerun, and without handles the
// remark is appended for the next step. Asking for a rerun wins even if the turn could be steered.
for (const [what, answers, rerun, mode] of [
  ['reaches whoever is at work', ['steered'], false, 'steer'],
  ['is read with the next answer', ['steered', 'queued'], false, 'queued'],
  ['makes a turn begin anew that can’t hear it', ['unavailable'], false, 'rerun'],
  ['makes all begin anew when it is to', ['steered'], true, 'rerun'],
  ['waits for the next step', [], false, 'append'],
] as const) {
  test(`a remark ${what}`, async () => {
    const handles = answers.map((answer): TurnHandle => ({ abort: () => true, steer: async () => answer }));
    // Resolved only after the handles are registered. A remark sent sooner would find none of them
    // and give append.
    const atWork = Promise.withResolvers<void>();
    const desk = runsDesk((options) => ({
      llmCall: (_prompt, _role, { runId, signal }) => {
        for (const handle of handles) options.registerRerunAbort(runId, handle);
        atWork.resolve();
        return never(signal);
      },
    }));
    const { groupSessionId, runId } = await desk.runs.startTaskRun(desk.newTask(twoSteps));
    await atWork.promise;
    // The blanks around the message are there to show that the transcript gets it trimmed, tied to
    // the step that was at work.
    assert.deepEqual(await desk.runs.interject({ runId, message: ' Shorter ', rerun }), { ok: true, mode });
    const line = desk.transcripts.getTranscript(groupSessionId).at(-1);
    assert.deepEqual([line?.kind, line?.content, line?.nodeId], ['interjection', 'Shorter', 'collect']);
    await desk.runs.cancel(runId);
  });
}

test('a run that costs too much asks first, and ends when somebody says so', async () => {
  const desk = runsDesk((options) => ({
    async llmCall(_prompt, _role, { nodeId, runId, signal }) {
      // These 10,000 tokens cost more than the limit of 1 that the task is given below, so the
      // card is raised while the step is still at work.
      desk.traces.noteLlmCall(runId, nodeId, { model: 'practice', tokensIn: 5000, tokensOut: 5000, prompt: '' });
      return options.runId() && never(signal);
    },
  }));
  const { runId } = await desk.runs.startTaskRun(desk.newTask(twoSteps, 1));
  const card = await desk.hear('human-confirm-requested');
  assert.equal('nodeId' in card && card.nodeId, '__run_spend__');
  assert.equal(desk.recordOf(runId)?.breaker?.kind, 'spend');
  // The card belongs to the run and not to a step, so it is answered under an id that no step of
  // the workflow has.
  const at = { runId, nodeId: '__run_spend__' };
  assert.deepEqual(await desk.runs.cards.respondHumanConfirm(at, { approved: false, selectedOption: 'stop_run' }), {
    ok: true,
  });
  // Ending it from this card counts as a failure and not as a stop by the user. The limit is named
  // both in the error and in the last line of the group.
  const end = await desk.hear('run-failed');
  assert.match('error' in end ? end.error : '', /花费上限 1 Orvel/);
  assert.match(desk.transcripts.getTranscript(end.groupSessionId).at(-1)?.content ?? '', /花费上限 1 Orvel/);
  assert.equal(desk.recordOf(runId)?.status, 'failed');
});

test('a run that has taken its time asks once, and gets as much again', async (context) => {
  const desk = runsDesk(() => ({ llmCall: (_prompt, _role, { signal }) => never(signal) }));
  const { runId } = await desk.runs.startTaskRun(desk.newTask(twoSteps));
  await desk.hear('node-entered');
  const run = desk.runs.get(runId) ?? assert.fail();
  // Only setInterval is replaced, and only after the run is under way. Other timers stay real, so
  // waiting for news and for the next turn still works.
  context.mock.timers.enable({ apis: ['setInterval'] });
  const runBudget = { grantedMs: 0, usedMs: 0 };
  const pauses: boolean[] = [];
  const budget = new RunBudget(run, {
    governance: {
      state: { runBudget } as GovState,
      pause: () => void pauses.push(true),
      resume: () => void pauses.push(false),
    },
    ...{ costCny: () => 0, countedCny: 0, waitsForPerson: () => false, saveGovernance() {}, now: Date.now, log },
    ...{ stopRun: assert.fail, answerSpendCard: assert.fail },
  });
  budget.start();
  const hours = (count: number) => context.mock.timers.tick(count * 3_600_000);
  // 1.9 hours raise no question. Three more make 4.9 in all, and then the run is paused once,
  // however many ticks have passed since.
  hours(1.9);
  assert.deepEqual(pauses, []);
  hours(3);
  await desk.hear('human-confirm-requested');
  assert.deepEqual(pauses, [true]);
  await desk.runs.cards.respondHumanConfirm({ runId, nodeId: '__run_budget__' }, { approved: true });
  // The run resumes some time after the answer has been taken, so this waits for the second entry.
  // By then 4 hours have been granted, 14,400,000 milliseconds.
  while (pauses.length < 2) await nextTurn();
  assert.equal(runBudget.grantedMs, 4 * 3_600_000);
  // Ends the budget's interval before the run is stopped, so that no tick meets a run that has
  // ended.
  budget.stop();
  await desk.runs.cancel(runId);
});

// Nobody answers the card here: raising the limit has to settle it. The step waits for that news
// and would throw if its signal had been aborted meanwhile, so a completed run shows that it was
// left at work.
test('a higher limit answers the card about money', async () => {
  const desk = runsDesk(() => ({
    async llmCall(_prompt, _role, { nodeId, runId, signal }) {
      // The second step spends nothing and returns at once. If it went on, it would wait for
      // another card to be resolved, and none would come.
      if (nodeId === 'write') return 'written';
      desk.traces.noteLlmCall(runId, nodeId, { model: 'practice', tokensIn: 5000, tokensOut: 5000, prompt: '' });
      await desk.hear('human-confirm-resolved');
      signal.throwIfAborted();
      return 'collected';
    },
  }));
  const { runId } = await desk.runs.startTaskRun(desk.newTask(twoSteps, 1));
  await desk.hear('human-confirm-requested');
  desk.runs.changeSpendLimit(runId, 10_000_000);
  await desk.hear('run-completed');
});
