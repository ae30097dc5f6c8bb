/*
 * Runs an agent process against a model server with scripted answers and checks when turns towards
 * a goal follow the user's own. The answers are used up in the order of the requests, so turns and
 * judgements alternate in one list. The goal is written straight into the home folder that the
 * process reads, and the frames it sends back show which turns ran. Afterwards the goal is read
 * from the same folder to see what was kept.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { changeGoal, readGoal } from '../memory/goal.ts';
import { AgentProcess, emptyFolder } from '../testing/agentProcess.ts';
import { startModelServer } from '../testing/modelServer.ts';

/**
 * Without this capability in the frame no goal is pursued, however active it is.
 */
const client_capabilities = ['goal_turns'];

for (const [ending, verdict, change, status, turns] of [
  ['it is reached', { state: 'reached', done: [1] }, {}, 'complete', 1],
  ['it can’t go on alone', { state: 'blocked', reason: 'No key' }, {}, 'blocked', 1],
  ['its turns are used up', { state: 'open' }, { max_turns: 1 }, 'budget_limited', 1],
] as const) {
  test(`an agent goes on towards its goal until ${ending}`, async () => {
    // In order: the user's turn, its judgement, the goal's turn and its judgement. With one turn
    // allowed, the last answer is never asked for.
    await using model = await startModelServer(['Begun.', '{"state":"open"}', 'Further.', JSON.stringify(verdict)]);
    const home = emptyFolder();
    changeGoal(home, 's1', { action: 'set', objective: 'A full list', ...change });
    changeGoal(home, 's1', { action: 'add_subgoal', text: 'All names' });
    await using agent = new AgentProcess({ address: model.address, home });
    assert.equal((await agent.say('Begin', { client_capabilities })).more, true);
    assert.equal((await agent.next('turnStarted')).turn_kind, 'goal_continue');
    assert.equal((await agent.next('complete')).final_message, 'Further.');
    // The goal is written before the idle state is sent, so reading it any earlier could show the
    // old one.
    while ((await agent.next('stateChange')).state !== 'idle');
    const goal = readGoal(home, 's1');
    const isReached = status === 'complete';
    assert.deepEqual([goal?.status, goal?.turns_used, goal?.subgoals[0]?.done], [status, turns, isReached]);
    // Two requests are turns, the rest judgements: 4 - 2 = 2 for a reached or blocked goal, 3 - 2
    // = 1 when the turns are used up, because that is settled without the judge.
    const judged = model.requests.length - 2;
    assert.deepEqual(
      agent.frames.filter(({ type }) => type === 'spent'),
      Array(judged).fill({ type: 'spent', model: 'test-model', input_tokens: 10, output_tokens: 5 }),
    );
  });
}

test('whoever writes meanwhile goes first, and without a goal nothing follows', async () => {
  await using model = await startModelServer(['Hello.', 'Begun.', { hangAfter: 'Let me ' }]);
  const home = emptyFolder();
  await using agent = new AgentProcess({ address: model.address, home });
  assert.equal((await agent.say('Hi', { client_capabilities })).more, undefined);
  changeGoal(home, 's1', { action: 'set', objective: 'A full list' });
  // Both messages are sent without waiting for a reply, so the second is already in line when the
  // first turn ends and the goal has to stand back.
  agent.send({ type: 'turn', message: 'Begin', client_capabilities });
  agent.send({ type: 'turn', message: 'And this', client_capabilities });
  assert.equal((await agent.next('complete')).more, undefined);
  assert.equal((await agent.next('turnStarted')).turn_kind, 'user');
});
