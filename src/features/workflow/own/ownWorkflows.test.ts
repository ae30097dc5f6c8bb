/*
 * Exercises the account's own workflows from saving to the end of a run, with scripted employees
 * in place of models. Most tests open an empty account with openOwn, save a workflow, start it,
 * and wait with until for a state, because runs go on in the background after start returns. A
 * restart is played by calling openOwn again on the same folder, so what the second one knows has
 * to come from disk. Other tests deal with workflows.json edited by hand, the pruning of old runs,
 * prepared cases and the chat of an expert team.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { test } from 'node:test';
import { until } from '../../../../tests/until.ts';
import { silentLog } from '../../../base/log/log.ts';
import { AccountScope } from '../../../core/accounts/accountScope.ts';
import { WORKFLOW_RUN_SCOPE } from '../engine/runStore.ts';
import { workflowOf } from '../engine/testing/scripted.ts';
import { respondWorkflowConfirm } from './answers.ts';
import { runCase } from './caseRun.ts';
import type { OwnWorkflows } from './ownWorkflows.ts';
import { pruneRuns } from './runMemory.ts';
import { viewOf } from './runView.ts';
import { saveWorkflow } from './saving.ts';
import { type Employee, emptyAccount, openOwn } from './testing/openOwn.ts';

/** The last step waits for a person's word on the one before it. */
const reviewed = workflowOf({
  start: [['collect'], 'start'],
  collect: [['write']],
  write: [['check'], 'llm_call', { goal: 'Write about ${input}' }],
  check: [['send'], 'human_confirm', { question: 'Is it right?' }],
  send: [['end']],
});

/**
 * Gives a check for until to repeat. A run that the engine does not know counts as the empty
 * state, so waiting goes on instead of failing.
 */
const isAt =
  (own: OwnWorkflows, runId: string, ...states: readonly string[]) =>
  () =>
    states.includes(own.engine.getRun(runId)?.status ?? '');

// The road is collect, write, check; the refusal leads back to write, and the approval on to send.
test('a result that is sent back with a remark is redone, and the approved one goes on', async () => {
  const done: string[] = [];
  const employee: Employee = (nodeId, { inputText }) => {
    done.push(nodeId);
    // Proves that the input of the run reaches the first step.
    if (nodeId === 'collect') assert.match(inputText, /the fair/);
    if (nodeId !== 'write') return `${nodeId} done`;
    // The remark of the reviewer arrives in the input text of the second attempt, which is how the
    // employee tells the two apart.
    return inputText.includes('Shorter') ? 'One line' : 'Three pages';
  };
  const { asked, events, own } = openOwn(emptyAccount(), employee);
  await saveWorkflow(own, reviewed);
  // The name with two underscores is smuggled in like a bookkeeping variable; the last assertion
  // expects it to be gone.
  const { id } = await own.start({ workflowId: 'wf', input: { input: 'the fair', __gov: 'x' } });
  const card = async () => (await viewOf(own, id))?.cards[0];
  await until(async () => (await card())?.question === 'Is it right?');
  assert.equal((await viewOf(own, id))?.steps.write?.text, 'Three pages');

  const answer = { runId: id, nodeId: 'check' };
  await respondWorkflowConfirm(own, { ...answer, approved: false, reply: 'Shorter' });
  // Both are awaited: the new text can be there before the question is asked again, and an
  // approval at that moment would have nothing to answer.
  await until(async () => (await viewOf(own, id))?.steps.write?.text === 'One line' && (await card()) !== undefined);
  assert.deepEqual(await respondWorkflowConfirm(own, { ...answer, approved: true }), { ok: true });
  await until(isAt(own, id, 'success'));
  // An answer that comes too late is reported as stale and does not throw.
  assert.deepEqual(await respondWorkflowConfirm(own, { ...answer, approved: true }), { ok: false, stale: true });
  // Only write is done twice. The step check is missing because a person does it and no employee
  // is called.
  assert.deepEqual(done, ['collect', 'write', 'write', 'send']);
  assert.deepEqual(asked, ['Is it right?', 'Is it right?']);
  // Events pass through a queue, so the last one may arrive after the engine already shows
  // success.
  await until(() => events.at(-1)?.kind === 'run:completed');
  assert.equal(own.engine.getRun(id)?.checkpoint?.variables.__gov, undefined, 'pages set no bookkeeping');
});

test('a run that was killed in a later step keeps what it had, and goes on there', async () => {
  const folder = emptyAccount();
  // A promise that does not settle keeps write at work for good, and leaving this instance behind
  // stands for the kill.
  const killed = openOwn(folder, (nodeId) => (nodeId === 'write' ? new Promise(() => {}) : 'Figures')).own;
  await saveWorkflow(killed, reviewed);
  const { id } = await killed.start({ workflowId: 'wf', input: { input: 'x' } });
  // Once write is the current step, collect has finished and there is a result to keep.
  await until(() => killed.engine.getRun(id)?.currentNodeId === 'write');

  const again: string[] = [];
  const { memoryRepository, own } = openOwn(folder, (nodeId, { inputText }) => {
    again.push(nodeId);
    // Tells whether the result of collect survived the restart and was put into the prompt of
    // write.
    return inputText.includes('Figures') ? 'About the figures' : 'About nothing';
  });
  const [listed] = await own.runs({ workflowId: 'wf' });
  // A run found in the middle of a step after a restart is listed as failed, which is what makes
  // the retry possible.
  assert.equal(listed?.status, 'failed');
  assert.equal((await viewOf(own, id))?.steps.collect?.text, 'Figures');
  await own.retry(id);
  await until(isAt(own, id, 'waiting_human'));
  // The finished step is not done again.
  assert.deepEqual(again, ['write']);
  assert.equal((await viewOf(own, id))?.steps.write?.text, 'About the figures');

  // It asks again after one more restart, and the answer still counts.
  const kept = () => memoryRepository.read(WORKFLOW_RUN_SCOPE, id);
  // Waits for the stored record and not for the engine's memory, since the next instance can only
  // read what was stored.
  await until(async () => (await kept())?.metadata?.status === 'waiting_human');
  const last = openOwn(folder, (nodeId) => `${nodeId} done`).own;
  // The answer is given to an instance that did not ask the question itself.
  assert.deepEqual(await respondWorkflowConfirm(last, { runId: id, nodeId: 'check', approved: true }), { ok: true });
  await until(isAt(last, id, 'success'));
});

test('the end of the application stops what works and leaves what waits; both go on', async () => {
  const folder = emptyAccount();
  // The input decides: "slow" hangs in write, while "quick" passes through to the question.
  const first = openOwn(folder, (nodeId, { inputText }) =>
    nodeId === 'write' && inputText.includes('slow') ? new Promise(() => {}) : 'Done',
  ).own;
  await saveWorkflow(first, reviewed);
  const waiting = await first.start({ workflowId: 'wf', input: { input: 'quick' } });
  const working = await first.start({ workflowId: 'wf', input: { input: 'slow' } });
  await until(isAt(first, waiting.id, 'waiting_human'));
  await until(() => first.engine.getRun(working.id)?.currentNodeId === 'write');
  // Both runs must have reached their places first, or the interruption would meet other states
  // than the two under test.
  await first.interruptAll();

  const { own } = openOwn(folder, () => 'Done');
  const states = new Map((await own.runs({})).map((run) => [run.id, [run.status, run.interrupted]]));
  // Waiting costs nothing and needs no stop, so this run comes back unchanged and without the
  // interrupted mark.
  assert.deepEqual(states.get(waiting.id), ['waiting_human', undefined]);
  // The mark tells this run from one that a person cancelled.
  assert.deepEqual(states.get(working.id), ['cancelled', true]);
  // An interrupted run can be retried although its status is cancelled and not failed.
  await own.retry(working.id);
  await until(isAt(own, working.id, 'waiting_human'));
});

test('an employee who needs to know something gets an answer in words', async () => {
  // The marker in the answer turns a plain step into a question. The reply comes back in the input
  // text, and with "Rome" in it the employee can finish.
  const { own } = openOwn(emptyAccount(), (_nodeId, { inputText }) =>
    inputText.includes('Rome') ? 'A trip to Rome' : 'Where to?\n[[WAIT_FOR_HUMAN]]',
  );
  await saveWorkflow(own, workflowOf({ start: [['plan'], 'start'], plan: [['end']] }));
  const { id: runId } = await own.start({ workflowId: 'wf' });
  await until(async () => (await viewOf(own, runId))?.cards.length === 1);
  const answer = { runId, nodeId: 'plan' };
  // Here words are needed whatever the approval says: neither a refusal without a reply nor a
  // blank reply will do. The question stays open after both, as the proper answer below shows.
  for (const poor of [{ approved: false }, { approved: true, reply: ' ' }]) {
    await assert.rejects(respondWorkflowConfirm(own, { ...answer, ...poor }), { code: 'REPLY_MISSING' });
  }
  await respondWorkflowConfirm(own, { ...answer, approved: true, reply: 'Rome' });
  await until(isAt(own, runId, 'success'));
  assert.equal((await viewOf(own, runId))?.steps.plan?.text, 'A trip to Rome');
});

test('a dry run shows the road and does nothing, also when it is retried', async () => {
  // Any call of an employee would fail the test, so passing proves that only the dry-run executors
  // were used.
  const { own } = openOwn(emptyAccount(), () => assert.fail('nobody works'));
  await saveWorkflow(own, reviewed);
  const { id } = await own.start({ workflowId: 'wf', dryRun: true });
  // The road includes a question to a person, yet nobody answers here; the dry run approves it by
  // itself.
  await until(isAt(own, id, 'success'));
  const run = await viewOf(own, id);
  assert.ok(run?.isDryRun && run.steps.send?.text.includes('[dry-run]'));
  // A dry run that came to its end is a success, and retry refuses those.
  await assert.rejects(own.retry(id), { code: 'RUN_NOT_FAILED' });
});

test('workflows that could not run are not saved, and a file that cannot be read is not written over', async () => {
  const folder = emptyAccount();
  const { own } = openOwn(folder, () => '');
  // An account without a file starts with the welcome workflow.
  const [welcome] = own.store.all();
  assert.equal(welcome?.id, 'default-welcome');
  await assert.rejects(saveWorkflow(own, { ...reviewed, nodes: [] }), { code: 'WORKFLOW_NOT_SOUND' });
  // Claiming to come from an expert team is not enough; the rest of the origin is missing here.
  await assert.rejects(saveWorkflow(own, { ...reviewed, origin: { kind: 'expert-team' } }), {
    code: 'INVALID_EXPERT_WORKFLOW_SOURCE',
  });
  await saveWorkflow(own, reviewed);
  const file = new AccountScope(folder).accountPath('workflows.json');
  rmSync(file);
  // A folder in the place of the file makes reading fail in another way than a missing file would.
  // Saving must then stop, because writing would replace content that nobody has seen.
  mkdirSync(file);
  await assert.rejects(saveWorkflow(own, { ...reviewed, name: 'Other' }), { code: 'STATE_FILE_UNREADABLE' });
  rmSync(file, { recursive: true });
  // Changed behind the back of the open store, which has to read it again to give the new name.
  writeFileSync(file, JSON.stringify([{ ...reviewed, name: 'By hand' }]));
  assert.deepEqual(
    own.store.all().map(({ name }) => name),
    ['By hand'],
  );
  await own.remove('wf');
  assert.deepEqual(own.store.all(), []);
  // The file stays with an empty list in it. Removing the last workflow therefore does not bring
  // the welcome one back.
  assert.ok(existsSync(file));
});

test('what nobody can read among workflows written by hand outlives every change', async () => {
  const folder = emptyAccount();
  const file = new AccountScope(folder).accountPath('workflows.json');
  // Two entries are beyond repair, one with text for nodes and one that is no record at all. The
  // other two can be read, though the node of "short" lacks nearly everything.
  writeFileSync(
    file,
    JSON.stringify([{ id: 'mine', nodes: 'to do' }, 'a note', reviewed, { id: 'short', nodes: [{}] }]),
  );
  const { own } = openOwn(folder, () => '');
  // What is missing gets filled in: the name from the id, and an empty list of next steps.
  assert.deepEqual(own.store.get('short'), { id: 'short', name: 'short', nodes: [{ next: [] }] });
  await own.remove('short');
  await saveWorkflow(own, { ...reviewed, name: 'Other' });
  await own.remove('wf');
  // After two removals and a save, the unreadable entries are still there in their old order and
  // exactly as written.
  const kept = JSON.stringify([{ id: 'mine', nodes: 'to do' }, 'a note'], undefined, 2);
  assert.equal(readFileSync(file, 'utf8'), kept);
  // Now the file as a whole has the wrong shape, a record where a list belongs. It is set aside
  // under a name with ".corrupt", and the store goes on with one workflow.
  writeFileSync(file, JSON.stringify({ workflows: [reviewed] }));
  const { store } = openOwn(folder, () => '').own;
  assert.deepEqual([store.all().length, readdirSync(folder).some((name) => name.includes('.corrupt'))], [1, true]);
});

// The second instance has not started the run itself and knows it from disk alone, yet removing
// the workflow must reach it.
test('with a workflow goes a run that has waited for a person since before the last start', async () => {
  const folder = emptyAccount();
  const before = openOwn(folder, () => 'Done').own;
  await saveWorkflow(before, reviewed);
  const { id } = await before.start({ workflowId: 'wf' });
  await until(isAt(before, id, 'waiting_human'));
  // Leaves the waiting run as it is, so the new instance finds it still waiting.
  await before.interruptAll();
  const { own } = openOwn(folder, () => 'Done');
  await own.remove('wf');
  // The run is cancelled but remains in the list.
  assert.equal((await own.runs({}))[0]?.status, 'cancelled');
});

test('of old runs those that wait for a person stay', async () => {
  const { memoryRepository, own } = openOwn(emptyAccount(), () => 'Done');
  await saveWorkflow(own, reviewed);
  const waiting = await own.start({ workflowId: 'wf' });
  const kept = async () => (await memoryRepository.listSummaries(WORKFLOW_RUN_SCOPE)).map(({ metadata }) => metadata);
  // Stored before the others start, which makes the waiting run the oldest and the first to go by
  // age alone.
  await until(async () => (await kept())[0]?.status === 'waiting_human');
  // Each round waits for its own run to be stored: one success when count is 2, two when it is 3.
  for (const count of [2, 3]) {
    await own.start({ workflowId: 'wf', dryRun: true });
    await until(async () => (await kept()).filter((run) => run?.status === 'success').length === count - 1);
  }
  // With a limit of 1, three stored runs become two: one of the successes goes, and the waiting
  // run stays beyond the limit.
  await pruneRuns({ memoryRepository, log: silentLog }, 1);
  assert.deepEqual((await kept()).map((run) => run?.status).toSorted(), ['success', 'waiting_human']);
  assert.ok(await memoryRepository.read(WORKFLOW_RUN_SCOPE, waiting.id));
});

test('a case runs to its end with prepared answers, or tells why it did not', async () => {
  const { asked, own } = openOwn(emptyAccount(), (nodeId, { inputText }) => {
    // Only the second case has "broken" in its input, so one employee serves both outcomes.
    if (inputText.includes('broken')) throw new Error('No figures');
    return `${nodeId} done`;
  });
  // Takes the place of the person at the step check.
  const humanReply = () => 'Yes, with 42';
  const variables = await runCase(own, { workflow: reviewed, input: { input: 'May' }, humanReply });
  // The prepared reply is kept as the choice of the step, beside the results of the employees.
  assert.deepEqual([variables.node_send_result, variables.node_check_choice], ['send done', 'Yes, with 42']);
  const broken = runCase(own, { workflow: reviewed, input: { input: 'broken' }, humanReply });
  // The message of the step's error has to come through, as it tells why the case failed.
  await assert.rejects(broken, { code: 'CASE_FAILED', message: /No figures/ });
  // No time at all is allowed, so the case is given up without a long wait in the test.
  const stuck = { workflow: reviewed, input: {}, humanReply, maxMs: 0 };
  await assert.rejects(runCase(own, stuck), { code: 'CASE_TOO_LONG' });
  // None of the cases put a question before a real person.
  assert.deepEqual(asked, []);
});

test('the chat of an expert team follows its newest run alone', async () => {
  const { chats, own } = openOwn(emptyAccount(), () => '');
  const workflow = { ...reviewed, createdAt: 1, origin: { kind: 'expert-team' } };
  // The chat must exist before follow is called, and its id is needed to look at it.
  const { id } = await own.experts.sync(workflow);
  // Calls follow directly, with times chosen by hand, instead of going through an engine.
  const tell = (kind: string, runId: string, at: number, more: object = {}) =>
    own.experts.follow({ kind, runId, at, workflowId: 'wf', ...more }, 'Write it');
  const shown = () => {
    const { lastMessagePreview, status, workflowRunStatus } = chats.get(id) ?? {};
    return [status, workflowRunStatus, lastMessagePreview];
  };
  await tell('run:started', 'new', 100);
  assert.deepEqual(shown(), ['active', 'running', 'Write it']);
  // This run began before the other, so it may not take over the chat although its event comes
  // later.
  await tell('run:started', 'old', 50);
  // Its time is later than the start of the new run; what counts is the run that the event belongs
  // to and not the event's own time.
  await tell('run:failed', 'old', 110);
  const result = '{"steps":["", {"summary":"Three\\n offers"}]}';
  await tell('node:completed', 'new', 120, { nodeType: 'llm_call', result });
  await tell('node:waiting_human', 'new', 130, { question: 'Which one?' });
  assert.deepEqual(shown(), ['wait_user', 'waiting_human', 'Which one?']);
  await tell('run:completed', 'new', 140);
  // A straggler after the end must not set the chat back to running.
  await tell('node:entered', 'new', 150);
  assert.deepEqual(shown(), ['cooling', 'success', 'Which one?']);
  await own.experts.sync({ ...workflow, name: 'Another name' });
  // Syncing an existing chat again leaves its title as it was.
  assert.equal(chats.get(id)?.title, 'Test');
});
