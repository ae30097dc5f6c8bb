/*
 * Runs workflows of one to three steps under governance and checks what is left behind: verdicts,
 * flags, meters, snapshots and the files in the run's folder. The tests script what an employee
 * answers in each turn, what the judge finds and what a person replies to a card; where no
 * judgement is scripted, a full report passes. `run.heard` shows what the employee was told on
 * top, `run.asked` which cards were put up, and `run.governance.state` what was recorded. The
 * later tests call the governance directly, to take over the state of an earlier run or to fill
 * its list of flags.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { workflowOf } from '../../workflow/engine/testing/scripted.ts';
import { isStopped } from '../../workflow/stopped.ts';
import { IncompleteTurnError } from '../../workflow/turns/completion.ts';
import { makeVerdict } from '../acceptance/acceptance.ts';
import { GOV_FLAGS_MAX } from './limits.ts';
import { governedRun } from './testing/governedRun.ts';

/**
 * Long enough to count as a result: 68 characters, five times over, make 340, while
 * ABNORMAL_OUTPUT_MIN_CHARS is 200. A shorter text would bring in the reminder about thin results
 * and change the counts of turns below.
 */
const report = 'The week went well: sales rose by 4 %, and two customers came back. '.repeat(5);
const oneStep = () =>
  workflowOf({ start: [['write'], 'start'], write: [['end'], 'llm_call', { deliverable: 'The report' }] });
/**
 * The judge's answer in the form the tests feed in; `missing` turns up again in the verdict, which
 * later tests compare.
 */
const failed = { verdict: 'fail', criteria: [], missing: ['The figures of May'], fixAdvice: 'Add them.' };
/** A failure counts only when it is judged twice. */
const rejected = (times: number) => Array.from({ length: 2 * times }, () => failed);

// "Done." has 5 characters, far below the limit of 200, so the employee is told once and the
// second turn supplies what is judged. Only one turn more than that is scripted.
test('a step that hands in hardly anything is told so once; what it hands in then is judged', async () => {
  const run = governedRun(oneStep(), { turns: { write: [{ text: 'Done.' }, { text: report }] } });
  assert.equal(await run.run('write'), report);
  assert.equal(run.heard.length, 1);
  assert.equal(run.notes.length, 1);
  assert.equal(run.governance.state.verdicts.write?.status, 'passed');
});

// The marker in the text makes it a question, so neither the reminder about thin results nor a
// verdict may follow, short as it is.
test('a question to a person is no result: nobody judges it', async () => {
  const run = governedRun(oneStep(), { turns: { write: [{ text: 'Which month? [[WAIT_FOR_HUMAN]]' }] } });
  await run.run('write');
  assert.deepEqual([run.heard, run.governance.state.verdicts], [[], {}]);
});

// The last two entries are the status expected in the end and how many more times the employee is
// told something after the card.
for (const [what, answer, status, told] of [
  ['accepts it', { approved: true }, 'accepted_by_human', 0],
  ['has it revised once more', { approved: false, reply: 'Leave May out' }, 'passed', 1],
] as const) {
  test(`after two revisions a person ${what}`, async () => {
    const turns = Array.from({ length: 4 }, () => ({ text: report }));
    // Three rejections take six judgements: the first result and two revisions, each judged twice.
    // The card comes then. If the person wants one more revision, the fourth turn finds no
    // scripted judgement left and passes.
    const run = governedRun(oneStep(), { turns: { write: turns }, judgements: rejected(3), answers: [answer] });
    await run.run('write');
    assert.deepEqual(run.asked, ['acceptance_failed']);
    assert.equal(run.governance.state.verdicts.write?.status, status);
    // Two messages for the two revisions; a reply at the card adds a third, which has to carry the
    // person's own words.
    assert.equal(run.heard.length, 2 + told);
    assert.equal(
      run.heard.some((said) => said.includes('Leave May out')),
      told > 0,
    );
  });
}

// Doing a step anew is signalled by an error with rerun marks, not by a return value. The file
// written in the first turn must be gone by then, or the new attempt would start from leftovers.
test('a step that a person has done anew begins with the files that were there before', async () => {
  const answers = [{ approved: false, selectedOption: 'retry_node' }];
  const run = governedRun(oneStep(), {
    ...{ judgements: rejected(3), answers },
    turns: {
      write: [
        { text: report, work: () => writeFileSync(join(run.runDir, 'draft.md'), 'x') },
        { text: report },
        { text: report },
      ],
    },
  });
  // `patiently` passes an error with this mark straight on, so the rejection reaches the caller
  // and no retry swallows it.
  await assert.rejects(run.run('write'), { __workflowRerun: true, __workflowRerunReason: 'redo' });
  assert.ok(!existsSync(join(run.runDir, 'draft.md')));
  assert.match(run.notes.at(-1) ?? '', /^已撤回/);
});

// The second argument does its work before the employee's turn, yet `part.md` must still be listed
// in the verdict of the step.
test('what helpers wrote before their employee spoke belongs to the step', async () => {
  const run = governedRun(oneStep(), { turns: { write: [{ text: report }] } });
  await run.run('write', () => writeFileSync(join(run.runDir, 'part.md'), 'x'));
  assert.deepEqual(run.governance.state.verdicts.write?.files, ['part.md']);
});

// Here the refusal names no option, unlike `retry_node` above, and that ends the whole run: the
// step rejects as stopped, and the run's signal is aborted as well.
test('"stop" at the card of a step ends the run', async () => {
  const answers = [{ approved: false }];
  const run = governedRun(oneStep(), {
    turns: { write: [{ text: report }, { text: report }, { text: report }] },
    judgements: rejected(3),
    answers,
  });
  await assert.rejects(run.run('write'), isStopped);
  assert.ok(run.stop.signal.aborted);
});

/**
 * A turn that ended at the limit of steps but still left a text, so there is something to hand on
 * if the person chooses to finish.
 */
const cut = { text: report, outcome: { completed: false, exitReason: 'max_iterations_reached (40/40)' } };

// `end` holds the status of the verdict and the number of grants. Going on costs one grant and
// leads to a normal judgement; finishing costs none and counts as accepted by a person, even if
// the default was taken because nobody came.
for (const [choice, answer, end] of [
  ['as much again', true, ['passed', 1]],
  ['words to go on by', { approved: true, reply: 'Only the summary' }, ['passed', 1]],
  ['to finish with what is there', { approved: true, selectedOption: 'finish' }, ['accepted_by_human', 0]],
  [
    'the default, as nobody came',
    { approved: true, selectedOption: 'finish', unattended: true },
    ['accepted_by_human', 0],
  ],
] as const) {
  test(`a step at its limit gets ${choice}`, async () => {
    const run = governedRun(oneStep(), { turns: { write: [cut, { text: report }] }, answers: [answer] });
    await run.run('write');
    const { flags, meters, verdicts } = run.governance.state;
    assert.deepEqual([verdicts.write?.status, meters.write?.grants], end);
    // The verdict keeps the mark of an unattended answer, so that a default can be told from a
    // person's decision. A bare `true` has no such field, hence the check for an object.
    assert.equal(verdicts.write?.unattended, typeof answer === 'object' && 'unattended' in answer ? true : undefined);
    assert.deepEqual(
      flags.map(({ code }) => code),
      ['breaker_steps'],
    );
  });
}

// The error forbids a retry, so `patiently` throws it at once and the employee gets no second
// call.
test('a step that is stopped at its limit is not tried again', async () => {
  const run = governedRun(oneStep(), { turns: { write: [cut] }, answers: [false] });
  await assert.rejects(run.run('write'), { code: 'GOVERNANCE_STEP_STOPPED', __workflowNoRetry: true });
});

// The first report fails both judgements, and the revision is cut off. The first text is returned,
// what was missing stays in the verdict, and no card is put up: `run.asked` stays empty.
test('a revision that runs out of steps hands on what is there, and says so', async () => {
  const run = governedRun(oneStep(), { turns: { write: [{ text: report }, cut] }, judgements: rejected(1) });
  assert.equal(await run.run('write'), report);
  const { humanAction, missing, status } = run.governance.state.verdicts.write ?? {};
  assert.deepEqual([status, missing, run.asked], ['failed_advisory', ['The figures of May'], []]);
  assert.ok(humanAction);
});

// Two network failures use two of the three retries, and the third call succeeds. A failure by
// policy isn't among the passing ones: the same error comes out, though a good turn was waiting.
test('what fails for a passing reason is tried again, other failures are not', async () => {
  const lost = new IncompleteTurnError('lost', '', 'network');
  const patient = governedRun(oneStep(), { turns: { write: [lost, lost, { text: report }] } });
  assert.equal(await patient.run('write'), report);
  const refused = new IncompleteTurnError('refused', '', 'policy_blocked');
  await assert.rejects(governedRun(oneStep(), { turns: { write: [refused, { text: report }] } }).run('write'), refused);
});

// `true` takes the card's approving choice, which is to skip; `false` means that the step is done
// all the same.
for (const [what, answer, result] of [
  ['is skipped, too', true, 'skipped'],
  ['is done all the same', false, 'passed'],
] as const) {
  test(`a step that builds on a skipped one ${what}`, async () => {
    // The goal of `write` speaks of step 1, and `find` has the ref 1: that ties the two together,
    // so that the card is asked for.
    const plan = (ref: string) => ({ plan: { ref, tools: [] } });
    const workflow = workflowOf({
      find: [['write'], 'llm_call', plan('1')],
      write: [['end'], 'llm_call', { ...plan('2'), goal: 'Sum up the results of step 1' }],
    });
    const run = governedRun(workflow, { answers: [answer] });
    run.governance.markSkipped('find', 'No key for the shop');
    await run.run('write');
    assert.deepEqual(run.asked, ['upstream_skipped']);
    assert.equal(run.governance.state.verdicts.write?.status, result);
    // If the step is done after all, the employee must learn why the earlier result is lacking. If
    // it is skipped, nobody is told anything.
    assert.equal(
      run.heard.some((said) => said.includes('No key for the shop')),
      result === 'passed',
    );
  });
}

// Both ways out of the waiting are tried: `resume` lets the step go on, and the stop signal makes
// it reject.
test('no step begins while the run is held, and a stop ends the waiting', async () => {
  const run = governedRun(oneStep());
  run.governance.pause();
  const waiting = run.run('write');
  run.governance.resume();
  await waiting;
  run.governance.pause();
  const inVain = run.run('write');
  run.stop.abort();
  await assert.rejects(inVain, isStopped);
});

// Step `a` is done, `b` and `c` are done again, and `b` is where the run continues. What belongs
// to a redone step must go, apart from what `b` needs in order to go on.
test('a later run goes on with what is known, but for the steps that it does again', () => {
  const workflow = workflowOf({ a: [['b']], b: [['c']], c: [['end']] });
  const { governance: before } = governedRun(workflow);
  for (const id of ['a', 'b', 'c']) {
    before.recordVerdict({ ...makeVerdict(id, 'passed', 1, 1), files: ['x.md'] });
    before.flag(id, 'duplicate_call', 'read_file');
  }
  Object.assign(before.state, {
    acceptanceReruns: { b: 2, c: 1 },
    lastAcceptance: { b: { missing: ['May'], advice: '', at: 1 } },
    snapshots: { a: { attempt: 3, manifest: '/x' } },
    spend: { limitOrvel: 5, usedOrvel: 4, grants: 1 },
  });
  const { governance } = governedRun(workflow);
  const redo = { completedNodes: ['a'], redo: ['b', 'c'], sameRun: false };
  // The trip through JSON yields a separate copy of plain data, so adopting it can't share objects
  // with `before`.
  governance.adopt(JSON.parse(JSON.stringify(before.state)), { ...redo, continueNode: 'b' });
  const { acceptanceReruns, flags, priorAcceptance, snapshots, spend, verdicts } = governance.state;
  assert.deepEqual(Object.keys(verdicts), ['a']);
  assert.equal(verdicts.a?.files, undefined);
  // Snapshots are dropped, as this is another run; of the counted reruns only that of `b`, the
  // step to continue with, stays. Its last rejection moves to `priorAcceptance`.
  assert.deepEqual([flags.map(({ nodeId }) => nodeId), snapshots, acceptanceReruns], [['a'], {}, { b: 2 }]);
  assert.deepEqual(priorAcceptance?.b?.missing, ['May']);
  assert.deepEqual(spend, { limitOrvel: 5, usedOrvel: 4, grants: 1 });

  governance.adopt(before.state, redo);
  // Without a step to continue with, the limit of 5 stays, but what was used and granted starts
  // again at zero.
  assert.deepEqual(governance.state.spend, { limitOrvel: 5, usedOrvel: 0, grants: 0 });
  // With no earlier state at all, the completed step still gets a verdict, marked as not checked.
  governance.adopt(undefined, redo);
  assert.deepEqual([governance.legacy, governance.state.verdicts.a?.status], [true, 'not_checked']);
});

// The verdict was passed before the failure came and has to be overwritten. The text is trimmed,
// and a step without a verdict, such as `other`, doesn't get one.
test('a step that fails after its employee was done counts as failed, whatever its result was worth', async () => {
  const run = governedRun(oneStep());
  await run.run('write');
  run.governance.nodeFailed('write', '  The sums differ  ');
  run.governance.nodeFailed('other', 'x');
  const { missing, status } = run.governance.state.verdicts.write ?? {};
  assert.deepEqual(
    [status, missing, Object.keys(run.governance.state.verdicts)],
    ['failed', ['The sums differ'], ['write']],
  );
});

// Both steps write into the same folder at the same time, so a comparison of the folder before and
// after can't tell whose file is whose. The scripted `write_file` calls name the paths.
test('steps that work at once keep their files apart', async () => {
  const workflow = workflowOf({ a: [['end']], b: [['end']] });
  const writes = (name: string) => ({
    text: report,
    work: () => writeFileSync(join(run.runDir, name), name),
    toolCalls: [
      {
        toolUseId: name,
        toolName: 'write_file',
        toolInput: { path: name },
        status: 'completed',
        output: '{}',
      } as const,
    ],
  });
  const run = governedRun(workflow, { turns: { a: [writes('a.md')], b: [writes('b.md')] } });
  await Promise.all([run.run('a'), run.run('b')]);
  const { snapshots, verdicts } = run.governance.state;
  const created = ['a', 'b'].map((id) => JSON.parse(readFileSync(snapshots[id]?.manifest ?? '', 'utf8')).created);
  assert.deepEqual(created, [['a.md'], ['b.md']]);
  assert.deepEqual([verdicts.a?.files, verdicts.b?.files], [['a.md'], ['b.md']]);
});

// The loop runs from 0 to 500 and so sets 501 flags, one above the limit. The oldest, '0', falls
// out, and '1' comes first.
test('of very many marks the newest stay', () => {
  const { governance } = governedRun(oneStep());
  for (let at = 0; at <= GOV_FLAGS_MAX; at++) governance.flag('write', 'off_plan', `${at}`);
  const { flags } = governance.state;
  assert.deepEqual([flags.length, flags[0]?.text], [GOV_FLAGS_MAX, '1']);
});
