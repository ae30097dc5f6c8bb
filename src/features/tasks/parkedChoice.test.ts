/*
 * Checks how a waiting run is stored, read back and described to the engine, which cards may
 * outlast the application, and what an answer leaves in the transcript. The storage tests work on
 * real files, with a new temporary folder for each test.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { type ParkedChoice, ParkedChoices, parkableAtQuit, parkedDecisionText } from './parkedChoice.ts';

/**
 * The run id holds a dot and a slash, which the file name can't keep, and the card's id ends in a
 * number that the step's id lacks.
 */
const parked: ParkedChoice = {
  runId: 'wfrun_a.b/c',
  workspaceId: 'w',
  departmentId: 'd',
  taskId: 't',
  nodeId: 'check#2',
  workflowId: 'wf',
  startedAt: 7,
  triggerMessage: 'Report',
  transcriptFrom: 3,
  checkpoint: { variables: { price: 5 }, completedNodes: ['collect'] },
  savedAt: 9,
};

function newFolder() {
  const folder = mkdtempSync(join(tmpdir(), 'parked-'));
  const choices = new ParkedChoices({ accountPath: (...names) => join(folder, ...names) });
  choices.saveParkedChoice(parked);
  // Saving has made the folder and its single file, so the name is taken from the disk instead of
  // being worked out again.
  const [name = ''] = readdirSync(join(folder, 'super-task-choice-gates'));
  return {
    choices,
    name,
    write: (content: string) => writeFileSync(join(folder, 'super-task-choice-gates', name), content),
  };
}

test('a run that waits for a person goes on from its own file', () => {
  const { choices, name } = newFolder();
  assert.equal(name, 'wfrun_a_b_c.json');
  assert.deepEqual(choices.loadParkedChoice(parked.runId), parked);
  // This id leads to the same file name, but the file holds another run id, so nothing is found.
  assert.equal(choices.loadParkedChoice('wfrun_a_b_c'), undefined);
  const { status, currentNodeId, idempotencyKey, checkpoint } = choices.parkedChoiceAsRun(parked.runId) ?? {};
  // `check#2` loses its ending to name the step, and the key joins the workflow's id with the
  // start time.
  assert.deepEqual([status, currentNodeId, idempotencyKey], ['waiting_human', 'check', 'wf_7']);
  assert.deepEqual(checkpoint, parked.checkpoint);
  choices.removeParkedChoice(parked.runId);
  // Removing a second time must not throw, because a missing file is no error.
  choices.removeParkedChoice(parked.runId);
  assert.equal(choices.parkedChoiceAsRun(parked.runId), undefined);
});

// `JSON.stringify` leaves out a key whose value is undefined, so the second file has no checkpoint
// at all.
for (const [what, content] of [
  ['half a file', '{"runId"'],
  ['no checkpoint', JSON.stringify({ ...parked, checkpoint: undefined })],
  ['a number as its step', JSON.stringify({ ...parked, nodeId: 4 })],
] as const) {
  test(`nothing waits with ${what}`, () => {
    const { choices, write } = newFolder();
    write(content);
    assert.equal(choices.loadParkedChoice(parked.runId), undefined);
  });
}

// A choice gate may wait whatever else runs. The other two kinds need to be the only card, with no
// step but their own running: a finished neighbour does no harm, a running one does. A breaker is
// not among the kinds that can be parked.
for (const [source, cards, states, expected] of [
  ['choice_gate', 3, { a: 'running', b: 'running' }, true],
  ['human_confirm_node', 1, { check: 'running', a: 'done' }, true],
  ['human_confirm_node', 1, { check: 'running', a: 'running' }, false],
  ['agent_request', 2, { check: 'running' }, false],
  ['breaker', 1, { check: 'running' }, false],
] as const) {
  test(`${cards} × ${source} beside ${Object.entries(states)} may wait beyond the end: ${expected}`, () => {
    assert.equal(parkableAtQuit({ nodeId: 'check#2', source }, cards, states), expected);
  });
}

/**
 * Words are demanded only with an approval, so the refusal passes without them. An unattended
 * answer and a choice gate return empty before the demand is looked at.
 */
const node = { source: 'human_confirm_node', requireComment: true };
for (const [what, of, answer, expected] of [
  ['a choice with words', node, { approved: true, selectedOption: 'B', reply: 'cheaper' }, 'B · cheaper'],
  ['words alone', node, { approved: true, reply: 'fine' }, 'fine'],
  ['a refusal without words', node, { approved: false }, ''],
  ['what nobody said', node, { approved: true, unattended: true }, ''],
  ['a choice gate', { source: 'choice_gate' }, { approved: true, reply: 'A' }, ''],
] as const) {
  test(`the transcript tells of ${what}: "${expected}"`, () => {
    assert.equal(parkedDecisionText(of, answer), expected);
  });
}

test('a step may demand words', () => {
  // A single space survives the filter for empty parts; only trimming the joined text shows that
  // nothing was said.
  assert.throws(() => parkedDecisionText(node, { approved: true, reply: ' ' }), { code: 'COMMENT_REQUIRED' });
});
