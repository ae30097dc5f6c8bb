/*
 * Drives `RunCards` against real stores in a temporary folder, with a faked live run and a faked
 * start of runs. `newAccount` makes the folder, and each call of the `start` it gives reads that
 * folder with new stores, as a new process would. Cards are raised with `ask`, which goes through
 * `raiseCard`, so its promise is what a waiting step would receive. What comes out is gathered in
 * `heard`, `said`, `notices` and `starts`, while `record` and `open` read the stored run. To go
 * from one process to the next, a test has to await `quit` before it calls `start` again.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { mock, type TestContext, test } from 'node:test';
import { silentLog as log } from '../../../base/log/log.ts';
import type { TaskRunEvent, TaskRunNews } from '../../../bridge/requests/taskRuns.ts';
import type { NewUtterance } from '../../conversations/transcripts/utterance.ts';
import { ParkedChoices } from '../../tasks/parkedChoice.ts';
import type { StartTaskRunRequest } from '../../tasks/runs/runControl.ts';
import { openCards } from '../../tasks/runs/runRecord.ts';
import { TaskRuns } from '../../tasks/runs/taskRuns.ts';
import { TaskStore } from '../../tasks/store/taskStore.ts';
import { workflow } from '../../tasks/testing/tasks.ts';
import type { HumanDecision } from '../../workflow/engine/executors.ts';
import type { LiveTaskRun } from '../liveRun.ts';
import { RunProgress } from '../progress.ts';
import { cardKey } from './cardIo.ts';
import { type RaisedCard, raiseCard } from './raise.ts';
import { RunCards } from './runCards.ts';

const runId = 'wfrun_1';

/**
 * An account on disk. `start` is a process of the application in which the run goes on, or nothing does yet. `asksAtOnce`: a run
 * that goes on later soon stops at another choice.
 */
function newAccount() {
  const folder = mkdtempSync(join(tmpdir(), 'cards-'));
  const scope = { accountPath: (...names: string[]) => join(folder, ...names) };
  const first = new TaskStore({ scope, log });
  const { id: workspaceId } = first.createWorkspace('Ours');
  const { id: departmentId } = first.createDepartment(workspaceId, 'Sales');
  const { id: taskId } = first.createTask(workspaceId, departmentId, 'Report', { workflowDef: workflow });
  const place = { workspaceId, departmentId, taskId };

  return async function start({ goesOn = true, asksAtOnce = false } = {}) {
    // The workspace, department and task were made in `first`; the next store reads them from
    // disk, so they must have been written by then.
    await first.saved();
    const tasks = new TaskStore({ scope, log });
    const taskRuns = new TaskRuns({ tasks, log });
    // Comes before any card is looked at, which is the order `armParkedChoiceReleases` asks for:
    // records left by an earlier process are settled first.
    taskRuns.reconcileOrphanRuns();
    const parkedChoices = new ParkedChoices(scope);
    const heard: string[] = [];
    const said: string[] = [];
    const starts: StartTaskRunRequest[] = [];
    // Tests add to this list to let a step finish. `parkedChoice` copies it, so a checkpoint holds
    // the steps done when it was taken.
    const done = ['collect'];
    const notices = new Set<string>();
    // News without a step keeps the blank after its kind, which is why a cancelled run is heard as
    // `run-cancelled ` further down.
    const emit = ({ kind, ...news }: TaskRunNews) => heard.push(`${kind} ${'nodeId' in news ? news.nodeId : ''}`);
    let run: LiveTaskRun | undefined;
    // Used for a run that is going from the outset and again by `startTaskRun`, so a resumed run
    // has the same id and writes to the same record.
    function begin(): void {
      const progress = new RunProgress({ tasks, taskRuns, log }, taskId, workflow, () => 0);
      progress.begin({ runId, startedAt: 5, triggerMessage: 'Go' });
      progress.entered('write', 6);
      run = {
        ...{ runId, ...place, groupSessionId: 'gs', taskName: 'Report', conversationId: 'conv-1', workflow },
        isActive: () => true,
        emit,
        say: ({ speakerId, nodeId, content }: NewUtterance) => said.push(`${speakerId} ${nodeId}: ${content}`),
        flag: (nodeId, code) => said.push(`${code} ${nodeId}`),
        writePendingConfirm: (...card) => progress.writePendingConfirm(...card),
        // `savedAt` is the number of starts so far: 0 for a choice from before the restart, 1 for
        // one that the resumed run stops at. That difference tells the two files apart.
        parkedChoice: (nodeId) => ({
          ...{
            runId,
            ...place,
            nodeId,
            workflowId: workflow.id,
            startedAt: 5,
            triggerMessage: 'Go',
            transcriptFrom: 0,
          },
          ...{ checkpoint: { variables: {}, completedNodes: [...done] }, savedAt: starts.length },
        }),
      };
    }
    if (goesOn) begin();
    const cards = new RunCards(
      {
        ...{ parkedChoices, tasks, taskRuns, log },
        live: { get: (id) => (id === runId ? run : undefined) },
        emit: (event: TaskRunEvent) => void emit(event),
        notices: {
          notifyTaskQuestion: ({ requestId }) => notices.add(requestId),
          questionClosed: (requestId) => notices.delete(requestId),
        },
        startTaskRun: async (request) => {
          // Noted before `begin` and `ask`, so that a choice raised during this start already gets
          // the higher `savedAt`.
          starts.push(request);
          begin();
          // Not awaited, since nobody answers it. `raiseCard` does its work up to the waiting at
          // once, so the new file is there before the answer to the old choice is finished.
          if (asksAtOnce) void ask({ source: 'choice_gate' });
          return { runId, groupSessionId: 'gs' };
        },
      },
      () => 1000,
    );
    const ask = (card: Partial<RaisedCard['card']>, cardId = 'write', signal?: AbortSignal) => {
      const io = {
        runId: () => runId,
        // As in the application, a new card passes through `requested` before it is heard, and
        // what is heard is the card that `requested` gives back.
        emitEvent: (news: TaskRunNews) =>
          emit(news.kind === 'human-confirm-requested' ? cards.requested(runId, news) : news),
        // The key is the run's id, one separator and the card's id. For `wfrun_1`, which has 7
        // characters, the card's id begins at index 8.
        registerHumanConfirmResolver: (key: string, resolve: (answer: boolean | HumanDecision) => void) =>
          cards.register(runId, key.slice(runId.length + 1), resolve),
        freeCardId: (id: string) => cards.freeCardId(runId, id),
      };
      const face = { question: 'Right?', source: 'human_confirm_node', ...card };
      return raiseCard(io, { cardId, nodeName: 'Write', card: face, signal });
    };
    const record = () => {
      const [stored] = tasks.taskAt(workspaceId, departmentId, taskId).runs;
      assert.ok(stored);
      return stored;
    };
    return {
      ...{ ask, cards, done, heard, notices, parkedChoices, record, said, starts, taskId },
      at: (nodeId: string) => ({ runId, nodeId }),
      // Read from the stored record and not from the memory of `RunCards`, so it shows what a
      // later process would find.
      open: () => openCards(record()).map(({ nodeId }) => nodeId),
      quit: () => tasks.saved(),
    };
  };
}

const yes = { approved: true, reply: ' Fine ' };

function withTimers(context: TestContext): void {
  // Only `setTimeout` is mocked. The clock and `setImmediate` stay real, and the test of parked
  // releases relies on the latter. Cards must be raised or armed after this call for their
  // countdown to obey `tick`.
  mock.timers.enable({ apis: ['setTimeout'] });
  context.after(() => mock.timers.reset());
}

test('an answer reaches its step once, with what the person wrote, and nothing else', async () => {
  const { ask, at, cards, heard, notices, open, said } = await newAccount()();
  const answer = ask({});
  assert.deepEqual([open(), [...notices]], [['write'], [cardKey(runId, 'write')]]);
  // Claims that nobody was there. `decisionOf` takes over only the fields it names, so the claim
  // must not show up in the decision.
  const forged = { ...yes, unattended: true };
  assert.deepEqual(await cards.respondHumanConfirm(at('write'), forged), { ok: true });
  assert.deepEqual(await cards.respondHumanConfirm(at('write'), yes), { ok: false, stale: true });
  // The time comes from the real clock, so it is checked apart and left out of the exact
  // comparison.
  const { respondedAt, ...decision } = (await answer) as HumanDecision;
  assert.ok(respondedAt);
  assert.deepEqual([decision, open(), notices.size], [{ approved: true, reply: 'Fine' }, [], 0]);
  assert.deepEqual(said, ['user write: Fine']);
  assert.equal(heard[0], 'human-confirm-requested write');
});

test('an answer that isn’t allowed leaves the card open', async () => {
  const { ask, at, cards, open } = await newAccount()();
  const answer = ask({ requireComment: true });
  // Approval without the required comment, a step that isn't before `write`, and targets that
  // aren't a list. Each has to fail before the card is settled.
  const answers = [
    { approved: true },
    { approved: false, targetNodeIds: ['check'] },
    { ...yes, targetNodeIds: 'write' },
  ];
  for (const reply of answers) await assert.rejects(cards.respondHumanConfirm(at('write'), reply));
  assert.deepEqual(open(), ['write']);
  // A refusal passes without a comment even on this card, and a step ticked twice is sent back
  // once.
  await cards.respondHumanConfirm(at('write'), { approved: false, targetNodeIds: ['clean', 'clean'] });
  assert.deepEqual(((await answer) as HumanDecision).targetNodeIds, ['clean']);
});

test('of two cards of one step each gets its own answer, and the chat answers neither at random', async () => {
  const { ask, at, cards, open } = await newAccount()();
  const answers = [ask({}), ask({ question: 'Which year?' })];
  // The first card is still waiting, so `freeCardId` moves on to `write#2` for the second.
  assert.deepEqual(open(), ['write', 'write#2']);
  assert.deepEqual(cards.respondHumanConfirmWithReply(runId, 'ok'), { ok: false, ambiguous: true });
  await cards.respondHumanConfirm(at('write#2'), { approved: true, reply: '2026' });
  assert.deepEqual(open(), ['write']);
  // With one card left there is no doubt which is meant, so the same call that was ambiguous
  // before now settles it.
  assert.deepEqual(cards.respondHumanConfirmWithReply(runId, 'No, too long'), { ok: true });
  // The promises stand in the order of asking, not of answering: the card answered last comes
  // first in the list below.
  const given = (await Promise.all(answers)) as HumanDecision[];
  assert.deepEqual(
    given.map(({ approved, reply }) => [approved, reply]),
    [
      [false, 'No, too long'],
      [true, '2026'],
    ],
  );
});

test('a payment is released by a clear yes alone', async () => {
  const { ask, cards, open, said } = await newAccount()();
  const answer = ask({ question: '付款 3000 元？' });
  // A request to wait, a question, and a change that itself speaks of paying: none may count as
  // consent.
  for (const words of ['等一下', '现在花了多少？', '改成 100 再付']) {
    assert.deepEqual(cards.respondHumanConfirmWithReply(runId, words), { ok: false, undecided: true });
  }
  // Undecided words leave no trace from the cards either; nothing is written to the transcript
  // until the card is settled.
  assert.deepEqual([open(), said], [['write'], []]);
  assert.deepEqual(cards.respondHumanConfirmWithReply(runId, '同意'), { ok: true });
  assert.equal(((await answer) as HumanDecision).approved, true);
});

test('nobody comes: the default counts, unless somebody has begun to answer', async (context) => {
  const { ask, at, cards, open, record, said } = await newAccount()();
  withTimers(context);
  const unattended = { approved: true, reply: 'Guess', label: 'goes on' };
  // Three cards with one default: the first counts down, the second will be held, and the third is
  // manual and never gets a timer.
  const answers = [ask({ unattended }), ask({ unattended }), ask({ unattended: { ...unattended, manual: true } })];
  assert.ok((record().pendingHumanConfirms?.[0]?.autoReleaseAt ?? 0) > 0);
  assert.deepEqual(
    [cards.holdAutoRelease(at('write#2')), cards.holdAutoRelease(at('write#3'))],
    [{ ok: true }, { ok: false }],
  );
  assert.equal(record().pendingHumanConfirms?.[1]?.autoReleaseHeld, true);
  // Ten times the 1000 ms of the countdown, so a timer that survived the hold would have fired as
  // well.
  mock.timers.tick(10_000);
  const { respondedAt: _, ...decision } = (await answers[0]) as HumanDecision;
  assert.deepEqual(decision, { approved: true, reply: 'Guess', unattended: true });
  assert.deepEqual(open(), ['write#2', 'write#3']);
  assert.equal(said[0], 'unattended_release write');
  assert.equal(said.length, 2);
});

test('a step that no longer waits takes its card along', async () => {
  const { ask, notices, open } = await newAccount()();
  const stop = new AbortController();
  const answer = ask({}, 'write', stop.signal);
  stop.abort();
  // The answer is awaited first within the list, so the card has been taken away by the time
  // `open` and `notices` are read.
  assert.deepEqual([await answer, open(), notices.size], [false, [], 0]);
});

for (const end of ['quit', 'crash'] as const) {
  test(`after a ${end} the choice is still open, and the answer goes on with the same run`, async () => {
    const start = newAccount();
    const before = await start();
    // A choice is written to its file as soon as it is raised, which is what the crash case lives
    // on. The promise is dropped because this process never sees the answer.
    void before.ask({ source: 'choice_gate', options: ['A', 'B'] });
    void before.ask({ source: 'breaker' }, '__run_budget__');
    before.done.push('clean');
    // Saves the choice again with `clean` among the finished steps. Without it, the file would
    // still say that only `collect` was done.
    before.cards.stepDone(runId);
    // The budget card was opened later, yet the choice is the one that is parked. Here another
    // step may still be running, unlike with the plain card further down.
    if (end === 'quit') assert.equal(before.cards.parkForQuit(runId, { write: 'running', check: 'running' }), true);
    await before.quit();

    const { at, cards, heard, open, parkedChoices, starts } = await start({ goesOn: false });
    assert.equal(cards.armParkedChoiceReleases(), 0);
    // Both answers are given before either is awaited. The first brings the run back to life at
    // once, so the second meets an active run with no such open card and is stale.
    const [first, second] = ['B', 'A'].map((selectedOption) =>
      cards.respondHumanConfirm(at('write'), { approved: true, selectedOption }),
    );
    assert.deepEqual([await first, await second], [{ ok: true }, { ok: false, stale: true }]);
    const [{ resume, triggerMessage } = {}] = starts;
    assert.deepEqual(
      [starts.length, triggerMessage, resume?.parked.checkpoint.completedNodes, resume?.decision.selectedOption],
      [1, 'Go', ['collect', 'clean'], 'B'],
    );
    assert.deepEqual([open(), parkedChoices.loadParkedChoice(runId)], [[], undefined]);
    assert.ok(heard.includes('human-confirm-resolved write'));
  });
}

test('the answer to one choice leaves the file of the next one, at which the run has stopped by then', async () => {
  const start = newAccount();
  const before = await start();
  void before.ask({ source: 'choice_gate' });
  before.cards.parkForQuit(runId, {});
  await before.quit();
  const { at, cards, open, parkedChoices } = await start({ goesOn: false, asksAtOnce: true });
  await cards.respondHumanConfirm(at('write'), { approved: true });
  // The answered choice was saved at 0 and the file now holds 1, so it must stay: it belongs to
  // the card that is open now.
  assert.deepEqual([open(), parkedChoices.loadParkedChoice(runId)?.savedAt], [['write'], 1]);
});

test('a parked card is answered in the chat, or by its default, or ends with a new run', async (context) => {
  const start = newAccount();
  const before = await start();
  void before.ask({ unattended: { approved: false, label: 'refuses' } });
  // A plain confirmation can't be parked while another step is at work; with only its own step
  // running, the next line succeeds.
  assert.equal(before.cards.parkForQuit(runId, { write: 'running', check: 'running' }), false);
  assert.equal(before.cards.parkForQuit(runId, { write: 'running' }), true);
  await before.quit();

  const asked = await start({ goesOn: false });
  assert.deepEqual(await asked.cards.respondParkedChoiceForTask('other', 'ok'), { ok: false });
  // A question is no answer: the card goes on waiting, and its default can still count afterwards.
  assert.deepEqual(await asked.cards.respondParkedChoiceForTask(asked.taskId, 'Why?'), { ok: false, undecided: true });
  assert.equal(asked.starts.length, 0);

  withTimers(context);
  assert.equal(asked.cards.armParkedChoiceReleases(), 1);
  mock.timers.tick(1000);
  // The release awaits the start of the run, which `tick` doesn't wait for. One real
  // `setImmediate` lets those promises finish before the results are read.
  await new Promise(setImmediate);
  assert.deepEqual(
    [asked.starts[0]?.resume?.decision.approved, asked.starts[0]?.resume?.decision.unattended],
    [false, true],
  );
  assert.equal(asked.said[0], 'unattended_release write');
});

test('a parked run that is stopped says so, and one without its file counts as broken off', async () => {
  const start = newAccount();
  const before = await start();
  void before.ask({ source: 'choice_gate' });
  before.cards.parkForQuit(runId, {});
  await before.quit();
  const lost = await start({ goesOn: false });
  const parked = lost.parkedChoices.loadParkedChoice(runId);
  assert.ok(parked);
  lost.parkedChoices.removeParkedChoice(runId);
  // Finds the card without its file and breaks the run off. The record then looks like that of a
  // run interrupted at `write`, ready to be resumed there.
  lost.cards.armParkedChoiceReleases();
  const { status, interrupted, autoResumePending, resumeNodeId } = lost.record();
  assert.deepEqual([status, interrupted, autoResumePending, resumeNodeId], ['cancelled', true, true, 'write']);

  // Puts the file back so that the next process has something to cancel. The first cancel removes
  // it, which is why the second gives false and only one piece of news is heard.
  lost.parkedChoices.saveParkedChoice(parked);
  const { cards, heard, record } = await start({ goesOn: false });
  assert.deepEqual([cards.cancelParkedChoice(runId), cards.cancelParkedChoice(runId)], [true, false]);
  assert.deepEqual([record().status, heard], ['cancelled', ['run-cancelled ']]);
});
